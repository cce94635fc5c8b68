/*
 * Plays animations on model instances and turns them into bone matrices. A control ties an
 * animation to an instance and holds its clock and weight. Sampling finds each control's time
 * within its loop, reads the curves of each bone, blends the results by weight and writes a local
 * pose. Building the world pose then multiplies each local transform by its parent's finished
 * matrix, and the composite buffer combines those matrices with the inverse rest matrices for
 * skinning. Instances own their controls, while models and animations are only pointed to and must
 * outlive both.
 */
#include "host/models/import.h"
#include "host/models/memory.h"

#include <algorithm>
#include <limits>
#include <map>
#include <memory>
#include <mutex>
#include <vector>

namespace host::models {

// For each bone of a skeleton, the track that moves it in an animation, or null if it stays at rest.
using BoneTracks = std::vector<const GrannyTransformTrack*>;

struct GrannyModelInstance {
    const GrannyModel* model;
    // Owned by the instance. GrannyFreeControl also removes a control from this list, so it holds
    // no freed pointers.
    std::pmr::vector<GrannyControl*> controls{Memory()};
};

struct GrannyControl {
    GrannyModelInstance* instance;
    const GrannyAnimation* animation;
    // Has one entry for each bone of the instance's skeleton, at the bone's index.
    std::shared_ptr<const BoneTracks> tracks;
    // Fixed when the control is created. Only the difference between `clock` and this value
    // decides what is shown.
    f32 startClock;
    f32 clock;
    f32 weight = 1;
    u32 loopCount = 1;
};

struct GrannyLocalPose {
    struct Blend {
        // Weighted sums. The orientation is not a unit quaternion until the end of sampling, and
        // the scale holds only the factors along the three axes.
        Float4 position, orientation, scale;
    };
    std::pmr::vector<GrannyTransform> transforms{Memory()};
    std::pmr::vector<Blend> blends{Memory()}; // accumulators for sampling
};

struct GrannyWorldPose {
    std::pmr::vector<Matrix> matrices{Memory()};
};

namespace {

// Samples curves at one point in time. Most curves of an animation share their key times, so the key found
// for one curve usually applies to the next.
class Sampler {
public:
    explicit Sampler(f32 time) : mTime(time) {}

    Float4 Sample(const Curve& curve, Float4 rest) {
        // A curve without keys leaves the rest value, and a single key is a constant. Find needs
        // at least two keys.
        if (curve.times.size() < 2) {
            return curve.times.empty() ? rest : curve.values[0];
        }
        Find(curve.times);
        return curve.values[mKey] + mFraction * (curve.values[mKey + 1] - curve.values[mKey]);
    }

    // Linear interpolation between two orientations is faster in the middle. Correcting the fraction makes
    // the rotation uniform to within 0.001 radians without computing sines.
    Float4 SampleOrientation(const Curve& curve, Float4 rest) {
        if (curve.times.size() < 2) {
            return curve.times.empty() ? rest : curve.values[0];
        }
        Find(curve.times);
        const Float4 before = curve.values[mKey], after = curve.values[mKey + 1];
        const f32 c = Dot(before, after), t = mFraction;
        // The correction is zero at t = 0, 0.5 and 1, so keys are hit exactly. For keys half a
        // turn apart, c is 0, and t = 0.25 becomes about 0.293. After normalising, that is a turn
        // of 45 degrees, a quarter of the way.
        const f32 a = 1.0904f + c * (-3.2452f + c * (3.55645f - c * 1.43519f));
        const f32 b = 0.848013f + c * (-1.06021f + c * 0.215638f);
        const f32 bent = t + t * (t - 0.5f) * (t - 1) * (a * (t - 0.5f) * (t - 0.5f) + b);
        return Normalise(before + bent * (after - before), before);
    }

private:
    void Find(std::span<const f32> times) {
        // The array's address identifies the key times. Curves that share an array must therefore
        // also share its length, or the remembered key could lie outside the shorter curve.
        if (times.data() == mTimes) {
            return;
        }
        mTimes = times.data();
        // Leaving out the first and last key keeps mKey + 1 a valid index even for times outside
        // the curve. With the keys 0, 1, 2, 4 and the time 3, the result is key 2 and the fraction
        // 0.5. At time 9 it is also key 2, with the fraction limited to 1.
        const auto after = std::upper_bound(times.begin() + 1, times.end() - 1, mTime);
        mKey = static_cast<size_t>(after - times.begin()) - 1;
        const f32 length = times[mKey + 1] - times[mKey];
        // Two keys at the same time would divide by zero, so the later one is taken.
        mFraction = length > 0 ? std::clamp((mTime - times[mKey]) / length, 0.f, 1.f) : 1;
    }

