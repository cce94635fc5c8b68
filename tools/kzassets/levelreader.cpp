/*
 * Turns the lines of a level's text into blocks and settings of a GameWorld. Each line goes
 * through LevelReader::Read, which chooses by its first word; a plan, a road or a transformation
 * leaves a handler behind for the lines indented below it. The options of a line are gathered in a
 * Pattern, from which Place makes the blocks and then runs the gathered settings on them. Place
 * also notes the line of each block, and that list is both the source of block indices and the
 * result. Finish comes last, since it measures the whole world and gives the list away.
 */
#include "tools/kzassets/levelreader.h"

#include "game/core/blocks/blockcontent.h"
#include "game/core/blocks/lightblock.h"
#include "game/core/blocks/powercorehousingblock.h"
#include "game/core/blocks/spawnblock.h"
#include "game/core/descriptions/gamesettings.h"
#include "game/core/descriptions/missionscript.h"
#include "game/core/roads/roadblock.h"
#include "game/core/world/gameworld.h"

#include <algorithm>
#include <optional>

using modelmaker::Line;
using modelmaker::Mistake;

namespace {

// Tested before each block is made, so a huge fill stops early: 400 by 400 blocks of one voxel
// would be 160000.
constexpr size_t cMaxBlocks = 100000;
constexpr const char* cGameSettingsName = "Gameplay/settings.game";

// A block type with everything that a line says about its blocks. Points are in voxels.
struct Pattern {
    // MakePattern sets this before anything else happens, and the methods below use it without a
    // test for null.
    BlockDescription* mType = nullptr;
    // From "at" and "and". For a key of a plan these are distances from the middle of the square.
    std::vector<KZVector3> mPlaces;
    // The corners of a "fill", in any order. RefuseRectangle turns them away elsewhere.
    std::optional<KZVector3> mFrom, mTo;
    f32 mTurn = 0.0f;
    f32 mScale = 1.0f;
    KZVector3 mOffset, mTilt; // of the model, in units and degrees
    bool mIsOnGrid = false;   // Mobs or towers use it, so it cannot stand just anywhere.
    bool mIsEntry = false, mIsExit = false;
    std::vector<std::function<void(Block*)>>
        mSettings; // Each runs on every block, once that is in the world.

    bool Is(BlockAttributeFlags flags) const { return KZHasAny(mType->mAttributeFlags, flags); }
    // The nearest number of quarter turns: 100 degrees give 1, and -50 give -1. Place hands the
    // remaining 10 or 40 degrees to the model.
    f32 GetQuarterTurns() const { return std::round(mTurn / 90.0f); }

    // Covers whole quarter turns only, so that turned voxels still fit the grid. The "& 3" also
    // brings negative turns into the table: -1 becomes 3, the same direction as 270 degrees.
    KZPlacement GetOrientation() const {
        constexpr KZVector3 cForward[] = {{0, 1, 0}, {-1, 0, 0}, {0, -1, 0}, {1, 0, 0}};
        KZPlacement placement;
        placement.SetOrientation(cForward[static_cast<i32>(GetQuarterTurns()) & 3], KZVector3::cUnitZ);
        return placement;
    }

    // The box of the turned voxels, in voxels from the block's position.
    KZBoundingBox GetFootprint() const {
        const KZMatrix44 rotation = GetOrientation().mMatrix;
        const KZVector3 half(0.5f, 0.5f, 0.5f);
        KZBoundingBox box;
        for (const KZVector3& voxel : mType->mGridVoxels)
            box.AddPoint(rotation.TransformVector(voxel));
        return box.IsValid() ? KZBoundingBox{box.mMin - half, box.mMax + half} : KZBoundingBox{-half, half};
    }
};

KZVector3 Round(const KZVector3& vector) {
    return {std::round(vector.x), std::round(vector.y), std::round(vector.z)};
}

// Keeps what must last from one line to the next, so one reader serves one level, and its lines
// must come in their order.
class LevelReader {
public:
    LevelReader(GameWorld* world, LevelCatalog& catalog) : mWorld(*world), mCatalog(catalog) {
        if (catalog.HasAsset(cGameSettingsName))
            mWorld.mCameraActionSettings =
                catalog.GetRecord<GameSettings>(cGameSettingsName)->mGameCameraSettings.mCameraActionSettings;
    }

