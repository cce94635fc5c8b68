// The keyframes of a block, and its movement between them.

#include "game/core/blocks/block.h"

#include "engine/threads/kzframeclock.h"
#include "engine/utilities/debug/kzlog.h"

#include <algorithm>

i32 Block::FindBlockTransform(const KZString& name) const {
    const auto found = std::ranges::find(mTransforms, name, &BlockTransform::mName);
    return found == mTransforms.end() ? -1 : static_cast<i32>(found - mTransforms.begin());
}

void Block::AddBlockTransform(const KZString& name, f32 duration, const KZVector3& target) {
    mTransforms.emplace_back(name, target, duration);
}

void Block::SetBlockTransform(const KZString& name, const KZString& homeName, f32 duration,
                              const KZVector3& target) {
    const KZVector3 position = target == KZVector3::cZero ? GetPosition() : target;
    if (const i32 index = FindBlockTransform(name); index >= 0) {
        mTransforms[index].mTargetPosition = position;
        mTransforms[index].mDuration = duration;
    } else if (name == homeName) {
        mTransforms.emplace(mTransforms.begin(), name, position, duration);
    } else {
        if (mTransforms.empty())
            AddBlockTransform(homeName, 0.0f, GetPosition());
        AddBlockTransform(name, duration, position);
    }
}

void Block::RenameBlockTransform(const KZString& oldName, const KZString& newName, f32 duration) {
    for (BlockTransform& transform : mTransforms) {
        if (transform.mName == oldName)
            transform = BlockTransform(newName, GetPosition(), duration, transform.mForceInKeyframe);
    }
}

void Block::SetBlockTransformTarget(const KZString& name, const KZVector3& position) {
    if (const i32 index = FindBlockTransform(name); index >= 0)
        mTransforms[index].mTargetPosition = position;
    else
        KZLogPrintf(KZLogCategory::EditorMode, KZLogLevel::Error,
                    "A keyframe name index was not found when trying to update a block's position!");
}

void Block::RemoveBlockTransform(const KZString& name) {
    if (const i32 index = FindBlockTransform(name); index >= 0)
        mTransforms.erase(mTransforms.begin() + index);
}

void Block::NormalizeBlockTransforms() {
    if (mTransforms.size() < 2) {
        mTransforms.clear();
        return;
    }
    const KZVector3 home = mTransforms[0].mTargetPosition;
    const auto isIdle = [&](const BlockTransform& transform) {
        return transform.mTargetPosition == home && !transform.mForceInKeyframe;
    };
    mTransforms.erase(std::remove_if(mTransforms.begin() + 1, mTransforms.end(), isIdle), mTransforms.end());
}

// A trigger during a movement keeps the time that has passed.
void Block::StartBlockTransformation(const KZString& name) {
    const i32 index = FindBlockTransform(name);
    if (index < 0)
        return;
    mCurrentTransformName = name;
    mTransformIndex = index;
    mTransformStart = GetPosition();
    mTransformDuration = mTransforms[index].mDuration;
    mTransformActive = true;
}

const KZVector3& Block::GetRestPosition() const {
    const bool isMoving =
        mTransformActive && mTransformIndex >= 0 && mTransformIndex < std::ssize(mTransforms);
    return isMoving ? mTransforms[mTransformIndex].mTargetPosition : GetPosition();
}

void Block::UpdateBlockTransformation(f32 deltaTime) {
    if (!mTransformActive || mTransformIndex == -1)
        return;
    const bool hasTarget = mTransformIndex >= 0 && mTransformIndex < std::ssize(mTransforms);
    if (!hasTarget)
        KZLogPrintf(KZLogCategory::World, KZLogLevel::Error,
                    "Error: block transformation index out of bounds.");

    const KZVector3 target = hasTarget ? mTransforms[mTransformIndex].mTargetPosition : GetPosition();
    mTransformElapsed += deltaTime * gTimeScale;
    if (hasTarget && mTransformElapsed < mTransformDuration) {
        const f32 t = mTransformElapsed > 0.0f ? mTransformElapsed / mTransformDuration : 0.0f;
        MoveTo(mTransformStart + (target - mTransformStart) * (t * t * (3.0f - 2.0f * t)));
        return;
    }
    MoveTo(target);
    mTransformElapsed = mTransformDuration = 0.0f;
    mTransformActive = false;
}
