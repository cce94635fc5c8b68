#pragma once

class KZSerializable;
struct KZClassType;

// The class that a description's class is named after: TowerController for a TowerControllerDescription.
const KZClassType* FindDescribedClass(const KZSerializable& description);