    // The number is stored before anything can fail, because Place and the catalog's calls record
    // it as the origin of what they make or use.
    void Read(Line& line) {
        mLineNumber = line.GetNumber();
        const std::string word = line.Word("");
        if (line.GetIndent() > 0) {
            if (!mReadIndented)
                throw Mistake{"only a plan, a road and a transformation have indented lines"};
            mReadIndented(word, line);
            return;
        }

        // If this line is wrong, the lines indented below it are skipped.
        mReadIndented = [](const std::string&, Line& rest) {
            while (!rest.IsAtEnd())
                rest.Word("");
        };
        // Each Begin method puts its own handler in place as its last step. A Mistake thrown
        // before that leaves the skipping one, so one wrong line does not cause a report for each
        // line below it.
        if (word == "plan")
            return BeginPlan(line);
        if (word == "road")
            return BeginRoad(line);
        if (word == "transformation")
            return BeginTransformation(line);
        // Ends the plan, road or transformation above, so an indented line after a "place" is
        // refused instead of joining it.
        mReadIndented = nullptr;
        if (word == "place")
            ReadPlace(line);
        else if (word == "fill")
            ReadFill(line);
        else if (word == "duplicate")
            mDuplicateShift = ReadShift(line);
        else if (!ReadWorldSetting(word, line, &mWorld, mCatalog))
            throw Mistake{"no line begins with \"" + word + "\""};
    }

    // Call this once, after the last line. The duplicate point is counted from the lower corner of
    // the world's bounds, which are known only when the blocks stand, so the shift has waited in
    // mDuplicateShift until now.
    std::vector<u32> Finish() {
        mWorld.UpdateWorldBounds();
        if (mDuplicateShift) {
            mWorld.mUseCustomDuplicatePoint = true;
            mWorld.mMapDuplicatePoint = mWorld.mWorldBounds.mMin + *mDuplicateShift;
            mWorld.mMapDuplicatePoint.z = 0.0f;
        }
        return std::move(mBlockLines);
    }

private:
    static void Expect(Line& line, const char* word) {
        if (line.Word(word) != word)
            throw Mistake{std::string("\"") + word + "\" is missing"};
    }

    // "by X Y Z" in whole voxels, returned in units.
    static KZVector3 ReadShift(Line& line) {
        Expect(line, "by");
        const KZVector3 shift = ReadPoint(line);
        // Tested before the change to units, while whole voxels are still whole numbers: "by 2 0
        // 0.5" is refused.
        if (shift != Round(shift))
            throw Mistake{"blocks move by whole voxels"};
        return shift * cVoxelSize;
    }

    // Reading the options of a line.

    Pattern ReadPattern(Line& line) {
        // The type has to come before the options, because its flags decide which of them are
        // allowed.
        Pattern pattern = MakePattern(line.Word("a block type"));
        ReadOptions(line, pattern);
        return pattern;
    }

    Pattern MakePattern(const std::string& typeName) {
        using enum BlockAttributeFlags;
        Pattern pattern;
        pattern.mType = mCatalog.UseBlockType(typeName, mLineNumber);
        // One of these flags is enough. The option "walkable" can still put scenery on the grid
        // later.
        pattern.mIsOnGrid = pattern.Is(Walkable | Buildable | Spawn | PowerCoreHousing | Road);
        return pattern;
    }

    void ReadOptions(Line& line, Pattern& pattern) {
        while (!line.IsAtEnd()) {
            const std::string word = line.Word("");
            // The readers are asked in turn. Each returns false before it takes anything more from
            // the line, so the next one finds the line unchanged; a new option must keep to this.
            if (!ReadPlacementOption(word, line, pattern) && !ReadBlockOption(word, line, pattern) &&
                !ReadKindOption(word, line, pattern))
                throw Mistake{"\"" + word + "\" is unknown for a block of this type"};
        }
    }

