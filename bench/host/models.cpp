// What animation costs: a crowd of 1,000 skeletons of 30 bones, each blending two animations into a pose.

#include "bench/ratio.h"
#include "host/models/gltf.h"
#include "host/models/models.h"

#include <cmath>
#include <thread>
#include <vector>

using namespace host::models;

namespace {

// An animated skeleton is built in memory as a binary glTF document and loaded through the Granny
// calls, and crowds of its instances are then posed. The baseline multiplies as many matrices as
// the crowd has bones. Both are timed on one thread and then on four at once, where each thread
// has its own crowd and its own results and shares only what it reads. The loaded file has to
// outlive the crowds, which are made from its model and animations.
constexpr u32 cSkeletons = 1000, cBones = 30;
const f32 cIdentity[16] = {1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1, 0, 0, 0, 0, 1};

// A tree of bones that all turn and move, with a key at every frame of a second, as exporters write them.
GrannyFile* MakeFile() {
    tinygltf::Model document;
    document.nodes.resize(cBones);
    document.scenes.resize(1);
    document.scenes[0].nodes = {0};
    // The animations get their number up front, so references to them stay valid while samplers
    // and channels are added.
    document.animations.resize(2);
    for (u32 i = 0; i < cBones; ++i) {
        document.nodes[i].name = "bone" + std::to_string(i);
        document.nodes[i].translation = {0, 1, 0};
        if (i > 0) {
            // Bone i hangs from bone (i - 1) / 2, which makes a binary tree: bone 29 is a child of
            // 14, and the chain up to the root goes on through 6, 2 and 0.
            document.nodes[(i - 1) / 2].children.push_back(static_cast<int>(i));
        }
        for (tinygltf::Animation& animation : document.animations) {
            const f32 speed = &animation == &document.animations[0] ? 3.f : 7.f;
            std::vector<f32> times, places, turns;
            // Both ends count, so there are 31 keys, from 0 to 1 second.
            for (u32 frame = 0; frame <= 30; ++frame) {
                const f32 time = static_cast<f32>(frame) / 30,
                          angle = std::sin(time * speed + static_cast<f32>(i));
                times.push_back(time);
                places.insert(places.end(), {angle, 1, 0});
                // A quaternion in the order x, y, z, w for a turn about the x axis. Half the angle
                // goes into sine and cosine, which keeps its length at 1; an angle of 0 gives 0,
                // 0, 0, 1.
                turns.insert(turns.end(), {std::sin(angle / 2), 0, 0, std::cos(angle / 2)});
            }
            const auto add = [&](const char* path, const std::vector<f32>& values, int type) {
                tinygltf::AnimationSampler sampler;
                sampler.input = AddNumbers<f32>(document, times, TINYGLTF_TYPE_SCALAR);
                sampler.output = AddNumbers<f32>(document, values, type);
                tinygltf::AnimationChannel channel;
                // The index is taken before the sampler is added, so it is the one the sampler
                // will get. Bone i ends up with samplers 2i for its translation and 2i + 1 for its
                // rotation.
                channel.sampler = static_cast<int>(animation.samplers.size());
                channel.target_node = static_cast<int>(i);
                channel.target_path = path;
                animation.samplers.push_back(sampler);
                animation.channels.push_back(channel);
            };
            add("translation", places, TINYGLTF_TYPE_VEC3);
            add("rotation", turns, TINYGLTF_TYPE_VEC4);
        }
    }
    const std::string bytes = WriteBinary(document);
    return GrannyReadEntireFileFromMemory(bytes.size(), bytes.data());
}

class Crowd {
public:
    Crowd(const GrannyFileInfo& info, u32 count) {
        for (u32 i = 0; i < count; ++i) {
            Member& member = mMembers.emplace_back();
            member.instance = GrannyInstantiateModel(info.models[0]);
            // All animations of the file play on the same instance at once, so a pose has to blend
            // them.
            for (const GrannyAnimation* animation : info.animations) {
                GrannyControl* control = GrannyPlayControlledAnimation(0, animation, member.instance);
                // The clocks are spread over the second in steps of 1/97, so neighbours in the
                // crowd do not sample the same moment. Member 97 starts again at 0.
                GrannySetControlClock(control, static_cast<f32>(i % 97) / 97);
            }
            member.world = GrannyNewWorldPoseNoComposite(cBones);
        }
    }
    ~Crowd() {
        for (const Member& member : mMembers) {
            GrannyFreeWorldPose(member.world);
            GrannyFreeModelInstance(member.instance);
        }
        GrannyFreeLocalPose(mLocal);
    }
    // All members use the one local pose as working space, and only the world poses are kept
    // apart. A crowd can therefore be posed by just one thread at a time.
    void Pose() const {
        for (const Member& member : mMembers) {
            GrannySampleModelAnimationsAccelerated(member.instance, cBones, cIdentity, mLocal, member.world);
        }
    }

private:
    struct Member {
        GrannyModelInstance* instance;
        GrannyWorldPose* world;
    };
    std::vector<Member> mMembers;
    GrannyLocalPose* mLocal = GrannyNewLocalPose(cBones);
};

struct Matrix {
    f32 values[4][4];
};

// The size of the result decides how many products are made, and both inputs need at least as many
// matrices. The result has to be a separate vector, since its rows are written while the inputs
// are still being read.
void Multiply(const std::vector<Matrix>& first, const std::vector<Matrix>& second,
              std::vector<Matrix>& result) {
    for (size_t i = 0; i < result.size(); ++i) {
        for (u32 row = 0; row < 4; ++row) {
            for (u32 column = 0; column < 4; ++column) {
                f32 sum = 0;
                for (u32 k = 0; k < 4; ++k) {
                    sum += first[i].values[row][k] * second[i].values[k][column];
                }
                result[i].values[row][column] = sum;
            }
        }
    }
}

} // namespace

// Runs the code on four threads at once, each with its own number.
template <class Code>
void OnFourThreads(const Code& code) {
    // A jthread joins when it is destroyed, so this returns only after all four are done, and the
    // reference to the code stays valid until then.
    std::vector<std::jthread> threads;
    for (u32 i = 0; i < 4; ++i) {
        threads.emplace_back([&code, i] { code(i); });
    }
}

int main() {
    GrannyFile* file = MakeFile();
    const GrannyFileInfo& info = *GrannyGetFileInfo(file);
    {
        const std::vector<Matrix> first(cSkeletons * cBones), second(cSkeletons * cBones);
        std::vector<std::vector<Matrix>> results(4, first);
        std::vector<std::unique_ptr<Crowd>> crowds;
        for (u32 i = 0; i < 4; ++i) {
            crowds.push_back(std::make_unique<Crowd>(info, cSkeletons));
        }
        const auto multiply = [&](u32 i) {
            Multiply(first, second, results[i]);
            bench::Keep(results[i]);
        };
        const auto pose = [&](u32 i) { crowds[i]->Pose(); };
        bench::Ratio(
            "models: 1,000 poses of 30 bones, against 30,000 matrix products", 8, [&] { multiply(0); },
            [&] { pose(0); });
        // Threads that had to wait for each other would take four times as long.
        bench::Ratio(
            "models: the same on each of four threads", 4, [&] { OnFourThreads(multiply); },
            [&] { OnFourThreads(pose); }, 50);
    }
    // The crowds went with the block above, so nothing uses the models and animations any more.
    GrannyFreeFile(file);
}
