#pragma once

// The tree of objects on the stage. Scripts own them: a display object lives as long as its script object,
// and a parent's script object refers to those of its children.

#include "host/movies/mesh.h"
#include "host/movies/shape.h"

#include <memory>
#include <string>
#include <vector>

namespace host::movies {

class Stage;

class DisplayObject {
public:
    enum class Type : u8 { Clip, Shape, Image, Text, Input };
    static constexpr Type cType = Type::Clip;

    DisplayObject(Stage& owner, Type kind) : stage(owner), type(kind) {}
    virtual ~DisplayObject();

    Matrix GetMatrix() const; // to the parent's space
    Matrix GetStageMatrix() const;
    bool IsShown() const; // true if it is on the stage, and it and all its ancestors are visible
    bool Contains(Point local) const {
        return local.x >= 0 && local.y >= 0 && local.x < width && local.y < height;
    }

    // Builds the triangles of this object without its children, in pixels.
    virtual void BuildMesh(const Matrix&, Mesh&) {}

    // Call Reshape when the result of BuildMesh changes, and Changed after any other visible change.
    void Reshape();
    void Changed();
    void ChangedForMouse(); // like Changed, for changes that also affect hit testing
    // Counts what the content that a script has given to the object takes. Too much throws an error in the script.
    void CountMemory(size_t contentBytes);
    virtual void Resized() { Reshape(); }

    Stage& stage;
    const Type type;
    bool visible = true;
    bool interactive = false; // receives mouse events within its width and height
    bool focusable = false;
    bool onStage = false;
    bool hasFrameHandler = false;
    bool isMovie = false; // a movie was loaded into it
    f32 x = 0.0f;
    f32 y = 0.0f;
    f32 scaleX = 1.0f;
    f32 scaleY = 1.0f;
    f32 rotation = 0.0f; // degrees, clockwise
    f32 alpha = 1.0f;
    f32 width = 0.0f;
    f32 height = 0.0f;
    std::unique_ptr<Figure> mask; // clips both drawing and clicks
    std::string name;

    void* scriptObject = nullptr;
    u32 slot = 0; // its index among the parent script object's references
    DisplayObject* parent = nullptr;
    std::vector<DisplayObject*> children; // from back to front

private:
    friend class Painter;

    // The range of a draw list that holds the object and its descendants, if they are in a single batch.
    struct Passage {
        u64 list = 0;
        u32 generation = 0; // the atlas's generation
        Matrix matrix;
        f32 alpha = 0.0f;
        u32 batch = 0;
        u32 vertexBegin = 0;
        u32 vertexEnd = 0;
        u32 indexBegin = 0;
        u32 indexEnd = 0;
    };

    size_t mCountedBytes = 0;
    Mesh mMesh;
    Matrix mMeshMatrix;
    u32 mMeshGeneration = 0;
    bool mMeshIsValid = false;
    bool mHasChanged = true; // it or a descendant has changed since it was last painted
    Passage mPassage;
};

class ShapeObject : public DisplayObject {
public:
    static constexpr Type cType = Type::Shape;
    explicit ShapeObject(Stage& owner) : DisplayObject(owner, cType) {}

    void BuildMesh(const Matrix& matrix, Mesh& mesh) override;

    std::vector<Figure> figures;
};

class ImageObject : public DisplayObject {
public:
    static constexpr Type cType = Type::Image;
    explicit ImageObject(Stage& owner) : DisplayObject(owner, cType) {}

    void BuildMesh(const Matrix& matrix, Mesh& mesh) override;

    std::string source;
    std::shared_ptr<const Image> image;
    u32 color = cWhite;
};

} // namespace host::movies