    // "and" does the same as "at", so "at 1 1 0 and 3 1 0" gives two places. For the other words a
    // later value replaces an earlier one.
    static bool ReadPlacementOption(const std::string& word, Line& line, Pattern& pattern) {
        if (word == "at" || word == "and")
            pattern.mPlaces.push_back(ReadPoint(line));
        else if (word == "from")
            pattern.mFrom = ReadPoint(line);
        else if (word == "to")
            pattern.mTo = ReadPoint(line);
        else if (word == "turn")
            pattern.mTurn = line.Number("the angle");
        else if (word == "scale")
            pattern.mScale = line.Number("the scale");
        else if (word == "offset")
            pattern.mOffset = ReadPoint(line);
        else if (word == "tilt")
            pattern.mTilt = ReadPoint(line);
        else
            return false;
        return true;
    }

    // Reads an option that applies to every kind of block.
    bool ReadBlockOption(const std::string& word, Line& line, Pattern& pattern) {
        auto& settings = pattern.mSettings;
        if (word == "material") {
            // Looked up once while the line is read. The settings run later, on each block, so
            // they capture values and not the line.
            const u32 index = mCatalog.GetMaterialIndex(pattern.mType, line.Word("the material"));
            settings.push_back([=](Block* block) { block->SetMaterialIndex(index); });
        } else if (word == "walkable" || word == "unwalkable") {
            const auto value =
                word == "walkable" ? WalkableOverride::Walkable : WalkableOverride::NotWalkable;
            // Only ever switches the rule on: "unwalkable" does not free a block from the grid if
            // its type belongs there.
            pattern.mIsOnGrid |= word == "walkable";
            settings.push_back([=](Block* block) { block->mWalkableOverride = value; });
        } else if (word == "effect") {
            const KZStringPair effect = ReadEffect(line, pattern);
            settings.push_back([=](Block* block) { block->mAttachedParticleEffects.push_back(effect); });
        } else if (word == "events") {
            auto* events = mCatalog.GetRecord<EventsDescription>(line.Word("the events file"), mLineNumber);
            settings.push_back([=](Block* block) { block->SetEvents(events); });
        } else if (word == "group") {
            const KZString name(line.Word("the group's name"));
            settings.push_back([=, this](Block* block) { AddToGroup(name, *block); });
        } else if (word == "keyframe") {
            settings.push_back(ReadKeyframe(line));
        } else {
            return false;
        }
        return true;
    }

    KZStringPair ReadEffect(Line& line, const Pattern& pattern) {
        const std::string name = line.Word("the effect");
        if (!mCatalog.HasAsset("Effects/" + name + ".kzx"))
            throw Mistake{"there is no effect \"" + name + "\""};
        Expect(line, "on");
        const std::string bone = line.Word("the bone");
        // The position itself is not needed, only the lookup of the bone.
        mCatalog.GetBonePosition(pattern.mType, bone);
        KZStringPair effect;
        effect.mKey = bone.c_str();
        effect.mValue = name.c_str();
        return effect;
    }

    std::function<void(Block*)> ReadKeyframe(Line& line) {
        const KZString name(line.Word("the transformation"));
        // The transformation must stand above the line that uses it, as its duration is copied
        // here.
        const BlockTransformEditorData* transformation = FindTransformation(name);
        if (!transformation)
            throw Mistake{"no transformation \"" + std::string(name.GetView()) + "\" stands above this line"};
        // The target is counted from each block's own position, so one line can move many blocks
        // alike: with a shift of 50, blocks at 100 and 200 go to 150 and 250. The block must
        // therefore have been moved to its place before this runs.
        return [name, duration = transformation->mDuration, shift = ReadShift(line)](Block* block) {
            block->SetBlockTransform(name, cHomeKeyframeName, duration, block->GetPosition() + shift);
            // A keyframe that leads back home would otherwise be dropped when the editor saves the level.
            block->mTransforms[block->FindBlockTransform(name)].mForceInKeyframe = shift == KZVector3::cZero;
        };
    }

