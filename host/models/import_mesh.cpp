/*
 * Turns the meshes of a glTF document into GrannyMesh objects whose vertices lie in Z-up model
 * space. ReadMeshes passes each bone whose node has a mesh to ReadMesh, which chooses a skin and
 * lets ReadPrimitive append one primitive after another to a shared MeshData; KeepMesh then packs
 * the result. Numbers from the file's buffers come through ReadNumbers, which checks the accessor
 * and yields floats or throws Damaged. Bones, bind pose and skins must be complete before, because
 * they place the vertices.
 */
#include "host/models/import.h"
#include "host/models/vertex.h"

#include <algorithm>
#include <numeric>

namespace host::models {
namespace {

// This is more than any model needs. Without a limit, a small damaged file that refers to the same data again
// and again could use up all memory.
constexpr size_t cMaxNumbers = 1 << 25;

// Stores the weights as bytes that add up to exactly 255, so that skinning does not scale the vertex.
void StoreWeights(Float4 weights, u8* bytes) {
    // The weights must not be negative and must add up to 1. Rounding then misses 255 by at most
    // 2, and the heaviest byte takes the difference: 0.5 and 0.5 become 128 and 128, `left` is -1,
    // and the first of them drops to 127.
    i32 left = 255;
    for (u32 i = 0; i < 4; ++i) {
        bytes[i] = static_cast<u8>(weights[i] * 255 + 0.5f);
        left -= bytes[i];
    }
    u8& heaviest = *std::max_element(bytes, bytes + 4);
    heaviest = static_cast<u8>(heaviest + left);
}

// Returns the matrix for normals, which must stay perpendicular to a stretched surface.
Matrix NormalMatrix(const Matrix& m) {
    // The cross products form the inverse transpose times the determinant, without a division.
    // `side` takes the determinant's sign out again, so that mirroring does not turn normals
    // inside out. Stretching x by 2 gives the diagonal 1, 2, 2. The caller must normalise the
    // result.
    const f32 side = Determinant(m) < 0 ? -1 : 1;
    return {{side * Cross(m.rows[1], m.rows[2]), side * Cross(m.rows[2], m.rows[0]),
             side * Cross(m.rows[0], m.rows[1])}};
}

void AddTo(f32* sum, Float4 vector) {
    Store3(sum, Load3(sum) + vector);
}

// Computes each vertex's normal from the triangles around it.
void MakeNormals(std::span<Vertex> vertices, std::span<const u32> indices) {
    // This adds to the stored normals, so they must start at zero.
    for (size_t i = 0; i < indices.size(); i += 3) {
        Vertex* corners[3] = {&vertices[indices[i]], &vertices[indices[i + 1]], &vertices[indices[i + 2]]};
        const Float4 origin = Load3(corners[0]->position);
        // The length is twice the triangle's area, so large triangles count for more and a
        // degenerate one adds nothing.
        const Float4 normal =
            Cross(Load3(corners[1]->position) - origin, Load3(corners[2]->position) - origin);
        for (Vertex* corner : corners) {
            AddTo(corner->normal, normal);
        }
    }
    for (Vertex& vertex : vertices) {
        Store3(vertex.normal, Normalise(Load3(vertex.normal), cZ));
    }
}

// Tangents point to the right in the texture, and binormals point up.
void MakeTangents(std::span<Vertex> vertices, std::span<const u32> indices) {
    for (size_t i = 0; i < indices.size(); i += 3) {
        Vertex* corners[3] = {&vertices[indices[i]], &vertices[indices[i + 1]], &vertices[indices[i + 2]]};
        const Float4 origin = Load3(corners[0]->position);
        const Float4 edge1 = Load3(corners[1]->position) - origin;
        const Float4 edge2 = Load3(corners[2]->position) - origin;
        const f32 u1 = corners[1]->uv[0] - corners[0]->uv[0], v1 = corners[1]->uv[1] - corners[0]->uv[1];
        const f32 u2 = corners[2]->uv[0] - corners[0]->uv[0], v2 = corners[2]->uv[1] - corners[0]->uv[1];
        // Only the sign of the texture area is used, so an area of 0 causes no division, yet
        // mirrored textures still give the right directions. With uv (0, 0), (1, 0) and (0, 1),
        // the tangent gains edge1 and the binormal -edge2, because v grows downwards.
        const f32 area = u1 * v2 - u2 * v1 < 0 ? -1 : 1;
        for (Vertex* corner : corners) {
            AddTo(corner->tangent, area * (v2 * edge1 - v1 * edge2));
            AddTo(corner->binormal, area * (u2 * edge1 - u1 * edge2));
        }
    }
    for (Vertex& vertex : vertices) {
        const Float4 normal = Load3(vertex.normal), binormal = Load3(vertex.binormal);
        const Float4 tangent = Load3(vertex.tangent);
        MakeTangents(vertex); // the fallback if the texture coordinates give no direction
        // Removes the part along the normal, so the normals must be final by now.
        const Float4 flat = tangent - normal * Dot(normal, tangent);
        if (Dot(flat, flat) > 1e-16f) {
            const Float4 along = Normalise(flat, cX);
            const Float4 across = Cross(normal, along);
            Store3(vertex.tangent, along);
            // The binormal is rebuilt at right angles to the other two. Its sum only decides the
            // side, which differs where the texture is mirrored.
            Store3(vertex.binormal, Dot(across, binormal) < 0 ? -across : across);
        }
    }
}

} // namespace

// Reads a whole accessor as tightly packed floats, `components` to an element. The checks go from
// accessor to view to buffer, because each one makes the next lookup valid.
std::vector<f32> Import::ReadNumbers(i32 index, u32 components) {
    const auto fail = [&](const char* what) {
        throw Damaged{"accessor " + std::to_string(index) + " " + what};
    };
    if (index < 0 || static_cast<size_t>(index) >= mDocument.accessors.size()) {
        fail("does not exist");
    }
    const tinygltf::Accessor& accessor = mDocument.accessors[index];
    if (accessor.sparse.isSparse || accessor.bufferView < 0) {
        fail("is sparse or compressed, which is not supported");
    }
    if (static_cast<size_t>(accessor.bufferView) >= mDocument.bufferViews.size()) {
        fail("has no buffer view");
    }
    const tinygltf::BufferView& view = mDocument.bufferViews[accessor.bufferView];
    if (view.buffer < 0 || static_cast<size_t>(view.buffer) >= mDocument.buffers.size()) {
        fail("has no buffer");
    }
    const std::vector<unsigned char>& buffer = mDocument.buffers[view.buffer].data;
    const i32 componentSize = tinygltf::GetComponentSizeInBytes(accessor.componentType);
    if (componentSize <= 0 ||
        tinygltf::GetNumComponentsInType(accessor.type) != static_cast<i32>(components)) {
        fail("holds another kind of value than its use asks for");
    }
    const size_t size = static_cast<size_t>(componentSize) * components;
    const size_t stride = view.byteStride ? view.byteStride : size;
    // The offset is compared first, so that the subtraction cannot wrap around.
    const bool viewFits =
        view.byteOffset <= buffer.size() && view.byteLength <= buffer.size() - view.byteOffset;
    if (!viewFits || accessor.byteOffset > view.byteLength || stride < size) {
        fail("lies outside the file");
    }
    const size_t room = view.byteLength - accessor.byteOffset;
    // The last element needs no padding after it. Three elements of 12 bytes at a stride of 16
    // need 2 * 16 + 12 = 44 bytes: a room of 44 leaves (44 - 12) / 16 = 2 steps, a room of 43 only
    // 1. Dividing avoids a product that a huge count could overflow.
    if (accessor.count > 0 && (room < size || accessor.count - 1 > (room - size) / stride)) {
        fail("runs past its buffer");
    }
    // The total carries over from one accessor to the next, so data read twice counts twice. It is
    // checked before memory is allocated.
    mNumbersRead += accessor.count * components;
    if (mNumbersRead > cMaxNumbers) {
        fail("is too much for one model");
    }

    std::vector<f32> numbers(accessor.count * components);
    const unsigned char* element = buffer.data() + view.byteOffset + accessor.byteOffset;
    const auto read = [&]<class T>(T, f32 one) {
        // Normalised integers map `one` to 1, so an unsigned byte of 51 becomes 0.2.
        const f32 scale = accessor.normalized ? 1 / one : 1;
        for (size_t i = 0; i < accessor.count; ++i) {
            for (size_t j = 0; j < components; ++j) {
                T value;
                std::memcpy(&value, element + i * stride + j * sizeof(T), sizeof(T));
                numbers[i * components + j] = static_cast<f32>(value) * scale;
            }
        }
    };
    switch (accessor.componentType) {
        case TINYGLTF_COMPONENT_TYPE_FLOAT:
            read(f32(), 1);
            break;
        case TINYGLTF_COMPONENT_TYPE_BYTE:
            read(i8(), 127);
            break;
        case TINYGLTF_COMPONENT_TYPE_UNSIGNED_BYTE:
            read(u8(), 255);
            break;
        case TINYGLTF_COMPONENT_TYPE_SHORT:
            read(i16(), 32767);
            break;
        case TINYGLTF_COMPONENT_TYPE_UNSIGNED_SHORT:
            read(u16(), 65535);
            break;
        case TINYGLTF_COMPONENT_TYPE_UNSIGNED_INT:
            read(u32(), 1);
            break;
        default:
            fail("has an unknown type of number");
    }
    // NaN compares as false, so it is rejected here along with infinity.
    if (!std::ranges::all_of(numbers, [](f32 number) { return std::abs(number) < 1e9f; })) {
        fail("holds a number beyond all measure");
    }
    return numbers;
}

// All primitives of a mesh share one buffer, and each becomes a triangle group.
struct Import::MeshData {
    std::string name;
    Skin skin;
    std::vector<i32> paletteOfJoint; // each joint's index in `bones`, or -1 if unused
    std::vector<i32> bones;
    std::vector<Vertex> vertices;
    std::vector<u32> indices;
    std::vector<GrannyTriangleGroup> groups;
    // The document's material indices without duplicates; a group refers to a place in this list.
    std::vector<int> materials;
    bool hasCoordinates = false;

