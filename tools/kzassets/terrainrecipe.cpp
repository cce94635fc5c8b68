#include "tools/kzassets/terrainrecipe.h"

#include "engine/terrainwrapper/heightmap.h"
#include "tools/json/jsonsource.h"

#include <algorithm>
#include <cmath>
#include <optional>

namespace fs = std::filesystem;

namespace {

using Field = std::vector<f32>;

// Gradient noise from about -1 to 1, with about one bump per unit.
f32 GetNoise(f32 x, f32 y, u32 seed) {
    const f32 left = std::floor(x), front = std::floor(y);
    const auto getSlope = [&](f32 right, f32 back) {
        u32 hash = static_cast<u32>(std::lround(left + right)) * 0x9E3779B1u ^
                   static_cast<u32>(std::lround(front + back)) * 0x85EBCA77u ^ seed * 0xC2B2AE3Du;
        hash = (hash ^ hash >> 15) * 0x2C1B3C6Du;
        hash = (hash ^ hash >> 12) * 0x297A2D39u;
        return (static_cast<f32>(hash >> 24) / 127.5f - 1) * (x - left - right) +
               (static_cast<f32>(hash >> 16 & 255) / 127.5f - 1) * (y - front - back);
    };
    const auto ease = [](f32 t) { return t * t * t * (t * (t * 6 - 15) + 10); };
    const f32 u = ease(x - left);
    return 1.8f * std::lerp(std::lerp(getSlope(0, 0), getSlope(1, 0), u),
                            std::lerp(getSlope(0, 1), getSlope(1, 1), u), ease(y - front));
}

f32 GetLayeredNoise(f32 x, f32 y, u32 seed, u32 octaves) {
    f32 sum = 0.0f;
    for (u32 i = 0; i < octaves; ++i) {
        const auto frequency = static_cast<f32>(1 << i);
        sum += GetNoise(x * frequency + 0.37f, y * frequency + 0.61f, seed + 101 * i) / frequency;
    }
    return sum;
}

// The points at which a recipe is computed.
struct Grid {
    u32 mSize = 0;
    f32 mWorldSize = 0.0f;
    f32 mOffset = 0.0f; // heights lie on the corners of cells, and weights in their middles

    f32 GetSpacing() const { return mWorldSize / static_cast<f32>(mSize); }

    template <class Function>
    Field Sample(Function&& function) const {
        const auto toWorld = [&](u32 i) {
            return (static_cast<f32>(i) + mOffset) * GetSpacing() - mWorldSize / 2;
        };
        Field field;
        field.reserve(mSize * mSize);
        for (u32 row = mSize; row-- > 0;) {
            for (u32 column = 0; column < mSize; ++column)
                field.push_back(function(toWorld(column), toWorld(row)));
        }
        return field;
    }
};

class Recipe {
public:
    explicit Recipe(CompiledAsset* asset) : mErrors(asset->mErrors) {}

    bool Read(const fs::path& path, bool isHeightfield) {
        if (!mSource.Read(path, &mErrors))
            return false;
        return isHeightfield ? HasOnly(GetRoot(), {"size", "worldSize", "heightScale", "steps"})
                             : HasOnly(GetRoot(), {"size", "heightfield", "steps"});
    }

    const Json::Value& GetRoot() const { return mSource.GetRoot(); }

    void Fail(const Json::Value& value, const std::string& text) {
        mErrors.push_back(mSource.MakeError(value, text));
    }

    f32 GetNumber(const Json::Value& object, const char* key, f32 min, f32 max,
                  std::optional<f32> fallback = {}) {
        const Json::Value& value = object[key];
        if (value.isNull() && fallback)
            return *fallback;
        if (value.isNumeric() && value.asFloat() >= min && value.asFloat() <= max)
            return value.asFloat();
        Fail(value.isNull() ? object : value, std::string(key) + ": must be a number from " +
                                                  std::to_string(std::lround(min)) + " to " +
                                                  std::to_string(std::lround(max)));
        return min;
    }

    // The heights are those of the heightfield that a mask belongs to.
    Field Run(const Grid& grid, Field heights = {}) {
        mGrid = grid;
        mHeights = std::move(heights);
        Field result(grid.mSize * grid.mSize);
        const Json::Value& steps = GetRoot()["steps"];
        if (!steps.isArray())
            Fail(GetRoot(), "steps: must be a list");
        for (const Json::Value& step : steps) {
            if (!HasOnly(step, {"set", "add", "where"}))
                continue;
            const bool isAdded = step.isMember("add");
            if (isAdded == step.isMember("set")) {
                Fail(step, "a step has either \"set\" or \"add\"");
                continue;
            }
            const Field values = Evaluate(step[isAdded ? "add" : "set"]);
            const Field weights = Evaluate(step.get("where", 1));
            for (size_t i = 0; i < result.size(); ++i)
                result[i] += (isAdded ? values[i] : values[i] - result[i]) * weights[i];
        }
        return result;
    }

private:
    static constexpr f32 cLargest = 1e6f;

