/*
 * Tracks where display objects lie, what has changed in them and what memory they take. Changes
 * travel upwards: Changed marks an object and its ancestors, and Reshape first marks the object's
 * own mesh as invalid. Positions are combined along the same parent links, and the derived types'
 * BuildMesh turns the resulting matrix into corners in pixels. The links own nothing, so the
 * destructor undoes them on both sides.
 */
#include "host/movies/displayobject.h"

#include "host/movies/stage.h"

#include <algorithm>
#include <numbers>

namespace host::movies {

DisplayObject::~DisplayObject() {
    // Parent and children may be destroyed in any order.
    if (onStage)
        stage.Leave(*this);
    if (parent)
        std::erase(parent->children, this);
    for (DisplayObject* child : children)
        child->parent = nullptr;
    stage.GetMachine().CountMemory(mCountedBytes, 0);
}

void DisplayObject::CountMemory(size_t contentBytes) {
    constexpr size_t cOwnBytes = 1024; // of any object, with a small mesh
    // The machine gets the old and the new total: going from 500 to 200 bytes of content passes
    // 1524 and 1224. The new total is stored afterwards, so if this throws, the destructor still
    // hands back the old one.
    stage.GetMachine().CountMemory(mCountedBytes, cOwnBytes + contentBytes);
    mCountedBytes = cOwnBytes + contentBytes;
}

Matrix DisplayObject::GetMatrix() const {
    if (rotation == 0.0f)
        return {scaleX, 0.0f, 0.0f, scaleY, x, y};
    const f32 angle = rotation * std::numbers::pi_v<f32> / 180.0f;
    const f32 sine = std::sin(angle);
    const f32 cosine = std::cos(angle);
    return {cosine * scaleX, sine * scaleX, -sine * scaleY, cosine * scaleY, x, y};
}

Matrix DisplayObject::GetStageMatrix() const {
    Matrix matrix = GetMatrix();
    // Each outer matrix goes on the left, because the right operand is applied first.
    for (const DisplayObject* above = parent; above; above = above->parent)
        matrix = above->GetMatrix() * matrix;
    return matrix;
}

bool DisplayObject::IsShown() const {
    for (const DisplayObject* object = this; object; object = object->parent) {
        if (!object->visible)
            return false;
    }
    return onStage;
}

void DisplayObject::Reshape() {
    mMeshIsValid = false;
    Changed();
}

void DisplayObject::Changed() {
    // The walk stops at the first marked object, relying on its ancestors being marked already.
    for (DisplayObject* object = this; object && !object->mHasChanged; object = object->parent)
        object->mHasChanged = true;
    if (onStage)
        stage.Changed(interactive || !children.empty());
}

void DisplayObject::ChangedForMouse() {
    Changed();
    stage.Changed(true);
}

void ShapeObject::BuildMesh(const Matrix& matrix, Mesh& mesh) {
    for (const Figure& figure : figures)
        figure.BuildMesh(matrix, stage.GetAtlas(), mesh);
}

void ImageObject::BuildMesh(const Matrix& matrix, Mesh& mesh) {
    if (!image)
        return;
    const f32 right = width > 0.0f ? width : f32(image->GetWidth());
    const f32 bottom = height > 0.0f ? height : f32(image->GetHeight());
    Point corners[4] = {matrix.Apply({0.0f, 0.0f}), matrix.Apply({right, 0.0f}),
                        matrix.Apply({right, bottom}), matrix.Apply({0.0f, bottom})};
    // Whole pixels keep the edges sharp. A rotated image is left alone, since rounding its corners
    // separately would distort it.
    if (matrix.IsUpright()) {
        for (Point& corner : corners)
            corner = {std::round(corner.x), std::round(corner.y)};
    }
    mesh.AddQuad(corners, {0.0f, 0.0f}, {1.0f, 1.0f}, color);
    mesh.FinishPart(image);
}

} // namespace host::movies
