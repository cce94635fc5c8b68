#pragma once

#include "engine/fileio/kzserializable.h"

// The base of meshes: what a drawable names as the thing to be drawn (KZBucketRenderableInfo).
class KZMeshBase : public KZTypedClass {
    KZ_CLASS(KZMeshBase, KZTypedClass)
};