    // Makes the group when its name is first used. It stores mEditorIndex, so the block needs its
    // index before its settings run.
    void AddToGroup(const KZString& name, const Block& block) {
        KZArray<BlockGroup>& groups = mWorld.mBlockGroups;
        const auto found = std::ranges::find(groups, name, &BlockGroup::mName);
        BlockGroup& group = found == groups.end() ? groups.emplace_back() : *found;
        group.mName = name;
        group.mBlockIndices.push_back(block.mEditorIndex);
    }

    // A block of another class is left as it is. The type_identity_t keeps the value out of the
    // deduction, so the member alone decides the type, and the value is converted to it before the
    // lambda takes its copy.
    template <class Kind, class Value>
    static void Set(Pattern& pattern, Value Kind::*member, std::type_identity_t<Value> value) {
        pattern.mSettings.push_back([=](Block* block) {
            if (auto* kind = dynamic_cast<Kind*>(block))
                kind->*member = value;
        });
    }

    static u16 ReadCount(Line& line, const char* what, u16 least, u16 most) {
        const f32 count = line.Number(what);
        // The range is tested before the cast, since 70000 would otherwise not fit into a u16. A
        // value that is not a number differs from itself and fails the first comparison.
        if (count != std::round(count) || count < least || count > most)
            throw Mistake{
                KZFormat("%s must be a whole number from %u to %u", what, least, most).GetUtf8Ptr()};
        return static_cast<u16>(count);
    }

    // Reads an option of a pad, spawn point, housing, light or road.
    bool ReadKindOption(const std::string& word, Line& line, Pattern& pattern) {
        using enum BlockAttributeFlags;
        // Each word is tied to flags of the type. A known word on the wrong type falls through to
        // the end and is reported as unknown for that type.
        if (word == "player" && pattern.Is(Buildable | Spawn)) {
            Set(pattern, &KZGameObject3D::mPlayerPermissions, ReadCount(line, "the player", 1, 2));
        } else if (word == "name" && pattern.Is(Spawn | PowerCoreHousing)) {
            const KZString name(line.Word("the name"));
            pattern.mSettings.push_back([=](Block* block) { block->SetName(name); });
        } else if ((word == "entry" || word == "exit") && pattern.Is(Spawn)) {
            (word == "entry" ? pattern.mIsEntry : pattern.mIsExit) = true;
            // Both flags are written each time, so "entry" alone also clears the exit flag. With
            // "entry exit" the second word's settings run last and set both.
            Set(pattern, &SpawnBlock::mIsEntry, pattern.mIsEntry);
            Set(pattern, &SpawnBlock::mIsExit, pattern.mIsExit);
        } else if (word == "slots" && pattern.Is(PowerCoreHousing)) {
            const u16 slots = ReadCount(line, "the number of slots", 1, PowerCoreHousingBlock::cMostCores);
            // Looks up the bone of the highest slot, for instance "l_core_03" for three slots.
            mCatalog.GetBonePosition(pattern.mType, KZFormat("l_core_%02u", slots).GetUtf8Ptr());
            Set(pattern, &PowerCoreHousingBlock::mMaxCores, slots);
        } else if (word == "cores" && pattern.Is(PowerCoreHousing)) {
            Set(pattern, &PowerCoreHousingBlock::mInitialCores,
                ReadCount(line, "the number of cores", 0, PowerCoreHousingBlock::cMostCores));
        } else if (word == "color" && pattern.Is(Light)) {
            Set(pattern, &LightBlock::mLightColor, ReadColor(line));
        } else if (word == "intensity" && pattern.Is(Light)) {
            Set(pattern, &LightBlock::mLightIntensity, line.Number("the intensity"));
        } else if (word == "radius" && pattern.Is(Light)) {
            Set(pattern, &LightBlock::mFalloffRadius, line.Number("the radius"));
        } else if (word == "strength" && pattern.Is(Light)) {
            Set(pattern, &LightBlock::mFalloffStrength, line.Number("the strength"));
        } else if (word == "fillet" && pattern.Is(Road)) {
            // A road is two voxels wide, so a fillet of 3 voxels is stored as 1.5.
            const f32 voxels = line.Number("the fillet");
            if (voxels < 0.0f || voxels > 100.0f)
                throw Mistake{"a fillet is from 0 to 100 voxels long"};
            // The fillet distance is measured in road widths.
            Set(pattern, &RoadBlock::mFilletDistance, voxels / 2);
        } else {
            return false;
        }
        return true;
    }

