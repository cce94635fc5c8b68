/*
 * Walks the tree of display objects and appends their triangles to the new draw list. Paint first
 * tries to copy an unchanged object, with all its children, from the last list. Otherwise it adds
 * the object's cached or rebuilt mesh, cut by the masks in force, and then paints the children
 * over it. SetImage has to run before indices are added, because AddIndices counts them in the
 * last batch.
 */
#include "host/movies/painter.h"

#include "host/movies/atlas.h"

#include <algorithm>
#include <utility>

namespace host::movies {

namespace {

// Colours are mixed channel by channel and rounded: halfway between 0 and 255 gives 128.
Vertex Mix(const Vertex& from, const Vertex& to, f32 share) {
    const auto mix = [share](f32 a, f32 b) { return a + (b - a) * share; };
    u32 color = from.color;
    if (from.color != to.color) {
        color = 0;
        for (u32 shift = 0; shift < 32; shift += 8)
            color |= u32(mix(f32(from.color >> shift & 0xFF), f32(to.color >> shift & 0xFF)) + 0.5f) << shift;
    }
    return {mix(from.x, to.x), mix(from.y, to.y), mix(from.u, to.u), mix(from.v, to.v), color};
}

// Clips a convex polygon to a convex outline.
void Cut(std::vector<Vertex>& polygon, const std::vector<Point>& outline, std::vector<Vertex>& scratch) {
    // Each edge of the outline cuts off what lies on its negative side. For the edge from (0, 0)
    // to (10, 0), the point (5, 3) gives 10 * 3 = 30 and stays, so outlines must run clockwise as
    // seen with y pointing down.
    for (size_t edge = 0; edge < outline.size() && !polygon.empty(); ++edge) {
        const Point from = outline[edge];
        const Point to = outline[(edge + 1) % outline.size()];
        const auto getSide = [&](const Vertex& vertex) {
            return (to.x - from.x) * (vertex.y - from.y) - (to.y - from.y) * (vertex.x - from.x);
        };
        scratch.clear();
        // Starting with the last corner includes the side that closes the polygon.
        Vertex last = polygon.back();
        f32 lastSide = getSide(last);
        for (const Vertex& vertex : polygon) {
            const f32 side = getSide(vertex);
            // The signs differ here, so the divisor is not zero. With 30 before and -10 now, the
            // crossing lies at 30 / 40 of the way.
            if ((side >= 0.0f) != (lastSide >= 0.0f))
                scratch.push_back(Mix(last, vertex, lastSide / (lastSide - side)));
            if (side >= 0.0f)
                scratch.push_back(vertex);
            last = vertex;
            lastSide = side;
        }
        polygon.swap(scratch);
    }
}

} // namespace

Painter::Painter(DrawList& list, std::shared_ptr<const DrawList> last, Atlas& atlas)
    : mList(list), mLast(std::move(last)), mAtlas(atlas) {
    // Numbers start at 1, so that 0 can mark a passage that belongs to no list.
    list.number = 1;
    if (!mLast)
        return;
    list.number += mLast->number;
    list.vertices.reserve(mLast->vertices.size() * 5 / 4);
    list.indices.reserve(mLast->indices.size() * 5 / 4);
}

void Painter::Paint(DisplayObject& object, const Matrix& parentMatrix, f32 parentAlpha) {
    const bool hasChanged = std::exchange(object.mHasChanged, false);
    const f32 alpha = parentAlpha * object.alpha;
    if (!object.visible || alpha <= 0.0f)
        return;
    const Matrix matrix = parentMatrix * object.GetMatrix();
    // Copying skips the children, so a change in any of them must also have set the flag of this
    // object. One that was hidden in the last list has a passage with an older number and is
    // painted in full.
    if (!hasChanged && CopyFromLast(object, matrix, alpha))
        return;

    // Read before the object's own mask is added. That mask follows the object's matrix, which a
    // passage records, but masks from further out are not recorded.
    const bool isMasked = !mMasks.empty();
    const u32 vertexBegin = u32(mList.vertices.size());
    const u32 indexBegin = u32(mList.indices.size());
    const size_t batches = mList.batches.size();
    if (object.mask)
        mMasks.push_back(object.mask->GetOutline(matrix));
    if (object.type != DisplayObject::Type::Clip) {
        // The mesh is in pixels, so it depends on the matrix. Alpha is applied later in Add, and
        // fading needs no rebuild.
        if (!object.mMeshIsValid || object.mMeshMatrix != matrix ||
            object.mMeshGeneration != mAtlas.GetGeneration()) {
            object.mMesh.Clear();
            object.BuildMesh(matrix, object.mMesh);
            object.mMeshMatrix = matrix;
            object.mMeshGeneration = mAtlas.GetGeneration();
            object.mMeshIsValid = true;
        }
        Add(object.mMesh, alpha);
    }
    for (DisplayObject* child : object.children)
        Paint(*child, matrix, alpha);
    if (object.mask)
        mMasks.pop_back();

    object.mPassage.list = 0;
    const bool isEmpty = indexBegin == mList.indices.size();
    // A passage names a single batch, so all its triangles must have joined the one that was
    // already open. Objects without children have only their cached mesh to add and are not
    // remembered.
    if (!isMasked && !isEmpty && !object.children.empty() && batches > 0 && batches == mList.batches.size())
        Remember(object, matrix, alpha, vertexBegin, indexBegin);
}

void Painter::Remember(DisplayObject& object, const Matrix& matrix, f32 alpha, u32 vertexBegin,
                       u32 indexBegin) {
    object.mPassage = {mList.number,
                       mAtlas.GetGeneration(),
                       matrix,
                       alpha,
                       u32(mList.batches.size()) - 1,
                       vertexBegin,
                       u32(mList.vertices.size()),
                       indexBegin,
                       u32(mList.indices.size())};
}

bool Painter::CopyFromLast(DisplayObject& object, const Matrix& matrix, f32 alpha) {
    const DisplayObject::Passage& passage = object.mPassage;
    if (!mLast || passage.list != mLast->number || passage.generation != mAtlas.GetGeneration() ||
        passage.matrix != matrix || passage.alpha != alpha || !mMasks.empty())
        return false;
    SetImage(mLast->batches[passage.batch].image);
    const u32 vertexBegin = u32(mList.vertices.size());
    const u32 indexBegin = u32(mList.indices.size());
    mList.vertices.insert(mList.vertices.end(), mLast->vertices.begin() + passage.vertexBegin,
                          mLast->vertices.begin() + passage.vertexEnd);
    // The offset may wrap below zero, which unsigned addition undoes: for a passage that moved
    // from vertex 400 to 100, index 405 becomes 105.
    AddIndices(mLast->indices.data() + passage.indexBegin, passage.indexEnd - passage.indexBegin,
               vertexBegin - passage.vertexBegin);
    // The passage must now point into the new list, or the next one could not copy it.
    Remember(object, matrix, alpha, vertexBegin, indexBegin);
    return true;
}

void Painter::AddIndices(const u32* indices, size_t count, u32 offset) {
    const size_t first = mList.indices.size();
    mList.indices.resize(first + count);
    u32* added = mList.indices.data() + first;
    for (size_t i = 0; i < count; ++i)
        added[i] = indices[i] + offset;
    mList.batches.back().indexCount += u32(count);
}

void Painter::Add(const Mesh& mesh, f32 alpha) {
    if (mesh.vertices.empty())
        return;
    const auto isInside = [&](const std::vector<Point>& mask) {
        return std::all_of(mesh.vertices.begin(), mesh.vertices.end(), [&](const Vertex& vertex) {
            return IsInside(mask, {vertex.x, vertex.y});
        });
    };
    // Masks are convex, so a triangle whose corners are all inside needs no cutting. Without masks
    // this is true as well.
    const bool isWhole = std::all_of(mMasks.begin(), mMasks.end(), isInside);
    const u32 base = u32(mList.vertices.size());
    if (isWhole) {
        mList.vertices.insert(mList.vertices.end(), mesh.vertices.begin(), mesh.vertices.end());
        if (alpha < 1.0f) {
            for (size_t i = base; i < mList.vertices.size(); ++i)
                mList.vertices[i].color = Fade(mList.vertices[i].color, alpha);
        }
    }
    size_t begin = 0;
    for (const Mesh::Part& part : mesh.parts) {
        SetImage(part.image);
        if (isWhole) {
            AddIndices(mesh.indices.data() + begin, part.indexEnd - begin, base);
        } else {
            AddCut(mesh, begin, part.indexEnd, alpha);
        }
        // Masks may have removed the whole part. Dropping the batch just opened for it lets the
        // next part join the batch before.
        if (mList.batches.back().indexCount == 0)
            mList.batches.pop_back();
        begin = part.indexEnd;
    }
}

void Painter::AddCut(const Mesh& mesh, size_t indexBegin, size_t indexEnd, f32 alpha) {
    std::vector<Vertex> polygon;
    std::vector<Vertex> scratch;
    for (size_t i = indexBegin; i < indexEnd; i += 3) {
        polygon.clear();
        for (size_t corner = 0; corner < 3; ++corner)
            polygon.push_back(mesh.vertices[mesh.indices[i + corner]]);
        for (const std::vector<Point>& mask : mMasks)
            Cut(polygon, mask, scratch);
        const u32 first = u32(mList.vertices.size());
        for (Vertex vertex : polygon) {
            vertex.color = Fade(vertex.color, alpha);
            mList.vertices.push_back(vertex);
        }
        // The cut polygon is still convex, so a fan from its first corner fills it: five corners
        // give 0 1 2, 0 2 3 and 0 3 4. Fewer than three give nothing.
        for (u32 corner = 2; corner < polygon.size(); ++corner) {
            const u32 triangle[] = {0, corner - 1, corner};
            AddIndices(triangle, 3, first);
        }
    }
}

void Painter::SetImage(const std::shared_ptr<const Image>& image) {
    // Plain colour can use any atlas page, because each has a white corner.
    if (!mList.batches.empty()) {
        const std::shared_ptr<const Image>& current = mList.batches.back().image;
        if (current == image || (!image && mAtlas.IsPage(current.get())))
            return;
    }
    // The batch starts empty at the current end of the indices, and AddIndices makes it grow.
    mList.batches.push_back({image ? image : mAtlas.GetPage(0), u32(mList.indices.size()), 0});
}

} // namespace host::movies
