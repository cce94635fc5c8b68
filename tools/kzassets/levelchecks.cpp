/*
 * Tests a finished level for mistakes that appear only when its blocks are seen together. One
 * Checker makes one run: the overlap pass notes which block owns each voxel cell, the road pass
 * looks its samples up among those cells, and the route pass plays the transformations while it
 * searches for paths. That pass moves blocks, so the passes that need the level as built come
 * before it. Errors are gathered for the caller and warnings go straight into the caller's list.
 * Reports find a block's line through its mEditorIndex.
 */
#include "tools/kzassets/levelchecks.h"

#include "game/core/blocks/powercorehousingblock.h"
#include "game/core/blocks/spawnblock.h"
#include "game/core/paths/levelpaths.h"
#include "game/core/roads/roadblock.h"
#include "game/core/roads/roadedge.h"
#include "game/core/world/gameworld.h"

#include <algorithm>
#include <map>
#include <set>
#include <unordered_map>

namespace {

using Cell = KZVector3Int<i32>;

// Negative coordinates wrap around when cast to size_t, which is harmless because equal cells
// still give equal hashes. Cell (1, 2, 3) gives (1 * 2053 + 2) * 2053 + 3 = 4218918.
struct CellHash {
    size_t operator()(const Cell& cell) const {
        return (static_cast<size_t>(cell.x) * 2053 + static_cast<size_t>(cell.y)) * 2053 +
               static_cast<size_t>(cell.z);
    }
};

// Rounds down rather than towards zero, so that half a voxel below zero falls into cell -1 and
// does not share cell 0 with its neighbour.
Cell ToCell(const KZVector3& position) {
    const auto index = [](f32 coordinate) { return static_cast<i32>(std::floor(coordinate / cVoxelSize)); };
    return {index(position.x), index(position.y), index(position.z)};
}

// Gives the middle of the cell's underside, which is how a level file states places: cell (3, -2,
// 0) becomes "3.5 -1.5 0".
std::string Describe(const Cell& cell) {
    return KZFormat("%g %g %d", cell.x + 0.5, cell.y + 0.5, cell.z).GetUtf8Ptr();
}

class Checker {
public:
    Checker(const std::string& fileName, GameWorld* world, const std::vector<u32>& blockLines,
            std::vector<std::string>* warnings)
        : mFileName(fileName),
          mWorld(*world),
          mBlockLines(blockLines),
          mNumBlocks(world->mBlocks.size()),
          mWarnings(*warnings) {}

    std::vector<std::string> Run() {
        // Must come first, since reports use mEditorIndex to find a block's line and FindRoutes
        // uses it to find the block itself.
        mWorld.RenumberBlocks();
        CheckOverlaps(0);
        CheckRoads();
        CheckSpawnNames();
        CheckRoutes();
        // CheckRoutes leaves the blocks where the last transformation took them, so they go home
        // before they are copied. A level with errors is not copied, while warnings do not prevent
        // it.
        if (mWorld.mUseCustomDuplicatePoint && mErrors.empty()) {
            mWorld.MoveBlocksToTransform(cHomeKeyframeName);
            mWorld.DuplicateLevel();
            mWorld.RenumberBlocks();
            // Tests the copies alone, against the cells that the first pass left in mOwners.
            CheckOverlaps(mNumBlocks);
        }
        return mErrors;
    }

private:
    // Returns "line 12", or "number 7" for a block of a map file.
    std::string GetOrigin(const Block& block) const {
        // The remainder leads from a copy back to its original: with 40 blocks, index 47 gives 7.
        const size_t index = block.mEditorIndex % mNumBlocks;
        return mBlockLines.empty() ? "number " + std::to_string(index)
                                   : "line " + std::to_string(mBlockLines[index]);
    }

