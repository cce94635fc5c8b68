/*
 * Draws a posed model in software, with shadows from the sun and the sky, into a picture with
 * transparency. PoseModel flattens the meshes into one list of triangles, to which DrawModel may
 * add a ground. A View is a depth buffer along one direction; DrawModel fills one for the sun, one
 * for each sky direction and one for the eye. The light views must be complete before shading,
 * which asks them what is hidden. The eye's samples point into the list of triangles, so the list
 * must not change after they are taken.
 */
#include "tools/modelmaker/preview.h"

#include "host/models/vertex.h"

#include <algorithm>
#include <limits>
#include <numbers>
#include <stdexcept>

#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wunused-function"
#pragma GCC diagnostic ignored "-Wshadow"
#define STB_IMAGE_STATIC
#define STB_IMAGE_IMPLEMENTATION
#include <stb/stb_image.h>
#pragma GCC diagnostic pop

namespace modelmaker {
namespace {

using namespace host::models;

constexpr u32 cSamples = 3; // samples along each side of a pixel
// Each view is a depth buffer of 256 * 256 floats, so 64 of them take 16 MiB.
constexpr u32 cSkyViews = 64;

struct Corner {
    Float4 position, normal, uv = {};
};

struct Triangle {
    Corner corners[3];
    bool isGround = false;
};

// An orthographic view along one direction, with x and y across the view and z towards the viewer.
class View {
public:
    // The depths start at the lowest number, so the first triangle that covers a sample is kept.
    View(Float4 towardsViewer, Float4 centre, u32 size, f32 samplesPerUnit)
        : mSize(size), mDepths(size_t(size) * size, -std::numeric_limits<f32>::max()) {
        const Float4 z = Normalise(towardsViewer, cZ);
        // If the view is almost vertical, the cross product with cZ nearly vanishes, so cY
        // replaces it. The last sky direction, at a height of 63.5 / 64 = 0.992, is such a case.
        const Float4 x = Normalise(Cross(std::abs(z[2]) < 0.99f ? cZ : cY, z), cX), y = Cross(z, x);
        const f32 half = static_cast<f32>(size) / 2;
        for (u32 i = 0; i < 3; ++i) {
            // Vectors are rows, so row i says where the model's axis i goes. Y is negated because
            // the rows of a picture count downwards. Depth is not scaled: it stays in the model's
            // units, as the tolerance in IsSeen expects.
            mMatrix.rows[i] = Float4{x[i] * samplesPerUnit, -y[i] * samplesPerUnit, z[i], 0};
        }
        mMatrix.rows[3] = Float4{half, half, 0, 1} - TransformDirection(centre, mMatrix);
    }

    // Calls hit(sample, weights of the three corners) where the triangle is nearest so far.
    template <class Hit>
    void Draw(const Triangle& triangle, const Hit& hit) {
        const Float4 a = Project(triangle.corners[0].position), b = Project(triangle.corners[1].position);
        const Float4 c = Project(triangle.corners[2].position);
        // This is twice the signed area. Its sign depends on the winding, but dividing by it makes
        // the weights inside positive either way, so both sides of a triangle are drawn. A
        // triangle seen edge-on has 0 and is skipped before the division.
        const f32 area = (b[0] - a[0]) * (c[1] - a[1]) - (c[0] - a[0]) * (b[1] - a[1]);
        if (area == 0) {
            return;
        }
        const f32 last = static_cast<f32>(mSize) - 1;
        // The box is clamped to the view. A triangle entirely outside shrinks to samples at the
        // border, which the weights then reject.
        const auto from = [&](u32 axis) {
            return static_cast<u32>(std::clamp(std::min({a[axis], b[axis], c[axis]}), 0.f, last));
        };
        const auto to = [&](u32 axis) {
            return static_cast<u32>(std::clamp(std::max({a[axis], b[axis], c[axis]}), 0.f, last));
        };
        for (u32 row = from(1); row <= to(1); ++row) {
            for (u32 column = from(0); column <= to(0); ++column) {
                const f32 x = static_cast<f32>(column) + 0.5f, y = static_cast<f32>(row) + 0.5f;
                // For the corners (0, 0), (4, 0) and (0, 4) the area is 16. The sample centre
                // (0.5, 0.5) gets wb = 2 / 16 = 0.125, likewise wc = 0.125, and wa = 0.75. Without
                // perspective, these weights also interpolate depth, normals and texture
                // coordinates correctly.
                const f32 wb = ((x - a[0]) * (c[1] - a[1]) - (c[0] - a[0]) * (y - a[1])) / area;
                const f32 wc = ((b[0] - a[0]) * (y - a[1]) - (x - a[0]) * (b[1] - a[1])) / area;
                const f32 wa = 1 - wb - wc;
                if (wa < 0 || wb < 0 || wc < 0) {
                    continue;
                }
                const size_t sample = size_t(row) * mSize + column;
                const f32 depth = wa * a[2] + wb * b[2] + wc * c[2];
                // Larger depths are nearer. At equal depth the triangle drawn first stays.
                if (depth > mDepths[sample]) {
                    mDepths[sample] = depth;
                    hit(sample, Float4{wa, wb, wc, 0});
                }
            }
        }
    }