    [[noreturn]] void Fail(const char* what) const { throw Damaged{"mesh \"" + name + "\" " + what}; }
    u8 Palette(f32 joint);
};

// Returns a joint's place in `bones` and adds its bone at the first use, so that unused joints
// take up no room. If the vertices use joint 40 and then joint 7, these get places 0 and 1.
u8 Import::MeshData::Palette(f32 joint) {
    if (!(joint >= 0 && joint < static_cast<f32>(skin.bones.size()))) {
        Fail("has a vertex on a joint that does not exist");
    }
    i32& place = paletteOfJoint[static_cast<size_t>(joint)];
    if (place < 0) {
        place = static_cast<i32>(bones.size());
        bones.push_back(skin.bones[static_cast<size_t>(joint)]);
        // Places are stored in a byte, so 255 is the last that fits.
        if (bones.size() > 256) {
            Fail("is moved by more than 256 bones");
        }
    }
    return static_cast<u8>(place);
}

std::vector<const GrannyMesh*> Import::ReadMeshes() {
    std::vector<const GrannyMesh*> meshes;
    for (size_t bone = 0; bone < mBones.size(); ++bone) {
        // An added root bone has no node, so its entry is null. A mesh used by two nodes is read
        // twice, since each node places it differently.
        const tinygltf::Node* node = mNodes[bone];
        if (node && node->mesh >= 0) {
            meshes.push_back(ReadMesh(*node, static_cast<i32>(bone)));
        }
    }
    return meshes;
}

const GrannyMesh* Import::ReadMesh(const tinygltf::Node& node, i32 bone) {
    MeshData mesh;
    mesh.name = node.name;
    if (static_cast<size_t>(node.mesh) >= mDocument.meshes.size()) {
        mesh.Fail("does not exist");
    }
    const tinygltf::Mesh& source = mDocument.meshes[node.mesh];
    if (mesh.name.empty()) {
        mesh.name = source.name;
    }
    if (node.skin < 0) {
        // Without a skin, the node's own bone is the single joint, and its bind pose takes the
        // mesh to model space.
        mesh.skin = {{bone}, {mBindPose[bone]}};
    } else if (static_cast<size_t>(node.skin) < mSkins.size() && !mSkins[node.skin].bones.empty()) {
        mesh.skin = mSkins[node.skin];
    } else {
        mesh.Fail("has a skin that does not exist or has no joints");
    }
    mesh.paletteOfJoint.assign(mesh.skin.bones.size(), -1);
    for (const tinygltf::Primitive& primitive : source.primitives) {
        ReadPrimitive(primitive, mesh);
    }
    // A mesh without vertices has used no joint, so it is attached to the first one.
    if (mesh.bones.empty()) {
        mesh.bones = {mesh.skin.bones[0]};
    }
    return KeepMesh(mesh);
}

void Import::ReadPrimitive(const tinygltf::Primitive& primitive, MeshData& mesh) {
    if (primitive.mode != TINYGLTF_MODE_TRIANGLES && primitive.mode != -1) {
        mesh.Fail("has points, lines or strips; only separate triangles can be drawn");
    }
    const auto positions = primitive.attributes.find("POSITION");
    if (positions == primitive.attributes.end()) {
        return;
    }
    const std::vector<f32> places = ReadNumbers(positions->second, 3);
    const size_t count = places.size() / 3;
    // An absent attribute gives an empty vector, which the code below takes as the sign to fill in
    // a default.
    const auto read = [&](const char* attribute, u32 components) {
        const auto found = primitive.attributes.find(attribute);
        std::vector<f32> values;
        if (found != primitive.attributes.end()) {
            values = ReadNumbers(found->second, components);
            if (values.size() != count * components) {
                mesh.Fail("gives some vertices more values than others");
            }
        }
        return values;
    };
    const std::vector<f32> normals = read("NORMAL", 3), tangents = read("TANGENT", 4);
    const std::vector<f32> coordinates = read("TEXCOORD_0", 2);
    const std::vector<f32> joints = read("JOINTS_0", 4), weights = read("WEIGHTS_0", 4);

    const size_t first = mesh.vertices.size();
    const bool mirrored = Determinant(mesh.skin.toModel[0]) < 0;
    for (size_t i = 0; i < count; ++i) {
        Vertex& vertex = mesh.vertices.emplace_back();

        Float4 shares = {};
        f32 total = 0;
        // If either attribute is absent or the weights add up to 0, the first slot gets the whole
        // weight. Negative weights count as 0.
        for (u32 j = 0; j < 4 && !weights.empty() && !joints.empty(); ++j) {
            shares[j] = std::max(weights[i * 4 + j], 0.f);
            total += shares[j];
        }
        shares = total > 0 ? shares / total : Float4{1, 0, 0, 0};
        StoreWeights(shares, vertex.weights);
        Matrix toModel = {{Float4{}, Float4{}, Float4{}, Float4{}}};
        for (u32 j = 0; j < 4; ++j) {
            // The stored byte decides, not the share: a slot that rounds to 0 neither claims a
            // palette place nor has its joint checked.
            if (vertex.weights[j]) {
                const f32 joint = joints.empty() ? 0 : joints[i * 4 + j];
                // Palette also checks the joint, so it must run before the joint is used as an
                // index into toModel.
                vertex.bones[j] = mesh.Palette(joint);
                for (u32 row = 0; row < 4; ++row) {
                    toModel.rows[row] += shares[j] * mesh.skin.toModel[static_cast<size_t>(joint)].rows[row];
                }
            }
        }

        const Float4 place = TransformPoint(TurnUpright(Load3(&places[i * 3])), toModel);
        if (!(Dot(place, place) < 1e12f)) {
            mesh.Fail("reaches further than a million units");
        }
        Store3(vertex.position, place);
        if (!normals.empty()) {
            const Float4 normal = TurnUpright(Load3(&normals[i * 3]));
            Store3(vertex.normal, Normalise(TransformDirection(normal, NormalMatrix(toModel)), cZ));
        }
        if (!tangents.empty()) {
            const Float4 tangent = TurnUpright(Load3(&tangents[i * 4]));
            // Mirroring reverses the side of the cross product. A fourth number of 1 gives a side
            // of 1, or -1 if mirrored; a fourth number of -1 gives the opposite.
            const f32 side = (tangents[i * 4 + 3] < 0) != mirrored ? -1 : 1;
            Store3(vertex.tangent, Normalise(TransformDirection(tangent, toModel), cX));
            Store3(vertex.binormal, side * Cross(Load3(vertex.normal), Load3(vertex.tangent)));
        }
        if (!coordinates.empty()) {
            vertex.uv[0] = coordinates[i * 2];
            vertex.uv[1] = coordinates[i * 2 + 1];
        }
    }
    mesh.hasCoordinates |= !coordinates.empty();

    std::vector<u32> indices;
    if (primitive.indices < 0) {
        indices.resize(count);
        std::iota(indices.begin(), indices.end(), 0);
    } else {
        for (const f32 index : ReadNumbers(primitive.indices, 1)) {
            // Floats hold these indices exactly: the limit of 2^25 numbers allows at most 11184810
            // vertices, and a float holds every whole number up to 2^24 = 16777216.
            if (!(index >= 0 && index < static_cast<f32>(count))) {
                mesh.Fail("has a triangle on a vertex that does not exist");
            }
            indices.push_back(static_cast<u32>(index));
        }
    }
    if (indices.size() % 3 != 0) {
        mesh.Fail("has a triangle without three corners");
    }
    // Mirroring reverses the winding, and swapping two corners restores it: 0, 1, 2 becomes 1, 0,
    // 2. This must precede MakeNormals, which takes the facing from the winding.
    if (mirrored) {
        for (size_t i = 0; i < indices.size(); i += 3) {
            std::swap(indices[i], indices[i + 1]);
        }
    }
    // Taken only after the loop, since growing the vector could leave the span dangling.
    const std::span<Vertex> vertices = std::span(mesh.vertices).subspan(first);
    if (normals.empty()) {
        MakeNormals(vertices, indices);
    }
    // This must follow MakeNormals, because tangents are laid flat against the normals.
    if (tangents.empty()) {
        MakeTangents(vertices, indices);
    }

    const auto material = std::ranges::find(mesh.materials, primitive.material);
    // A new material is not found, so its place is the list's length, where it is appended below.
    // The group must come before its indices are appended: with 30 present and 12 new ones, it
    // starts at triangle 10 and has 4.
    mesh.groups.push_back({static_cast<i32>(material - mesh.materials.begin()),
                           static_cast<u32>(mesh.indices.size() / 3), static_cast<u32>(indices.size() / 3)});
    if (material == mesh.materials.end()) {
        mesh.materials.push_back(primitive.material);
    }
    for (const u32 index : indices) {
        mesh.indices.push_back(static_cast<u32>(first) + index);
    }
}

const GrannyMesh* Import::KeepMesh(const MeshData& mesh) {
    std::vector<const GrannyMaterial*> materials;
    for (const int material : mesh.materials) {
        const bool exists = material >= 0 && static_cast<size_t>(material) < mDocument.materials.size();
        // A missing material stays in the list as null, so that the groups' material places remain
        // valid.
        materials.push_back(exists ? KeepOne(GrannyMaterial{KeepText(mDocument.materials[material].name)})
                                   : nullptr);
    }
    const bool skinned = mesh.bones.size() > 1;
    const GrannyVertexType& type = mesh.hasCoordinates
                                       ? skinned ? GrannyPWNGBT343332VertexType : GrannyPNGBT33332VertexType
                                   : skinned ? GrannyPWNT3432VertexType
                                             : GrannyPNT332VertexType;
    std::vector<std::byte> vertices(mesh.vertices.size() * type.size);
    // The source is read as this vertex type, so the layout of Vertex must match it.
    ConvertVertices(GrannyPWNGBT343332VertexType, mesh.vertices.data(), type, vertices.data(),
                    mesh.vertices.size());

    // The highest index is one below the vertex count, so 65536 vertices still fit in two bytes.
    const u32 bytesPerIndex = mesh.vertices.size() > 65536 ? 4 : 2;
    std::vector<std::byte> indices(mesh.indices.size() * bytesPerIndex);
    for (size_t i = 0; i < mesh.indices.size(); ++i) {
        std::memcpy(&indices[i * bytesPerIndex], &mesh.indices[i], bytesPerIndex); // the low bytes come first
    }
    return KeepOne(GrannyMesh{KeepText(mesh.name), &type, Keep(vertices), Keep(indices), bytesPerIndex,
                              Keep(mesh.groups), Keep(materials), Keep(mesh.bones)});
}

} // namespace host::models