    // Making blocks.

    // The place is the middle of the block's underside. Scenery between the cells goes to the nearest one, and its
    // model is moved and turned by the rest.
    Block* Place(const Pattern& pattern, const KZVector3& place) {
        // The foot is the middle of the underside as seen from the block's position. For one voxel
        // it is (0, 0, -0.5), so the place (3.5, 2.5, 0) gives the position (3.5, 2.5, 0.5), the
        // middle of a cell, and no rest.
        const KZBoundingBox footprint = pattern.GetFootprint();
        const KZVector3 foot(footprint.GetCenter().x, footprint.GetCenter().y, footprint.mMin.z);
        const KZVector3 half(0.5f, 0.5f, 0.5f);
        const KZVector3 position = Round(place - foot - half) + half;
        // What rounding took away: at x = 3.2 the block goes to 3.5 and its model back by 0.3.
        // Scaling the foot keeps the model's underside at the place, so one voxel at scale 2 is
        // raised by 0.5.
        const KZVector3 rest = place - position - foot * pattern.mScale;
        const f32 restOfTurn = pattern.mTurn - pattern.GetQuarterTurns() * 90.0f;
        if (pattern.mIsOnGrid && (restOfTurn != 0.0f || pattern.mScale != 1.0f))
            throw Mistake{"only scenery can be scaled, or turned by other than quarter turns"};
        if (pattern.mIsOnGrid && rest != KZVector3::cZero) {
            // The place at which the rest would be zero; for (3.2, 2.5, 0) and a single voxel the
            // message proposes 3.5 2.5 0.
            const KZVector3 nearest = position + foot;
            throw Mistake{KZFormat("this block must stand on the grid, for instance at %g %g %g", nearest.x,
                                   nearest.y, nearest.z)
                              .GetUtf8Ptr()};
        }
        if (mBlockLines.size() >= cMaxBlocks)
            throw Mistake{"the level has too many blocks"};

        Block* block = gBlockContent->CreateBlock(pattern.mType->mId);
        block->GetWorldPlacement() = pattern.GetOrientation();
        block->GetWorldPlacement().mScale *= pattern.mScale;
        block->MoveTo(position * cVoxelSize);
        // The rest is in voxels and the option's offset in units already, so only the rest is
        // multiplied.
        block->SetModelOffset(rest * cVoxelSize + pattern.mOffset,
                              pattern.mTilt + KZVector3(0, 0, restOfTurn));
        // The index is the length of mBlockLines before this block's line is added, so entry i
        // belongs to the block with index i. Keep the two steps together.
        block->mEditorIndex = static_cast<u32>(mBlockLines.size());
        mWorld.PlaceBlock(block, BlockChangeMode::Later);
        mBlockLines.push_back(mLineNumber);
        // Runs only now because groups read the block's index and keyframes its position. Settings
        // apply in the order of the options, so the last one wins.
        for (const auto& apply : pattern.mSettings)
            apply(block);
        // The block is in the world and in mBlockLines by now, so after this Mistake the two still
        // match.
        if (!block->IsWithinLimits() || pattern.mScale <= 0.0f)
            throw Mistake{"this block lies too far away, or its scale is out of range"};
        return block;
    }

    // For lines that place single blocks. Without it the two words would be read and then silently
    // ignored.
    static void RefuseRectangle(const Pattern& pattern) {
        if (pattern.mFrom || pattern.mTo)
            throw Mistake{"\"from\" and \"to\" belong to \"fill\""};
    }

    void ReadPlace(Line& line) {
        const Pattern pattern = ReadPattern(line);
        RefuseRectangle(pattern);
        if (pattern.mPlaces.empty())
            throw Mistake{"\"at\" is missing"};
        for (const KZVector3& place : pattern.mPlaces)
            Place(pattern, place);
    }

