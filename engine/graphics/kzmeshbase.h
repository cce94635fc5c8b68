#pragma once

#include "engine/fileio/kzserializable.h"

// Base class for meshes. A drawable uses it to say what an item draws (KZBucketRenderableInfo).
class KZMeshBase : public KZTypedClass {
    KZ_CLASS(KZMeshBase, KZTypedClass)
};
