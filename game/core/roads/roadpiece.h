#pragma once

// Lays a model along a stretch of a road's course. In the model, X runs along the road from 0 to 30, Y points to
// the left and Z up. Words in the name of each mesh say how it is laid:
//     stretch    follows the curve; this is the default
//     rigid      keeps its shape, and turns as the road does at its middle
//     znormal    leans with the slope; without it, heights stay vertical
//     zshear     stays vertical
//     chance50   appears in 50 of 100 pieces

#include "engine/utilities/kztypes.h"

class KZGrannyModel;
class RoadEdgeMesh;
class RoadPath;
class RoadSegmentPicker;

struct RoadPiece {
    const RoadPath& mPath;
    f32 mStart; // the distance along the path
    f32 mLength;

    // The first mesh that has a material gives it to the whole piece.
    void LayModel(const KZGrannyModel& model, RoadSegmentPicker& picker, RoadEdgeMesh* target) const;
    // A slab as wide as the road and a voxel deep, for ray tests.
    void LayHull(RoadEdgeMesh* target) const;
};