    // Points outside the view count as seen, so they are lit. The tolerance of 0.6 units keeps a
    // slanted surface from hiding itself, as one sample stores a single depth for all that it
    // covers.
    bool IsSeen(Float4 point) const {
        const Float4 place = Project(point);
        const auto column = static_cast<i32>(place[0]), row = static_cast<i32>(place[1]),
                   size = static_cast<i32>(mSize);
        return column < 0 || row < 0 || column >= size || row >= size ||
               place[2] > mDepths[size_t(row) * mSize + column] - 0.6f;
    }

private:
    Float4 Project(Float4 point) const { return TransformPoint(point, mMatrix); }

    u32 mSize;
    Matrix mMatrix;
    std::vector<f32> mDepths;
};

class Paint {
public:
    explicit Paint(const std::filesystem::path& texture) : mColours(Load(texture)) {
        // "gun.png" goes with "gun_surface.png" in the same directory. That one is optional,
        // whereas Load throws if the texture itself cannot be read.
        const auto surface = texture.parent_path() / (texture.stem().string() + "_surface.png");
        if (std::filesystem::exists(surface)) {
            mSurface = Load(surface);
        }
    }

    // Returns a linear colour, with the glow as its fourth component.
    Float4 Read(f32 u, f32 v) const {
        const u8* colour = mColours.At(u, v);
        // Without a surface texture the width stays 0, and nothing glows.
        Float4 result = {0, 0, 0, mSurface.width > 0 ? static_cast<f32>(mSurface.At(u, v)[3]) / 255 : 0};
        for (u32 i = 0; i < 3; ++i) {
            result[i] = std::pow(static_cast<f32>(colour[i]) / 255, 2.2f);
        }
        return result;
    }

private:
    struct Image {
        i32 width = 0, height = 0;
        std::vector<u8> pixels;

        const u8* At(f32 u, f32 v) const {
            // Coordinates repeat, so 1.25 reads the same texel as 0.25. For a tiny negative u the
            // subtraction can round to exactly 1; the remainder then brings x back from width to
            // 0.
            const i32 x = static_cast<i32>((u - std::floor(u)) * static_cast<f32>(width)) % width;
            const i32 y = static_cast<i32>((v - std::floor(v)) * static_cast<f32>(height)) % height;
            return &pixels[size_t(y * width + x) * 4];
        }
    };

    static Image Load(const std::filesystem::path& path) {
        Image image;
        u8* pixels = stbi_load(path.c_str(), &image.width, &image.height, nullptr, 4);
        if (!pixels) {
            throw std::runtime_error(path.string() + ": " + stbi_failure_reason() + "\n");
        }
        image.pixels.assign(pixels, pixels + size_t(image.width) * image.height * 4);
        stbi_image_free(pixels);
        return image;
    }