    void Report(const Block& block, const std::string& text, bool isWarning = false) {
        const size_t index = block.mEditorIndex % mNumBlocks;
        (isWarning ? mWarnings : mErrors)
            .push_back(mFileName +
                       (mBlockLines.empty() ? ": block " + std::to_string(index)
                                            : ":" + std::to_string(mBlockLines[index])) +
                       ": " + text);
    }

    // One report is enough for all the blocks of two lines.
    void ReportOverlap(const Block& block, const char* what, const Block& other, const Cell& cell) {
        // The key is made of origins, not blocks, so two lines that overlap in fifty cells give
        // one report. It names the first cell found.
        if (mReportedPairs.insert({GetOrigin(block), GetOrigin(other)}).second)
            Report(block, std::string(what) + " overlaps the block of " + GetOrigin(other) + " at " +
                              Describe(cell));
    }

    void CheckOverlaps(size_t firstBlock) {
        KZArray<KZVector3> voxels;
        for (size_t i = firstBlock; i < mWorld.mBlocks.size(); ++i) {
            const Block& block = *mWorld.mBlocks[i];
            // Roads neither claim cells nor clash here; CheckRoads tests their course instead.
            if (block.IsRoadBlock())
                continue;
            block.GetVoxelPositions(&voxels);
            for (const KZVector3& voxel : voxels) {
                const Cell cell = ToCell(block.GetPosition() + voxel * cVoxelSize);
                // The first block in a cell stays its owner, so later ones are reported against
                // it, and the order of mBlocks decides which is which.
                if (const auto [owner, isNew] = mOwners.try_emplace(cell, &block); !isNew)
                    ReportOverlap(block,
                                  firstBlock == 0 ? "this block" : "the second player's copy of this block",
                                  *owner->second, cell);
            }
        }
    }

    // A road may run over floor, which is how its ends join the floor, but through nothing else.
    void CheckRoads() {
        constexpr f32 cStep = 5.0f, cHalfWidth = 25.0f;
        for (const RoadBlock* block : mWorld.mRoadBlocks) {
            for (RoadEdge* edge : block->GetRoadEdges()) {
                // An edge is tested only from its first block, so that it is not tested again from
                // its other end.
                if (edge->GetFirstBlock() != block)
                    continue;
                edge->UpdatePath();
                if (edge->GetLength() <= 0.0f)
                    Report(*edge->GetSecondBlock(),
                           "the road has no room between this point and the one before");
                // Samples lie in the middle of each step: a length of 12 gives 2.5 and 7.5. An
                // edge without length gives none.
                for (f32 distance = cStep / 2; distance < edge->GetLength(); distance += cStep) {
                    const RoadFrame frame = edge->EvaluatePath(distance);
                    for (const f32 side : {-cHalfWidth, 0.0f, cHalfWidth}) {
                        // One unit up takes the sample off the border between two cells, where a
                        // rounding error could pick the cell below the road.
                        const Cell cell = ToCell(frame.mPosition + frame.mSide * side + KZVector3(0, 0, 1));
                        if (const auto owner = mOwners.find(cell);
                            owner != mOwners.end() && !owner->second->IsWalkable())
                            ReportOverlap(*block, "the road from this point", *owner->second, cell);
                    }
                }
            }
        }
    }

    void CheckSpawnNames() {
        std::map<KZString, const Block*> spawns;
        for (const SpawnBlock* spawn : mWorld.mSpawnBlocks) {
            // The first spawn point of a name stays in the map, so a third one is also reported
            // against the first. Unnamed ones may repeat.
            const auto [first, isNew] = spawns.try_emplace(spawn->GetName(), spawn);
            if (!isNew && !spawn->GetName().IsEmpty())
                Report(*spawn, "the spawn point of " + GetOrigin(*first->second) + " has this name already");
        }
    }

