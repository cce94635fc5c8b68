#pragma once

class KZSerializable;
struct KZClassType;

// Returns the class that a description describes, such as TowerController for a TowerControllerDescription.
const KZClassType* FindDescribedClass(const KZSerializable& description);
