#include "host/models/import.h"

#include <algorithm>

namespace host::models {
namespace {

// The number of linear segments that approximate a spline between two keys.
constexpr size_t cSplineSteps = 16;

Float4 TurnScaleUpright(Float4 v) {
    return Float4{v[0], v[2], v[1], 0};
}

Float4 TurnOrientationUpright(Float4 v) {
    return Normalise(TurnUpright(v), cNoTurn);
}

bool IsEqual(Float4 a, Float4 b) {
    return a[0] == b[0] && a[1] == b[1] && a[2] == b[2] && a[3] == b[3];
}

void AddEvents(const std::string& text, const tinygltf::Value& times,
               std::vector<std::pair<f32, std::string>>& events) {
    if (times.IsNumber()) {
        const double time = times.GetNumberAsDouble();
        if (time < 0 || time > 1e6) {
            throw Damaged{"text event \"" + text + "\" has no sound time"};
        }
        events.emplace_back(static_cast<f32>(time), text);
    }
    for (size_t i = 0; times.IsArray() && i < times.ArrayLen(); ++i) {
        AddEvents(text, times.Get(static_cast<int>(i)), events);
    }
}

} // namespace

// A step is stored as two keys with the same time.
Curve Import::ReadCurve(const tinygltf::AnimationSampler& sampler, u32 components, Float4 (*turn)(Float4)) {
    const std::vector<f32> inputs = ReadNumbers(sampler.input, 1);
    const std::vector<f32> outputs = ReadNumbers(sampler.output, components);
    const bool isSpline = sampler.interpolation == "CUBICSPLINE";
    if (inputs.empty() || outputs.size() != inputs.size() * components * (isSpline ? 3 : 1) ||
        inputs[0] < 0 || !std::ranges::is_sorted(inputs)) {
        throw Damaged{"an animation's keys are incomplete or out of order"};
    }
    const auto output = [&](size_t place) {
        const f32* value = &outputs[place * components];
        return components == 4 ? Load(value) : Load3(value);
    };

    std::vector<f32> times;
    std::vector<Float4> values;
    const auto add = [&](f32 time, Float4 value) {
        value = turn(value);
        // Two opposite quaternions describe the same orientation. Choose the one closer to the previous key,
        // so that interpolation takes the short way.
        const bool isFar = components == 4 && !values.empty() && Dot(values.back(), value) < 0;
        times.push_back(time);
        values.push_back(isFar ? -value : value);
    };
    for (size_t i = 0; i < inputs.size(); ++i) {
        if (!isSpline) {
            if (i > 0 && sampler.interpolation == "STEP") {
                add(inputs[i], output(i - 1));
            }
            add(inputs[i], output(i));
            continue;
        }
        // Each key has an incoming tangent, a value and an outgoing tangent.
        const Float4 here = output(i * 3 + 1);
        add(inputs[i], here);
        for (size_t step = 1; i + 1 < inputs.size() && step < cSplineSteps; ++step) {
            const f32 length = inputs[i + 1] - inputs[i];
            const f32 t = static_cast<f32>(step) / cSplineSteps, t2 = t * t, t3 = t2 * t;
            add(inputs[i] + t * length,
                (2 * t3 - 3 * t2 + 1) * here + (t3 - 2 * t2 + t) * length * output(i * 3 + 2) +
                    (3 * t2 - 2 * t3) * output(i * 3 + 4) + (t3 - t2) * length * output(i * 3 + 3));
        }
    }
    // Exporters write every bone in every frame, although most bones do not move.
    if (std::ranges::all_of(values, [&](Float4 value) { return IsEqual(value, values[0]); })) {
        times.resize(1);
        values.resize(1);
    }
    std::span<const f32>& kept = mTimes[times];
    if (kept.empty()) {
        kept = Keep(times);
    }
    return {kept, Keep(values).data()};
}

const GrannyAnimation* Import::ReadAnimation(const tinygltf::Animation& animation) {
    f32 duration = 0;
    std::map<std::string, GrannyTransformTrack> tracks;
    for (const tinygltf::AnimationChannel& channel : animation.channels) {
        const std::string& path = channel.target_path;
        if (channel.target_node < 0 || (path != "translation" && path != "rotation" && path != "scale")) {
            continue;
        }
        if (static_cast<size_t>(channel.target_node) >= mDocument.nodes.size() || channel.sampler < 0 ||
            static_cast<size_t>(channel.sampler) >= animation.samplers.size()) {
            throw Damaged{"animation \"" + animation.name + "\" names a node or sampler that does not exist"};
        }
        const std::string& bone = mNodeNames[channel.target_node];
        const tinygltf::AnimationSampler& sampler = animation.samplers[channel.sampler];
        GrannyTransformTrack& track = tracks[bone];
        if (path == "translation") {
            track.position = ReadCurve(sampler, 3, TurnUpright);
        } else if (path == "rotation") {
            track.orientation = ReadCurve(sampler, 4, TurnOrientationUpright);
        } else {
            track.scale = ReadCurve(sampler, 3, TurnScaleUpright);
        }
        duration = std::max(duration, ReadNumbers(sampler.input, 1).back());
    }
    std::vector<GrannyTransformTrack> keptTracks;
    for (auto& [bone, track] : tracks) {
        track.bone = KeepText(bone);
        keptTracks.push_back(track);
    }

    std::vector<std::pair<f32, std::string>> events;
    if (animation.extras.IsObject()) {
        for (const std::string& key : animation.extras.Keys()) {
            if (key.starts_with("event_")) {
                AddEvents(key, animation.extras.Get(key), events);
            }
        }
    }
    std::ranges::stable_sort(events, {}, &std::pair<f32, std::string>::first);
    std::vector<GrannyTextEvent> keptEvents;
    for (const auto& [time, text] : events) {
        keptEvents.push_back({time, KeepText(text)});
        duration = std::max(duration, time);
    }
    return KeepOne(GrannyAnimation{KeepText(animation.name), duration, Keep(keptTracks), Keep(keptEvents)});
}

} // namespace host::models
