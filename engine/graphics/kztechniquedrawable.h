#pragma once

// Base class for drawables that choose a technique when they submit, and a mesh type for them to draw.
//     bool Marker::Submit() {
//         KZEffect* effect = GetEffectToSubmit(KZStandardEffect::Reticle);
//         if (!effect)
//             return false;
//         SetTextureParameter(effect, "gSamplerBase1", mTexture);
//         gpGraphicsManager->AddBucketRenderable(pass, MakeRenderable(effect, effect->FindTechnique(name, true)));
//         return true;
//     }
//     void Marker::Render(context, pass, passCount, item) { mMesh.Draw(context, item->GetEffect(), passCount); }
// Neither class touches the device before the first draw, so both work in programs that have no renderer.

#include "engine/graphics/device/kzgraphicsbuffer.h"
#include "engine/graphics/kzbucketrenderable.h"
#include "engine/graphics/kzdrawable.h"

#include <span>

enum class KZStandardEffect : u32;

class KZTechniqueDrawable : public KZDrawable {
public:
    u32 BeginTechnique(KZGraphicsDeviceContext* context, KZRenderPass* pass,
                       KZBucketRenderable* item) override;

protected:
    // Returns null if the drawable is disabled, there is no renderer, or the effect has not loaded.
    KZEffect* GetEffectToSubmit(KZStandardEffect standardEffect);
    // Returns an item for all screen segments that uses mParameters.
    KZBucketRenderableInfo MakeRenderable(KZEffect* effect, i32 technique);
    void SetTextureParameter(KZEffect* effect, const char* name, KZTexture* texture);
    // Sorts the item among the translucent ones by its depth in each camera's view.
    static void SortByDepth(KZBucketRenderableInfo* info, const KZVector3& position);

    KZShaderParameterBundle mParameters;

private:
    KZSafePtr<KZEffect> mParametersEffect; // changes with the render mode and when it is reloaded
};

// The device's copy of a triangle list.
class KZTriangleBuffers {
public:
    bool IsEmpty() const { return !mIndices; }
    void Create(std::span<const std::byte> vertices, u32 vertexSize, std::span<const std::byte> indices,
                u32 indexSize);
    void Draw(KZGraphicsDeviceContext* context, KZEffect* effect, u32 passCount) const;

private:
    KZRef<KZGraphicsBuffer> mVertices;
    KZRef<KZGraphicsBuffer> mIndices;
};

// A triangle list that is uploaded at its first draw. It must not change once it has been submitted.
template <class Vertex, class Index = u16>
class KZTriangleMesh {
public:
    // Draws every pass of the current technique. Call it on the render thread.
    void Draw(KZGraphicsDeviceContext* context, KZEffect* effect, u32 passCount) const {
        if (mIndices.empty())
            return;
        if (mBuffers.IsEmpty())
            mBuffers.Create(std::as_bytes(std::span(mVertices)), sizeof(Vertex),
                            std::as_bytes(std::span(mIndices)), sizeof(Index));
        mBuffers.Draw(context, effect, passCount);
    }

    KZArray<Vertex> mVertices;
    KZArray<Index> mIndices;

private:
    mutable KZTriangleBuffers mBuffers;
};

// Three floats without padding, as vertices store them.
struct KZPackedVector3 {
    KZPackedVector3() = default;
    KZPackedVector3(const KZVector3& vector) : x(vector.x), y(vector.y), z(vector.z) {}
    KZVector3 Unpack() const { return {x, y, z}; }

    f32 x = 0.0f, y = 0.0f, z = 0.0f;
};

// Builds a box that spans -1 to 1 on each axis.
KZTriangleMesh<KZPackedVector3> BuildBoxMesh();