    bool HasOnly(const Json::Value& object, std::initializer_list<std::string_view> keys) {
        if (!object.isObject()) {
            Fail(object, "must be an object");
            return false;
        }
        for (const std::string& key : object.getMemberNames()) {
            if (std::ranges::count(keys, key) == 0)
                Fail(object[key], key + ": is not known here");
        }
        return true;
    }

    template <size_t Count>
    std::array<f32, Count> GetNumbers(const Json::Value& object, const char* key) {
        const Json::Value& list = object[key];
        std::array<f32, Count> numbers = {};
        for (u32 i = 0; i < Count; ++i) {
            if (!list.isArray() || list.size() != Count || !list[i].isNumeric()) {
                Fail(list, std::string(key)
                               .append(": must be a list of ")
                               .append(std::to_string(Count))
                               .append(" numbers"));
                break;
            }
            numbers[i] = list[i].asFloat();
        }
        return numbers;
    }

    Field Evaluate(const Json::Value& term) {
        Field field(mGrid.mSize * mGrid.mSize, term.isNumeric() ? term.asFloat() : 1.0f);
        if (term.isArray()) {
            for (const Json::Value& factor : term)
                std::ranges::transform(field, Evaluate(factor), field.begin(), std::multiplies<>());
        } else if (!term.isNumeric() &&
                   HasOnly(term, {"noise", "ridges", "box", "circle", "line", "terrain", "seed", "octaves",
                                  "stretch", "wobble", "between", "times"})) {
            field = EvaluateSource(term);
            Shape(term, &field);
        }
        return field;
    }

    Field EvaluateSource(const Json::Value& term) {
        const auto isGiven = [&](const char* key) { return term.isMember(key); };
        if (std::ranges::count_if(std::array{"noise", "ridges", "box", "circle", "line", "terrain"},
                                  isGiven) != 1) {
            Fail(term, "needs exactly one of noise, ridges, box, circle, line and terrain");
            return Field(mGrid.mSize * mGrid.mSize);
        }
        if (isGiven("terrain"))
            return GetTerrain(term["terrain"]);
        if (isGiven("circle")) {
            const auto circle = GetNumbers<3>(term, "circle");
            return mGrid.Sample(
                [&](f32 x, f32 y) { return std::hypot(x - circle[0], y - circle[1]) - circle[2]; });
        }
        if (isGiven("box")) {
            const auto box = GetNumbers<4>(term, "box"); // any two opposite corners
            return mGrid.Sample([&](f32 x, f32 y) {
                const f32 dx = std::abs(x - (box[0] + box[2]) / 2) - std::abs(box[2] - box[0]) / 2;
                const f32 dy = std::abs(y - (box[1] + box[3]) / 2) - std::abs(box[3] - box[1]) / 2;
                return std::hypot(std::max(dx, 0.0f), std::max(dy, 0.0f)) + std::min(std::max(dx, dy), 0.0f);
            });
        }
        if (isGiven("line"))
            return GetDistanceFromLine(term["line"]);

        const bool isRidged = isGiven("ridges");
        const f32 size = GetNumber(term, isRidged ? "ridges" : "noise", 1, cLargest);
        const f32 stretch = GetNumber(term, "stretch", 1, 100, 1);
        const auto octaves = static_cast<u32>(GetNumber(term, "octaves", 1, 8, 1));
        const auto seed = static_cast<u32>(GetNumber(term, "seed", 0, cLargest, 0));
        return mGrid.Sample([&](f32 x, f32 y) {
            // The pattern lies at an angle, so that it does not follow the grid of the level.
            const f32 noise = GetLayeredNoise((0.8f * x + 0.6f * y) / (size * stretch),
                                              (0.8f * y - 0.6f * x) / size, seed, octaves);
            return isRidged ? 1 - std::min(std::hypot(noise, 0.08f), 1.0f) : noise;
        });
    }