    // An entry that only a transformation connects is fine, so the transformations are played one after the other.
    void CheckRoutes() {
        // Missions use the first two housings, under these names.
        for (size_t i = 0; i < mWorld.mHousingBlocks.size(); ++i)
            mWorld.mHousingBlocks[i]->SetName(i < 2 ? KZFormat("PowerCoreHousing%02zu", i + 1) : KZString());
        // A spawn point stays in here until some state of the level gives it its routes. The text
        // is the latest reason why it has none.
        std::map<u32, const char*> problems; // by the spawn point's index
        for (const SpawnBlock* spawn : mWorld.mSpawnBlocks) {
            if (spawn->GetName().IsEmpty()) // It is for flying mobs.
                continue;
            if (spawn->mIsEntry)
                problems[spawn->mEditorIndex] = "this entry has no route to a housing";
            else if (spawn->mIsExit)
                problems[spawn->mEditorIndex] = "this exit has no route to a housing";
        }

        // The first search sees the level before any transformation. In the loop, blocks without a
        // keyframe of that name stay where the previous one left them.
        FindRoutes(&problems);
        for (const BlockTransformEditorData& transformation : mWorld.mBlockTransformEditorData) {
            for (Block* block : mWorld.mBlocks) {
                if (const i32 index = block->FindBlockTransform(transformation.mName); index >= 0)
                    block->MoveTo(block->mTransforms[index].mTargetPosition);
            }
            FindRoutes(&problems);
        }
        // Goes through the spawn points rather than the map, so that reports follow the order of
        // mSpawnBlocks.
        for (const SpawnBlock* spawn : mWorld.mSpawnBlocks) {
            if (const auto problem = problems.find(spawn->mEditorIndex); problem != problems.end())
                Report(*spawn, problem->second, !spawn->mIsEntry); // The mission need not use an exit.
        }
    }

    // Takes the spawn points that have their routes now out of the list.
    void FindRoutes(std::map<u32, const char*>* problems) {
        if (problems->empty())
            return;
        // The graphs are built anew on each call, because blocks have moved since the last one.
        LevelPaths paths;
        paths.CreatePathGraph(mWorld.mBlocks);
        paths.CreateEndpointGraphs();
        const KZArray<PathEndpoint>& endpoints = paths.GetEndpoints();
        for (const PathEndpoint& housing : endpoints) {
            if (housing.mKind != PathEndpoint::Kind::Housing)
                continue;
            const bool hasExit = std::ranges::any_of(endpoints, [&](const PathEndpoint& exit) {
                return exit.mKind == PathEndpoint::Kind::Exit &&
                       LevelPaths::HasRoute(housing.mPosition, exit.mName);
            });
            for (auto entry = problems->begin(); entry != problems->end();) {
                const bool arrives =
                    LevelPaths::HasRoute(mWorld.mBlocks[entry->first]->GetPosition(), housing.mName);
                if (arrives)
                    entry->second = "this entry leads to a housing from which there is no route to an exit";
                // Both halves of the way must exist in the same state and through the same
                // housing. Erasing returns the next element, which keeps the loop's iterator
                // valid.
                entry = arrives && hasExit ? problems->erase(entry) : std::next(entry);
            }
        }
    }

    const std::string& mFileName;
    GameWorld& mWorld;
    const std::vector<u32>& mBlockLines;
    const size_t mNumBlocks; // without the second player's copies
    // Filled by CheckOverlaps and read by CheckRoads, so the order of the two in Run matters.
    std::unordered_map<Cell, const Block*, CellHash> mOwners;
    std::set<std::pair<std::string, std::string>> mReportedPairs;
    std::vector<std::string> mErrors;
    std::vector<std::string>& mWarnings;
};

} // namespace

// The checker keeps references to the arguments, which is fine as it lives only for this call.
// Warnings are added to what the list already holds.
std::vector<std::string> CheckLevel(const std::string& fileName, GameWorld* world,
                                    const std::vector<u32>& blockLines, std::vector<std::string>* warnings) {
    return Checker(fileName, world, blockLines, warnings).Run();
}