    f32 mTime;
    const f32* mTimes = nullptr;
    size_t mKey = 0;
    f32 mFraction = 0;
};

BoneTracks MatchTracks(const GrannySkeleton& skeleton, const GrannyAnimation& animation) {
    BoneTracks tracks;
    for (const GrannyBone& bone : skeleton.bones) {
        const auto track =
            std::ranges::find_if(animation.transformTracks, [&](const GrannyTransformTrack& other) {
                // Bones and tracks belong to different objects and are matched by name. An unnamed
                // bone gets no track and stays at rest.
                return bone.name && !std::strcmp(bone.name, other.bone);
            });
        tracks.push_back(track != animation.transformTracks.end() ? &*track : nullptr);
    }
    return tracks;
}

// A crowd plays few animations on few skeletons. All its controls share their tracks, which then stay in the cache.
// Files outlive their controls, so no address in the map can stand for another file.
std::shared_ptr<const BoneTracks> ShareTracks(const GrannySkeleton* skeleton,
                                              const GrannyAnimation* animation) {
    // Held while the tracks are matched as well, so that two threads starting the same animation
    // do not both build the list.
    static std::mutex lock;
    // Weak pointers let a list disappear with the last control that uses it.
    static std::map<std::pair<const void*, const void*>, std::weak_ptr<const BoneTracks>> inUse;
    const std::scoped_lock guard(lock);
    std::weak_ptr<const BoneTracks>& entry = inUse[{skeleton, animation}];
    std::shared_ptr<const BoneTracks> tracks = entry.lock();
    if (!tracks) {
        tracks = std::make_shared<const BoneTracks>(MatchTracks(*skeleton, *animation));
        // This must come before the clean-up, which would otherwise erase the new entry because it
        // is still empty.
        entry = tracks;
        std::erase_if(inUse, [](const auto& other) { return other.second.expired(); });
    }
    return tracks;
}

f32 TimeWithinLoop(const GrannyControl& control) {
    const f32 clock = control.clock - control.startClock, duration = control.animation->duration;
    // A duration of zero would make std::fmod return NaN. A control with a limited number of loops
    // waits at the first frame until its start.
    if (duration <= 0 || (control.loopCount > 0 && clock <= 0)) {
        return 0;
    }
    // The last frame is held at the end, where std::fmod would jump back to 0. With a duration of
    // 2 and 3 loops, a clock of 5 gives the time 1, and from 6 on it stays at 2.
    if (control.loopCount > 0 && clock >= static_cast<f32>(control.loopCount) * duration) {
        return duration;
    }
    const f32 time = std::fmod(clock, duration);
    // Only endless loops get here with a negative clock. At -0.5 and a duration of 2, the time is
    // 1.5.
    return time < 0 ? time + duration : time;
}

} // namespace

Matrix ToMatrix(const GrannyTransform& transform) {
    Matrix matrix;
    if (transform.flags & GrannyHasOrientation) {
        matrix = RotationMatrix(Load(transform.orientation));
    }
    if (transform.flags & GrannyHasScaleShear) {
        const auto& s = transform.scaleShear;
        // Rotating the rows of the scale matrix applies the scale first and the rotation second. A
        // scale of 2 along X with a turn of 90 degrees about Z gives the first row (0, 2, 0). The
        // rotation must already be in `matrix`.
        matrix = {{TransformDirection(Load3(s[0]), matrix), TransformDirection(Load3(s[1]), matrix),
                   TransformDirection(Load3(s[2]), matrix), matrix.rows[3]}};
    }
    if (transform.flags & GrannyHasPosition) {
        matrix.rows[3] = Load3(transform.position);
        // The line above replaces the whole row, so the 1 that makes the matrix affine has to be
        // restored.
        matrix.rows[3][3] = 1;
    }
    return matrix;
}

GrannyModelInstance* GrannyInstantiateModel(const GrannyModel* model) {
    return New<GrannyModelInstance>(GrannyModelInstance{model});
}

const GrannyModel* GrannyGetSourceModel(const GrannyModelInstance* instance) {
    return instance->model;
}

void GrannyFreeModelInstance(GrannyModelInstance* instance) {
    if (instance) {
        // GrannyFreeControl would erase from the list during this loop, so the controls are
        // deleted directly. Pointers to them are invalid afterwards.
        std::ranges::for_each(instance->controls, Delete<GrannyControl>);
        Delete(instance);
    }
}

GrannyControl* GrannyPlayControlledAnimation(f32 startClock, const GrannyAnimation* animation,
                                             GrannyModelInstance* instance) {
    if (!animation || !instance) {
        return nullptr;
    }
    std::shared_ptr<const BoneTracks> tracks = ShareTracks(instance->model->skeleton, animation);
    // An animation without any transform tracks is accepted, for example one that has only text
    // events.
    if (!animation->transformTracks.empty() && std::ranges::count(*tracks, nullptr) == std::ssize(*tracks)) {
        return nullptr; // It moves none of the bones.
    }
    GrannyControl* control =
        New<GrannyControl>(GrannyControl{instance, animation, std::move(tracks), startClock, startClock});
    instance->controls.push_back(control);
    return control;
}

// The weights need not add up to 1, because sampling divides them by their total. Negative weights
// count as 0.
void GrannySetControlWeight(GrannyControl* control, f32 weight) {
    control->weight = weight;
}

f32 GrannyGetControlWeight(const GrannyControl* control) {
    return control->weight;
}

void GrannySetControlClock(GrannyControl* control, f32 clock) {
    control->clock = clock;
}

void GrannySetControlLoopCount(GrannyControl* control, u32 loops) {
    control->loopCount = loops;
}

u32 GrannyGetControlLoopCount(const GrannyControl* control) {
    return control->loopCount;
}

f32 GrannyGetControlDuration(const GrannyControl* control) {
    return control->animation->duration;
}

// The result is negative once the clock has passed the end. With a duration of 2, 3 loops and a
// start at 10, a clock of 15 leaves 1 and a clock of 17 leaves -1.
f32 GrannyGetControlDurationLeft(const GrannyControl* control) {
    return control->loopCount == 0 ? std::numeric_limits<f32>::infinity()
                                   : static_cast<f32>(control->loopCount) * control->animation->duration -
                                         (control->clock - control->startClock);
}

void GrannyFreeControl(GrannyControl* control) {
    if (control) {
        // The control is taken off the instance's list first, so the instance must still exist.
        std::erase(control->instance->controls, control);
        Delete(control);
    }
}

GrannyLocalPose* GrannyNewLocalPose(u32 boneCount) {
    GrannyLocalPose* pose = New<GrannyLocalPose>();
    // New transforms have no flags set and are therefore identities, not the skeleton's rest pose.
    pose->transforms.resize(boneCount);
    pose->blends.resize(boneCount);
    return pose;
}

u32 GrannyGetLocalPoseBoneCount(const GrannyLocalPose* pose) {
    return static_cast<u32>(pose->transforms.size());
}

// Changes made here affect the next GrannyBuildWorldPose, but sampling the same bone again
// overwrites them. A part only counts if its flag is set.
GrannyTransform* GrannyGetLocalPoseTransform(GrannyLocalPose* pose, u32 bone) {
    return &pose->transforms[bone];
}

void GrannyFreeLocalPose(GrannyLocalPose* pose) {
    Delete(pose);
}

GrannyWorldPose* GrannyNewWorldPoseNoComposite(u32 boneCount) {
    GrannyWorldPose* pose = New<GrannyWorldPose>();
    pose->matrices.resize(boneCount);
    return pose;
}

const f32* GrannyGetWorldPose4x4Array(const GrannyWorldPose* pose) {
    // The matrices lie one after another with 16 floats each, so bone 3 starts at float 48.
    return reinterpret_cast<const f32*>(pose->matrices.data());
}

void GrannyFreeWorldPose(GrannyWorldPose* pose) {
    Delete(pose);
}

// The skeleton and the pose must both have at least firstBone + boneCount bones.
void GrannySampleModelAnimations(const GrannyModelInstance* instance, u32 firstBone, u32 boneCount,
                                 GrannyLocalPose* local) {
    const std::span<const GrannyBone> bones = instance->model->skeleton->bones;
    const u32 endBone = firstBone + boneCount;
    f32 totalWeight = 0;
    for (const GrannyControl* control : instance->controls) {
        totalWeight += std::max(control->weight, 0.f);
    }
    if (totalWeight <= 0) {
        for (u32 i = firstBone; i < endBone; ++i) {
            local->transforms[i] = bones[i].localTransform;
        }
        return;
    }

    bool isFirst = true;
    for (const GrannyControl* control : instance->controls) {
        if (control->weight <= 0) {
            continue;
        }
        // Weights of 1 and 3 become shares of 0.25 and 0.75. A lone control gets the full share
        // however small its weight is.
        const f32 share = control->weight / totalWeight;
        const BoneTracks& tracks = *control->tracks;
        // The remembered key belongs to one point in time, so each control needs its own sampler.
        Sampler sampler(TimeWithinLoop(*control));
        for (u32 i = firstBone; i < endBone; ++i) {
            const GrannyTransform& rest = bones[i].localTransform;
            // A bone without a track contributes its rest pose with the control's share, which
            // pulls the blend towards rest.
            Float4 position = Load3(rest.position), orientation = Load(rest.orientation);
            Float4 scale = {rest.scaleShear[0][0], rest.scaleShear[1][1], rest.scaleShear[2][2], 0};
            if (const GrannyTransformTrack* track = tracks[i]) {
                position = sampler.Sample(track->position, position);
                orientation = sampler.SampleOrientation(track->orientation, orientation);
                scale = sampler.Sample(track->scale, scale);
            }
            GrannyLocalPose::Blend& blend = local->blends[i];
            // The first control overwrites the sums of the previous sampling, so they need no
            // clearing.
            if (isFirst) {
                blend = {share * position, share * orientation, share * scale};
            } else {
                blend.position += share * position;
                // Two opposite quaternions describe the same orientation.
                blend.orientation += (Dot(blend.orientation, orientation) < 0 ? -share : share) * orientation;
                blend.scale += share * scale;
            }
        }
        isFirst = false;
    }

    for (u32 i = firstBone; i < endBone; ++i) {
        const auto& [position, orientation, scale] = local->blends[i];
        GrannyTransform& transform = local->transforms[i];
        transform.flags = GrannyHasPosition | GrannyHasOrientation;
        Store3(transform.position, position);
        Store(transform.orientation, Normalise(orientation, cNoTurn));
        const Float4 stretch = scale - (cX + cY + cZ);
        // The limit applies to a squared length, so a scale within about 0.00001 of 1 is dropped,
        // which saves ToMatrix the extra work.
        if (Dot(stretch, stretch) > 1e-10f) {
            transform.flags |= GrannyHasScaleShear;
            // The transform is reused between samplings and may still hold shear from a copied
            // rest pose.
            std::fill_n(&transform.scaleShear[0][0], 9, 0.f);
            for (u32 axis = 0; axis < 3; ++axis) {
                transform.scaleShear[axis][axis] = scale[axis];
            }
        }
    }
}

void GrannyBuildWorldPose(const GrannySkeleton* skeleton, u32 firstBone, u32 boneCount,
                          const GrannyLocalPose* local, const f32* offset, GrannyWorldPose* world) {
    const Matrix root = LoadMatrix(offset);
    for (u32 i = firstBone; i < firstBone + boneCount; ++i) {
        const i32 parent = skeleton->bones[i].parent;
        // This relies on parents coming before their children. If firstBone is above 0, the
        // matrices of parents below it must have been built already.
        world->matrices[i] = ToMatrix(local->transforms[i]) * (parent < 0 ? root : world->matrices[parent]);
    }
}

void GrannySampleModelAnimationsAccelerated(const GrannyModelInstance* instance, u32 boneCount,
                                            const f32* offset, GrannyLocalPose* local,
                                            GrannyWorldPose* world) {
    GrannySampleModelAnimations(instance, 0, boneCount, local);
    GrannyBuildWorldPose(instance->model->skeleton, 0, boneCount, local, offset, world);
}

void GrannyGetAttachmentOffset(const GrannySkeleton* skeleton, i32 bone, const GrannyLocalPose* local,
                               f32* offset) {
    Matrix matrix;
    // Walks from the bone up to the root and thereby builds the bone's matrix without an offset.
    // Its inverse, used as the offset in GrannyBuildWorldPose, cancels it.
    for (; bone >= 0; bone = skeleton->bones[bone].parent) {
        matrix = matrix * ToMatrix(local->transforms[bone]);
    }
    // A bone scaled to zero has no inverse, so the default matrix is used instead.
    StoreMatrix(offset, Determinant(matrix) == 0 ? Matrix() : Inverse(matrix));
}

void GrannyColumnMatrixMultiply4x3(f32* result, const f32* first, const f32* second) {
    // Both operands are loaded before anything is stored, which is why the result may overwrite
    // one of them.
    StoreMatrix(result, LoadMatrix(first) * LoadMatrix(second));
}

void GrannyBuildCompositeTransform4x4(const GrannyTransform* transform, f32* matrix) {
    StoreMatrix(matrix, ToMatrix(*transform));
}

void GrannyBuildIndexedCompositeBuffer(const GrannySkeleton* skeleton, const GrannyWorldPose* world,
                                       const i32* bones, u32 count, f32* matrices) {
    for (u32 i = 0; i < count; ++i) {
        // Results follow the order of the list and not of the skeleton, so the buffer needs 16 *
        // count floats. The inverse rest matrix comes first, because vertices must be in the
        // bone's space before the pose moves them.
        StoreMatrix(matrices + 16 * i,
                    LoadMatrix(skeleton->bones[bones[i]].inverseWorld) * world->matrices[bones[i]]);
    }
}

} // namespace host::models