    Image mColours, mSurface;
};

// The meshes as the animation poses them.
std::vector<Triangle> PoseModel(const GrannyModel& model, const GrannyAnimation* animation, f32 time) {
    const auto boneCount = static_cast<u32>(model.skeleton->bones.size());
    GrannyModelInstance* instance = GrannyInstantiateModel(&model);
    if (GrannyControl* control = GrannyPlayControlledAnimation(0, animation, instance)) {
        GrannySetControlClock(control, time);
    }
    GrannyLocalPose* local = GrannyNewLocalPose(boneCount);
    GrannyWorldPose* world = GrannyNewWorldPoseNoComposite(boneCount);
    const Matrix identity;
    f32 offset[16];
    StoreMatrix(offset, identity);
    GrannySampleModelAnimationsAccelerated(instance, boneCount, offset, local, world);

    std::vector<Triangle> triangles;
    for (const GrannyMesh* mesh : model.meshes) {
        std::vector<Vertex> vertices(GrannyGetMeshVertexCount(mesh));
        GrannyCopyMeshVertices(mesh, &GrannyPWNGBT343332VertexType, vertices.data());
        std::vector<f32> matrices(mesh->bones.size() * 16);
        // The matrices follow the mesh's own list of bones, and the bone indices in the vertices
        // count along that list.
        GrannyBuildIndexedCompositeBuffer(model.skeleton, world, mesh->bones.data(),
                                          static_cast<u32>(mesh->bones.size()), matrices.data());
        for (u32 i = 0; i < GrannyGetMeshIndexCount(mesh); ++i) {
            // It starts at 0 because an index may have fewer bytes than a u32. The copy fills the
            // low bytes, as the order is little-endian.
            u32 index = 0;
            std::memcpy(&index, &mesh->indices[size_t(i) * mesh->bytesPerIndex], mesh->bytesPerIndex);
            const Vertex& vertex = vertices[index];
            Corner corner = {{}, {}, Float4{vertex.uv[0], vertex.uv[1], 0, 0}};
            for (u32 j = 0; j < 4; ++j) {
                // Weights are bytes, and 255 is a full one. A rigid mesh follows its first bone
                // alone, whatever its weights are.
                const f32 weight =
                    GrannyMeshIsRigid(mesh) ? (j == 0 ? 1 : 0) : static_cast<f32>(vertex.weights[j]) / 255;
                const Matrix matrix = LoadMatrix(&matrices[size_t(vertex.bones[j]) * 16]);
                corner.position += weight * TransformPoint(Load3(vertex.position), matrix);
                corner.normal += weight * TransformDirection(Load3(vertex.normal), matrix);
            }
            if (i % 3 == 0) {
                triangles.emplace_back();
            }
            triangles.back().corners[i % 3] = corner;
        }
    }
    GrannyFreeWorldPose(world);
    GrannyFreeLocalPose(local);
    GrannyFreeModelInstance(instance);
    return triangles;
}

// The ground lies at the model's root. Blocks, whose root is below their origin, are sunk into it.
void AddGround(std::vector<Triangle>& triangles, f32 height) {
    constexpr f32 cReach = 400;
    f32 left = 0, right = 0, back = 0, front = 0;
    for (const Triangle& triangle : triangles) {
        for (const Corner& corner : triangle.corners) {
            // A model that reaches more than 0.1 below a sunken ground needs an opening there, or
            // the ground would cover that part. The limits start at 0, so the opening includes the
            // origin.
            if (height < 0 && corner.position[2] < height - 0.1f) {
                left = std::min(left, corner.position[0]);
                right = std::max(right, corner.position[0]);
                back = std::min(back, corner.position[1]);
                front = std::max(front, corner.position[1]);
            }
        }
    }
    const auto add = [&](f32 x1, f32 y1, f32 x2, f32 y2) {
        const Corner corners[4] = {{Float4{x1, y1, height, 0}, cZ},
                                   {Float4{x2, y1, height, 0}, cZ},
                                   {Float4{x2, y2, height, 0}, cZ},
                                   {Float4{x1, y2, height, 0}, cZ}};
        triangles.push_back({{corners[0], corners[1], corners[2]}, true});
        triangles.push_back({{corners[0], corners[2], corners[3]}, true});
    };
    // Two strips of full width and two pieces at the sides surround the opening. Without one, all
    // four limits are 0: the strips meet at y = 0, and the side pieces have no area, so Draw skips
    // them.
    add(-cReach, -cReach, cReach, back);
    add(-cReach, front, cReach, cReach);
    add(-cReach, back, left, front);
    add(right, back, cReach, front);
}

// Moves the centre to the middle of the model's outline as the viewer sees it, and returns the outline's size.
f32 FitOutline(const std::vector<Triangle>& triangles, Float4 towardsViewer, Float4* centre) {
    const Float4 right = Normalise(Cross(cZ, towardsViewer), cX);
    f32 size = 0;
    // The axes are perpendicular, so the second shift does not undo the first. An outline from -10
    // to 30 moves the centre by 10 and has the size 40.
    for (const Float4 axis : {right, Normalise(Cross(towardsViewer, right), cZ)}) {
        f32 least = std::numeric_limits<f32>::max(), most = -least;
        for (const Triangle& triangle : triangles) {
            for (const Corner& corner : triangle.corners) {
                least = std::min(least, Dot(corner.position - *centre, axis));
                most = std::max(most, Dot(corner.position - *centre, axis));
            }
        }
        *centre += axis * ((least + most) / 2);
        size = std::max(size, most - least);
    }
    return size;
}

} // namespace

// Nothing is clipped, so the other picture must fit at that place.
void Picture::Paste(const Picture& other, u32 x, u32 y) {
    for (u32 row = 0; row < other.height; ++row) {
        std::copy_n(&other.pixels[size_t(row) * other.width * 4], other.width * 4,
                    &pixels[(size_t(y + row) * width + x) * 4]);
    }
}

Picture DrawModel(const GrannyFile& model, const GrannyAnimation* animation, f32 time,
                  const std::filesystem::path& texture, const Framing& framing) {
    const Paint paint(texture);
    std::vector<Triangle> triangles = PoseModel(*model.info.models[0], animation, time);

    // All frames of an animation share one view, which the rest pose determines.
    Float4 least = {0, 0, 0, 0}, most = {0, 0, 0, 0};
    for (const Triangle& triangle : PoseModel(*model.info.models[0], nullptr, 0)) {
        for (const Corner& corner : triangle.corners) {
            for (u32 i = 0; i < 3; ++i) {
                least[i] = std::min(least[i], corner.position[i]);
                most[i] = std::max(most[i], corner.position[i]);
            }
        }
    }
    // The limits started at 0, so the box includes the model's origin.
    Float4 centre = (least + most) / 2;
    // Negating X and Y turns the eye and the sun half a turn about Z, so a backwards model shows
    // the same side in the same light.
    const Float4 front = framing.isBackwards ? Float4{-1, -1, 1, 0} : Float4{1, 1, 1, 0};
    const Float4 toEye = Float4{-0.45f, 0.9f, 1, 0} * front;
    const u32 size = framing.size;
    f32 pixelsPerUnit = framing.pixelsPerUnit;
    if (pixelsPerUnit > 0) {
        AddGround(triangles, model.info.skeletons[0]->bones[0].localTransform.position[2]);
    } else {
        // This leaves a margin of 6 percent: at size 200, an outline of 47 units gets 188 / 47 = 4
        // pixels per unit. Without triangles the outline is 0, and the lower limit of 1 prevents a
        // division by it.
        pixelsPerUnit = 0.94f * static_cast<f32>(size) / std::max(FitOutline(triangles, toEye, &centre), 1.f);
    }

    // This is the picture's width in units. The light views span 1.6 times as much, so things just
    // outside the picture can still cast shadows into it. A reach of 50 makes that 80 units, with
    // 12.8 samples per unit for the sun and 3.2 for the sky.
    const f32 reach = static_cast<f32>(size) / pixelsPerUnit;
    const Float4 toSun = Normalise(Float4{1, 0.15f, 1.2f, 0} * front, cZ);
    View sun(toSun, centre, 1024, 1024 / (1.6f * reach));
    std::vector<View> sky;
    std::vector<Float4> toSky;
    for (u32 i = 0; i < cSkyViews; ++i) {
        // Equal steps in height cut a hemisphere into bands of equal area, and steps of the golden
        // angle, about 137.5 degrees, spread the directions around it. Each direction therefore
        // stands for the same share of the sky.
        const f32 height = (static_cast<f32>(i) + 0.5f) / cSkyViews, width = std::sqrt(1 - height * height);
        const f32 angle = static_cast<f32>(i) * std::numbers::pi_v<f32> * (3 - std::sqrt(5.f));
        toSky.push_back(Float4{std::cos(angle) * width, std::sin(angle) * width, height, 0});
        sky.emplace_back(toSky.back(), centre, 256, 256 / (1.6f * reach));
    }
    for (const Triangle& triangle : triangles) {
        sun.Draw(triangle, [](auto...) {});
        for (View& view : sky) {
            view.Draw(triangle, [](auto...) {});
        }
    }

    struct Sample {
        const Triangle* triangle = nullptr;
        Float4 weights = {};
    };
    const u32 width = size * cSamples;
    std::vector<Sample> samples(size_t(width) * width);
    View eye(toEye, centre, width, pixelsPerUnit * cSamples);
    for (const Triangle& triangle : triangles) {
        // Draw calls this again for each nearer triangle, so the nearest one remains.
        eye.Draw(triangle, [&](size_t sample, Float4 weights) { samples[sample] = {&triangle, weights}; });
    }

    const auto shade = [&](const Sample& sample) {
        Float4 position = {}, normal = {}, uv = {};
        for (u32 i = 0; i < 3; ++i) {
            position += sample.weights[i] * sample.triangle->corners[i].position;
            normal += sample.weights[i] * sample.triangle->corners[i].normal;
            uv += sample.weights[i] * sample.triangle->corners[i].uv;
        }
        normal = Normalise(normal, cZ);
        // Starting half a unit off the surface adds to IsSeen's tolerance, so that a surface does
        // not shade itself.
        const Float4 start = position + normal * 0.5f;
        f32 open = 0;
        for (u32 i = 0; i < cSkyViews; ++i) {
            const f32 cosine = Dot(normal, toSky[i]);
            // An unobstructed face that points up sees all 64 directions, whose heights add up to
            // 32, so open * 2 / 64 is 1 below.
            open += cosine > 0 && sky[i].IsSeen(start) ? cosine : 0;
        }
        const f32 direct = std::max(Dot(normal, toSun), 0.f) * (sun.IsSeen(start) ? 1.f : 0.f);
        // The light is the sum of sun, sky and a weak glow from below. The last ignores shadows:
        // faces that point up get none of it, walls half and undersides all.
        const Float4 light = direct * Float4{1.15f, 1.05f, 0.9f, 0} +
                             open * 2 / cSkyViews * Float4{0.36f, 0.42f, 0.5f, 0} +
                             (0.5f - 0.5f * normal[2]) * Float4{0.16f, 0.13f, 0.09f, 0};
        const Float4 colour =
            sample.triangle->isGround ? Float4{0.62f, 0.52f, 0.36f, 0} : paint.Read(uv[0], uv[1]);
        // The glow adds to the light, so glowing parts keep their colour in shadow. The ground's
        // fourth component is 0.
        return colour * (light + 1.6f * colour[3] * Float4{1, 1, 1, 0});
    };
    Picture picture(size, size);
    for (u32 y = 0; y < size; ++y) {
        for (u32 x = 0; x < size; ++x) {
            Float4 sum = {};
            for (u32 i = 0; i < cSamples * cSamples; ++i) {
                const Sample& sample =
                    samples[size_t(y * cSamples + i / cSamples) * width + x * cSamples + i % cSamples];
                if (!sample.triangle) {
                    continue;
                }
                const Float4 colour = shade(sample);
                sum[3] += 1;
                for (u32 channel = 0; channel < 3; ++channel) {
                    // Samples are converted and clipped before they are averaged, so one very
                    // bright sample cannot outweigh the others in its pixel.
                    sum[channel] += std::min(std::pow(colour[channel], 1 / 2.2f), 1.f);
                }
            }
            for (u32 channel = 0; channel < 4; ++channel) {
                // Colours are averaged over the covered samples and alpha over all 9. With 3
                // covered, alpha is 85 and the colour is not darkened by the empty ones. The lower
                // limit of 1 gives an empty pixel zeros and avoids 0 / 0.
                const f32 count = channel == 3 ? cSamples * cSamples : std::max(sum[3], 1.f);
                picture.pixels[(size_t(y) * size + x) * 4 + channel] =
                    static_cast<u8>(sum[channel] / count * 255 + 0.5f);
            }
        }
    }
    return picture;
}

} // namespace modelmaker