    void ReadFill(Line& line) {
        const Pattern pattern = ReadPattern(line);
        if (!pattern.mFrom || !pattern.mTo || !pattern.mPlaces.empty())
            throw Mistake{"\"fill\" takes \"from\" and \"to\", and no \"at\""};
        KZBoundingBox area;
        area.AddPoint(*pattern.mFrom);
        area.AddPoint(*pattern.mTo);
        const KZBoundingBox footprint = pattern.GetFootprint();
        const KZVector3 size = footprint.mMax - footprint.mMin, extent = area.mMax - area.mMin;
        // An extent of zero needs a test of its own, as its remainder is zero too and it would
        // pass as filled by no blocks.
        if (extent.x == 0.0f || extent.y == 0.0f || std::fmod(extent.x, size.x) != 0.0f ||
            std::fmod(extent.y, size.y) != 0.0f)
            throw Mistake{
                KZFormat("blocks of %g by %g do not fill %g by %g voxels", size.x, size.y, extent.x, extent.y)
                    .GetUtf8Ptr()};
        // Starts half a block inside the area, since a place is the middle of a block. Blocks of 2
        // by 1 in an area of 6 by 3 stand at 1, 3 and 5 in x and 0.5, 1.5 and 2.5 in y, nine in
        // all. The height is that of "from".
        for (f32 y = area.mMin.y + size.y / 2; y < area.mMax.y; y += size.y) {
            for (f32 x = area.mMin.x + size.x / 2; x < area.mMax.x; x += size.x)
                Place(pattern, {x, y, pattern.mFrom->z});
        }
    }

    // Lines with others indented below them.

    void BeginPlan(Line& line) {
        Expect(line, "at");
        mPlanRowStart = ReadPoint(line);
        Expect(line, "step");
        mPlanStep = ReadCount(line, "the step", 1, 64);
        // Keys belong to one plan, so those of the plan before must not remain.
        mPlanKeys.clear();
        mReadIndented = [this](const std::string& word, Line& rest) {
            if (word == "key")
                ReadPlanKey(rest);
            else if (word == "|")
                ReadPlanRow(rest);
            else
                throw Mistake{"a line of a plan begins with \"key\" or \"|\""};
        };
    }

    void ReadPlanKey(Line& line) {
        const std::string key = line.Word("the key");
        if (key.size() != 1 || key == ".")
            throw Mistake{"a key is one character, and not \".\""};
        // The key exists from here on, even if its options turn out wrong; the rows below then
        // place nothing for it and do not complain about it again. A key given twice collects both
        // patterns, and each of its squares gets the blocks of both.
        std::vector<Pattern>& patterns = mPlanKeys[key[0]];
        Pattern pattern = ReadPattern(line);
        RefuseRectangle(pattern);
        // Without "at" the block stands in the middle of the square, which is one place at
        // distance zero.
        if (pattern.mPlaces.empty())
            pattern.mPlaces.emplace_back();
        patterns.push_back(std::move(pattern));
    }

    void ReadPlanRow(Line& line) {
        KZVector3 square = mPlanRowStart;
        // Moves on before the row is read, so a mistake in it does not shift the rows below. Rows
        // run towards smaller y: from 10.5 with a step of 2, the next is at 8.5.
        mPlanRowStart.y -= mPlanStep;
        while (!line.IsAtEnd()) {
            // Each character is a square, and the gap between two words takes up none: "ab .a"
            // covers four squares.
            for (const char key : line.Word("")) {
                if (key != '.' && !mPlanKeys.contains(key))
                    throw Mistake{std::string("the plan has no key \"") + key + "\""};
                // For "." this finds an empty list, because ReadPlanKey refuses it as a key, so
                // the square stays free.
                for (const Pattern& pattern : mPlanKeys[key]) {
                    for (const KZVector3& place : pattern.mPlaces)
                        Place(pattern, square + place);
                }
                square.x += mPlanStep;
            }
        }
    }

