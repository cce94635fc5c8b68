#pragma once

// A double buffer for the data that Update passes to Render. Update fills one side while Render reads the
// other, and the End Frame job swaps them.

#include "engine/utilities/kztypes.h"

// The index of the side that Render reads. The End Frame job changes it.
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