    Field GetDistanceFromLine(const Json::Value& list) {
        std::vector<KZVector2> points;
        for (u32 i = 0;
             list.isArray() && i + 1 < list.size() && list[i].isNumeric() && list[i + 1].isNumeric(); i += 2)
            points.emplace_back(list[i].asFloat(), list[i + 1].asFloat());
        if (points.size() < 2 || 2 * points.size() != list.size())
            Fail(list, "line: must list x and y of at least two points");
        return mGrid.Sample([&](f32 x, f32 y) {
            f32 nearest = cLargest;
            for (size_t i = 1; i < points.size(); ++i) {
                const KZVector2 along = points[i] - points[i - 1], offset = KZVector2(x, y) - points[i - 1];
                const f32 part =
                    std::clamp(offset.Dot(along) / std::max(along.LengthSquared(), 1e-6f), 0.0f, 1.0f);
                nearest = std::min(nearest, (offset - along * part).Length());
            }
            return nearest;
        });
    }

    Field GetTerrain(const Json::Value& what) {
        Field field(mGrid.mSize * mGrid.mSize);
        if (mHeights.empty() || (what != "height" && what != "slope")) {
            Fail(what, "terrain: a mask may ask for \"height\" or \"slope\"");
            return field;
        }
        if (what == "height")
            return mHeights;
        const auto size = static_cast<i32>(mGrid.mSize);
        const auto get = [&](i32 x, i32 y) {
            return mHeights[std::clamp(y, 0, size - 1) * size + std::clamp(x, 0, size - 1)];
        };
        for (i32 y = 0; y < size; ++y) {
            for (i32 x = 0; x < size; ++x) {
                const f32 rise = std::hypot(get(x + 1, y) - get(x - 1, y), get(x, y + 1) - get(x, y - 1));
                field[y * size + x] = std::atan2(rise, 2 * mGrid.GetSpacing()) / cDegreesToRadians;
            }
        }
        return field;
    }

    void Shape(const Json::Value& term, Field* field) {
        if (term.isMember("wobble")) {
            const auto wobble = GetNumbers<2>(term, "wobble");
            const f32 size = std::max(wobble[1], 1.0f);
            const auto seed = static_cast<u32>(GetNumber(term, "seed", 0, cLargest, 0)) + 7;
            const Field noise = mGrid.Sample(
                [&](f32 x, f32 y) { return wobble[0] * GetLayeredNoise(x / size, y / size, seed, 3); });
            std::ranges::transform(*field, noise, field->begin(), std::plus<>());
        }
        if (term.isMember("between")) {
            const auto [from, to] = GetNumbers<2>(term, "between");
            for (f32& value : *field) {
                const f32 t = from == to ? value >= to : std::clamp((value - from) / (to - from), 0.0f, 1.0f);
                value = t * t * (3 - 2 * t);
            }
        }
        const f32 factor = GetNumber(term, "times", -cLargest, cLargest, 1);
        for (f32& value : *field)
            value *= factor;
    }

    std::vector<std::string>& mErrors;
    JsonSource mSource;
    Grid mGrid;
    Field mHeights;
};

} // namespace

std::vector<f32> EvaluateTerrainRecipe(const fs::path& path, bool isHeightfield, CompiledAsset* asset) {
    Recipe recipe(asset), heightfield(asset);
    if (!recipe.Read(path, isHeightfield))
        return {};
    if (!isHeightfield) {
        const Json::Value& name = recipe.GetRoot()["heightfield"];
        if (!name.isString()) {
            recipe.Fail(recipe.GetRoot(), "heightfield: must name the recipe of the terrain's heights");
            return {};
        }
        asset->mInputs.push_back(path.parent_path() / name.asString());
        if (!heightfield.Read(asset->mInputs.back(), true))
            return {};
    }
    Recipe& terrain = isHeightfield ? recipe : heightfield;
    const Grid grid = {static_cast<u32>(recipe.GetNumber(recipe.GetRoot(), "size", 2, Heightmap::cMaxSize)),
                       terrain.GetNumber(terrain.GetRoot(), "worldSize", 1, 1e6f),
                       isHeightfield ? 0.0f : 0.5f};
    const f32 heightScale = terrain.GetNumber(terrain.GetRoot(), "heightScale", 1, 1e6f);
    if (!asset->mErrors.empty())
        return {};

    Field field = terrain.Run(grid);
    if (!isHeightfield)
        field = recipe.Run(grid, std::move(field));
    for (f32& value : field) {
        if (isHeightfield && asset->mErrors.empty() && !(std::abs(value) <= heightScale / 2)) {
            recipe.Fail(recipe.GetRoot()["heightScale"],
                        "heightScale: is too small for the height " + std::to_string(value));
            break;
        }
        value = isHeightfield ? value / heightScale + 0.5f : value > 0.0f ? std::min(value, 1.0f) : 0.0f;
    }
    return asset->mErrors.empty() ? field : Field();
}