    void BeginRoad(Line& line) {
        std::string name = line.Word("the road's description");
        // A bare name such as "main" becomes "Roads/main.road"; one that ends in ".road" is taken
        // as a full name.
        if (!name.ends_with(".road"))
            name = "Roads/" + name + ".road";
        mCatalog.UseAsset(name, mLineNumber);
        Pattern road = MakePattern("road");
        Set(road, &RoadBlock::mRoadDescriptionName, name.c_str());
        ReadOptions(line, road);
        // The cast to RoadBlock for each point below rests on this flag.
        if (!road.Is(BlockAttributeFlags::Road))
            throw Mistake{"the block type \"road\" lacks the flag Road"};

        // The previous block lives inside the handler, so each road begins with none and cannot be
        // joined to the road before it.
        mReadIndented = [this, road, previous = static_cast<RoadBlock*>(nullptr)](const std::string& word,
                                                                                  Line& rest) mutable {
            if (word != "at")
                throw Mistake{"a point of a road begins with \"at\""};
            // Works on a copy, so a point inherits the options of the road line and can override
            // them, while its own do not reach the next point.
            Pattern point = road;
            point.mPlaces.push_back(ReadPoint(rest));
            ReadOptions(rest, point);
            RefuseRectangle(point);
            if (point.mPlaces.size() > 1)
                throw Mistake{"each point of a road has a line of its own"};
            auto* block = static_cast<RoadBlock*>(Place(point, point.mPlaces[0]));
            // Stores the new block and passes on the old one, which is null at the first point. If
            // Place throws, the previous block stays, and the next point connects to that.
            ConnectRoadBlocks(std::exchange(previous, block), block);
        };
    }

    // Returns null if there is none. The pointer leads into the array, so do not keep it while
    // transformations are added.
    BlockTransformEditorData* FindTransformation(const KZString& name) {
        KZArray<BlockTransformEditorData>& all = mWorld.mBlockTransformEditorData;
        const auto found = std::ranges::find(all, name, &BlockTransformEditorData::mName);
        return found == all.end() ? nullptr : &*found;
    }

    void BeginTransformation(Line& line) {
        KZArray<BlockTransformEditorData>& all = mWorld.mBlockTransformEditorData;
        // The home keyframe comes first in the list, before the first transformation of the level.
        // As it is in the list, the test below also refuses a transformation of that name.
        if (all.empty())
            all.emplace_back().mName = cHomeKeyframeName;
        BlockTransformEditorData transformation;
        transformation.mName = KZString(line.Word("the transformation's name"));
        if (FindTransformation(transformation.mName))
            throw Mistake{"there is a transformation of this name already"};
        Expect(line, "seconds");
        transformation.mDuration = line.Number("the duration");
        // Added before the handler is set, since the handler finds its transformation as the last
        // of the list. This holds because only another "transformation" line adds one, and that
        // line replaces the handler.
        all.push_back(transformation);

        mReadIndented = [this](const std::string& word, Line& rest) {
            if (word != "event")
                throw Mistake{"a line of a transformation begins with \"event\""};
            BlockTransformEvent event;
            const std::string name = rest.Word("the event's name");
            mCatalog.UseEvent(name, mLineNumber);
            event.mEventName = KZString(name);
            Expect(rest, "after");
            event.mTime = rest.Number("the time");
            mWorld.mBlockTransformEditorData.back().mEvents.push_back(event);
        };
    }

    GameWorld& mWorld;
    LevelCatalog& mCatalog;
    u32 mLineNumber = 0;
    std::vector<u32> mBlockLines;
    // While this is empty, indented lines are refused.
    std::function<void(const std::string& word, Line& rest)> mReadIndented;
    // Set by "duplicate", in units; a later line of this kind replaces an earlier one.
    std::optional<KZVector3> mDuplicateShift;

    KZVector3 mPlanRowStart; // the middle of the next row's first square
    f32 mPlanStep = 1.0f;
    std::map<char, std::vector<Pattern>> mPlanKeys;
};

} // namespace

// Finish runs even when lines had mistakes, so the caller must look at the errors as well. The
// result has one line number for each block placed, in the form that CheckLevel takes.
std::vector<u32> ReadLevel(const std::filesystem::path& path, GameWorld* world, LevelCatalog& catalog,
                           std::vector<std::string>* errors) {
    LevelReader reader(world, catalog);
    modelmaker::ReadLines(path, *errors, [&](Line& line) { reader.Read(line); });
    return reader.Finish();
}
