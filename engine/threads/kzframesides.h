#pragma once

// What a frame's Update hands to the Render that draws it, kept twice: Update fills one side while Render
// reads the other. They change places in the End Frame job.

#include "engine/utilities/kztypes.h"

// The side that Render reads. Written by the End Frame job.
inline u8 gRenderBufferIndex = 0;

template <class T>
class KZFrameSides {
public:
    T& Update() { return mSides[gRenderBufferIndex ^ 1]; }
    T& Render() { return mSides[gRenderBufferIndex]; }
    const T& Render() const { return mSides[gRenderBufferIndex]; }

private:
    T mSides[2] = {};
};
