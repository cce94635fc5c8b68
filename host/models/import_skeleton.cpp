/*
 * Builds the skeleton and the skins of a glTF document while an Import is constructed. NameNodes
 * runs first because ReadBones stores the names, and ReadSkins needs the bones to look up its
 * joints. ReadSkins may still change the bind pose, so the inverse matrices are computed last.
 * mBones, mNodes and mBindPose share one index, in which a parent comes before its children, and
 * mBoneOfNode leads from a node to that index, or to -1 outside the scene. Damaged is thrown for
 * input that cannot be used.
 */
#include "host/models/import.h"

#include <algorithm>
#include <numeric>
#include <set>

namespace host::models {
namespace {

// An absent property is allowed and gives `missing`, but a wrong count is an error.
Float4 Numbers(const std::vector<double>& values, size_t count, Float4 missing) {
    if (values.empty()) {
        return missing;
    }
    if (values.size() != count) {
        throw Damaged{"a node's transform has " + std::to_string(values.size()) + " numbers in place of " +
                      std::to_string(count)};
    }
    Float4 result = {};
    for (size_t i = 0; i < count; ++i) {
        result[i] = static_cast<f32>(values[i]);
    }
    return result;
}

// Reads a matrix and converts it from Y-up to Z-up axes.
template <class Number>
Matrix ReadMatrix(const Number* values) {
    Float4 rows[4];
    for (u32 i = 0; i < 4; ++i) {
        const Number* row = values + 4 * i;
        // Four consecutive numbers are a column in the file and a row here, since vectors are
        // multiplied from the left. The fourth number is dropped, so that the last column becomes
        // the (0, 0, 0, 1) that products and inverses rely on.
        rows[i] = TurnUpright(
            Float4{static_cast<f32>(row[0]), static_cast<f32>(row[1]), static_cast<f32>(row[2]), 0});
    }
    rows[3][3] = 1;
    // The turn above converted the axes of the output. This order converts those of the input: the
    // new Y axis is the old -Z, and the new Z axis the old Y.
    return {{rows[0], -rows[2], rows[1], rows[3]}};
}

GrannyTransform MakeTransform(Float4 position, Float4 orientation, Float4 scale) {
    GrannyTransform transform;
    transform.flags = GrannyHasPosition | GrannyHasOrientation;
    Store3(transform.position, position);
    Store(transform.orientation, Normalise(orientation, cNoTurn));
    for (u32 i = 0; i < 3; ++i) {
        transform.scaleShear[i][i] = scale[i];
        if (std::abs(scale[i] - 1) > 1e-5f) {
            transform.flags |= GrannyHasScaleShear;
        }
    }
    return transform;
}

GrannyTransform ReadTransform(const tinygltf::Node& node) {
    if (node.matrix.empty()) {
        const Float4 scale = Numbers(node.scale, 3, cX + cY + cZ);
        return MakeTransform(TurnUpright(Numbers(node.translation, 3, Float4{})),
                             TurnUpright(Numbers(node.rotation, 4, cNoTurn)),
                             Float4{scale[0], scale[2], scale[1], 0});
    }
    if (node.matrix.size() != 16) {
        throw Damaged{"a node's matrix has " + std::to_string(node.matrix.size()) + " numbers"};
    }
    Matrix matrix = ReadMatrix(node.matrix.data());
    Float4 scale = {0, 0, 0, 0};
    // RotationQuaternion needs right-handed rows, so a mirrored matrix has all three scales and
    // rows negated, which leaves their product unchanged. Rows (-2, 0, 0), (0, 1, 0), (0, 0, 1)
    // give the scales -2, -1, -1 and a half turn around X.
    const f32 mirrored = Determinant(matrix) < 0 ? -1 : 1;
    for (u32 i = 0; i < 3; ++i) {
        scale[i] = mirrored * std::sqrt(Dot(matrix.rows[i], matrix.rows[i]));
        matrix.rows[i] = Normalise(matrix.rows[i], cX) * mirrored;
    }
    return MakeTransform(matrix.rows[3], RotationQuaternion(matrix), scale);
}

bool IsSound(const Matrix& matrix) {
    const f32 determinant = std::abs(Determinant(matrix));
    const Float4 position = matrix.rows[3];
    // Comparisons with NaN are false, so a matrix that contains it is not sound either. The
    // position may be up to about a million units away.
    return determinant > 1e-12f && determinant < 1e12f && Dot(position, position) < 1e12f;
}

} // namespace

Import::Import(const tinygltf::Model& document, std::pmr::memory_resource& memory)
    : mDocument(document), mMemory(memory) {
    NameNodes();
    ReadBones();
    ReadSkins();
    for (size_t bone = 0; bone < mBones.size(); ++bone) {
        StoreMatrix(mBones[bone].inverseWorld, Inverse(mBindPose[bone]));
    }
}

// Animations find their bones by name, so each node needs a unique name. If several nodes share a name, a
// joint of a skin has first claim to it and a node with a mesh has the last. The others get their number
// appended.
void Import::NameNodes() {
    const auto& nodes = mDocument.nodes;
    std::set<int> joints;
    for (const tinygltf::Skin& skin : mDocument.skins) {
        joints.insert(skin.joints.begin(), skin.joints.end());
    }
    std::vector<int> order(nodes.size());
    std::iota(order.begin(), order.end(), 0);
    // False sorts before true, so joints come first and nodes with a mesh last within each part;
    // equal nodes keep the file's order.
    std::ranges::stable_sort(
        order, {}, [&](int node) { return std::pair(!joints.contains(node), nodes[node].mesh >= 0); });
    // The empty name counts as taken, so an unnamed node 5 becomes "#5".
    std::set<std::string> taken = {""};
    mNodeNames.resize(nodes.size());
    for (const int node : order) {
        std::string& name = mNodeNames[node] = nodes[node].name;
        // The longer name may be taken as well, hence the loop: node 3 may go from "arm" to
        // "arm#3" and on to "arm#3#3".
        while (!taken.insert(name).second) {
            name += "#" + std::to_string(node);
        }
    }
}

void Import::ReadBones() {
    const auto& nodes = mDocument.nodes;
    mBoneOfNode.assign(nodes.size(), -1);

    std::vector<int> roots;
    if (!mDocument.scenes.empty()) {
        const size_t scene = mDocument.defaultScene < 0 ? 0 : mDocument.defaultScene;
        if (scene >= mDocument.scenes.size()) {
            throw Damaged{"the default scene does not exist"};
        }
        roots = mDocument.scenes[scene].nodes;
    }
    struct Open {
        int node;
        i32 parent;
    };
    std::vector<Open> open;
    i32 rootParent = -1;
    // A skeleton has exactly one root. With no root node or several, a bone without a node is
    // added above them, at the origin.
    if (roots.size() != 1) {
        const bool isTaken = std::ranges::count(mNodeNames, "root") > 0;
        mBones.push_back({KeepText(isTaken ? "root#" : "root"), -1, {}, {}});
        mNodes.push_back(nullptr);
        mBindPose.emplace_back();
        rootParent = 0;
    }
    // The stack returns the last entry first, so nodes are pushed backwards to be visited in the
    // file's order.
    for (size_t i = roots.size(); i-- > 0;) {
        open.push_back({roots[i], rootParent});
    }
    while (!open.empty()) {
        const auto [index, parent] = open.back();
        open.pop_back();
        if (index < 0 || static_cast<size_t>(index) >= nodes.size()) {
            throw Damaged{"node " + std::to_string(index) + " does not exist"};
        }
        // This also stops a cycle, which would otherwise keep the loop running forever.
        if (mBoneOfNode[index] >= 0) {
            throw Damaged{"node " + std::to_string(index) + " has two parents"};
        }
        const tinygltf::Node& node = nodes[index];
        const auto bone = static_cast<i32>(mBones.size());
        mBoneOfNode[index] = bone;
        mNodes.push_back(&node);
        mBones.push_back({KeepText(mNodeNames[index]), parent, ReadTransform(node), {}});

        const Matrix matrix = ToMatrix(mBones.back().localTransform);
        // The parent was added earlier, so its model-space matrix is ready.
        mBindPose.push_back(parent < 0 ? matrix : matrix * mBindPose[parent]);
        if (!IsSound(mBindPose.back())) {
            throw Damaged{"node \"" + node.name + "\" has no sound place or size at rest"};
        }
        for (size_t i = node.children.size(); i-- > 0;) {
            open.push_back({node.children[i], bone});
        }
    }
}

// A skin stores where each joint was when the mesh was bound. That may differ from the rest pose, and the
// mesh's own space may differ from model space. One matrix for the whole skin therefore aligns the two at its
// first joint.
void Import::ReadSkins() {
    std::vector<bool> bound(mBones.size());
    for (const tinygltf::Skin& source : mDocument.skins) {
        Skin& skin = mSkins.emplace_back();
        std::vector<f32> inverseBinds;
        if (source.inverseBindMatrices >= 0) {
            inverseBinds = ReadNumbers(source.inverseBindMatrices, 16);
            if (inverseBinds.size() < source.joints.size() * 16) {
                throw Damaged{"skin \"" + source.name + "\" has fewer matrices than joints"};
            }
        }
        Matrix skinToModel;
        for (size_t i = 0; i < source.joints.size(); ++i) {
            const int node = source.joints[i];
            const i32 bone =
                node < 0 || static_cast<size_t>(node) >= mBoneOfNode.size() ? -1 : mBoneOfNode[node];
            if (bone < 0) {
                throw Damaged{"a joint of skin \"" + source.name + "\" is no node of the scene"};
            }
            const Matrix inverseBind = inverseBinds.empty() ? Matrix() : ReadMatrix(&inverseBinds[i * 16]);
            if (!IsSound(inverseBind)) {
                throw Damaged{"skin \"" + source.name + "\" has a matrix without an inverse"};
            }
            // Suppose the first joint was bound at x = 2 and rests at x = 5, so skinToModel moves
            // by 3. A second joint bound at x = 4 then gets the bind pose x = 7, wherever it
            // rests.
            if (i == 0) {
                skinToModel = inverseBind * mBindPose[bone];
            }
            // The first skin to use a bone fixes its bind pose. Later skins keep it and make up
            // for any difference in their own toModel.
            if (!bound[bone]) {
                bound[bone] = true;
                mBindPose[bone] = Inverse(inverseBind) * skinToModel;
            }
            skin.bones.push_back(bone);
            skin.toModel.push_back(inverseBind * mBindPose[bone]);
        }
    }
}

const char* Import::KeepText(const std::string& text) {
    // Empty text becomes null. Other text is copied with its final zero into mMemory, so it does
    // not depend on the document.
    if (text.empty()) {
        return nullptr;
    }
    char* copy = std::pmr::polymorphic_allocator<char>(&mMemory).allocate(text.size() + 1);
    std::copy_n(text.c_str(), text.size() + 1, copy);
    return copy;
}

} // namespace host::models
