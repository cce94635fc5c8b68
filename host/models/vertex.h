#pragma once

#include "host/models/matrix.h"
#include "host/models/models.h"

namespace host::models {

// The complete vertex layout, which the import uses. The other layouts omit some members.
struct Vertex {
    f32 position[3];
    u8 weights[4];
    u8 bones[4];
    f32 normal[3];
    f32 tangent[3];
    f32 binormal[3];
    f32 uv[2];
};
static_assert(sizeof(Vertex) == 64);

// Chooses an arbitrary tangent and binormal that are perpendicular to the normal.
void MakeTangents(Vertex& vertex);

// Members that the source lacks are set to 0.
void ConvertVertices(const GrannyVertexType& from, const void* source, const GrannyVertexType& to,
                     void* target, size_t count);

} // namespace host::models
