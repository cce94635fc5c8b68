#pragma once

// Drives a graph of lines over time in a movie. The scene that owns it binds mClip to the graph's clip.
// Nothing changes on the screen until DrawGraph. Colours are 0xRRGGBB, and a side is "left", "right" or "bottom".

#include "engine/messages/kzmessagetarget.h"
#include "engine/ui/kzflash.h"

class TimelineGraph : public KZMessageTarget {
public:
    void SetRangeX(i32 from, i32 to) const { KZInvoke(mClip, "SetRangeX", from, to); }
    void SetRangeY(i32 from, i32 to) const { KZInvoke(mClip, "SetRangeY", from, to); }
    // The distances between the marks on an axis, and the marks' lengths.
    void SetRangeXMarkers(i32 major, i32 minor) const { KZInvoke(mClip, "SetRangeXMarkers", major, minor); }
    void SetRangeYMarkers(i32 major, i32 minor) const { KZInvoke(mClip, "SetRangeYMarkers", major, minor); }
    void SetAxisMarkerSize(i32 major, i32 minor) const { KZInvoke(mClip, "SetAxisMarkerSize", major, minor); }

    void ClearLineData(i32 line) const { KZInvoke(mClip, "ClearLineData", line); }
    void SetLineColor(i32 line, i32 color) const { KZInvoke(mClip, "SetLineColor", line, color); }
    void AddLineData(i32 line, f32 x, f32 y) const { KZInvoke(mClip, "AddLineData", line, x, y); }

    // Labels on the axes. A medal line also crosses the graph, in the colour that was set last.
    void ClearLinesOfInterest() const { KZInvoke(mClip, "ClearLinesOfInterest"); }
    void SetLineOfInterestColor(i32 color) const { KZInvoke(mClip, "SetLineOfInterestColor", color); }
    void AddLineOfInterestX(f32 position, bool isMedalLine, const KZString& side, const KZString& label,
                            const KZString& image) const {
        KZInvoke(mClip, "AddLineOfInterestX", position, isMedalLine, side, label, image);
    }
    void AddLineOfInterestY(f32 position, bool isMedalLine, const KZString& side, const KZString& label,
                            const KZString& image) const {
        KZInvoke(mClip, "AddLineOfInterestY", position, isMedalLine, side, label, image);
    }

    void SetPointOfInterestColor(i32 color) const { KZInvoke(mClip, "SetPointOfInterestColor", color); }
    void AddPointOfInterest(f32 x, f32 y, const KZString& side, const KZString& label,
                            const KZString& image) const {
        KZInvoke(mClip, "AddPointOfInterest", x, y, side, label, image);
    }

    void DrawGraph() const { KZInvoke(mClip, "DrawGraph"); }

    KZFlashValue mClip;

    KZ_CLASS(TimelineGraph, KZMessageTarget)
};
