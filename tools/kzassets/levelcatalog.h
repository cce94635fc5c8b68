#pragma once

// What a level may name: block types with their models, and other assets. It reads their sources, not their
// compiled forms, so levels can be built in any order with the rest. It records each as an input or a dependency of
// the level. An unknown name throws a modelmaker::Mistake.

#include "engine/fileio/kzrecord.h"
#include "engine/math/kzvector.h"
#include "tools/kzassets/compilers.h"
#include "tools/modelmaker/source.h"

#include <map>
#include <set>

struct BlockDescription;

class LevelCatalog {
public:
    LevelCatalog(const std::filesystem::path& contentFolder, CompiledAsset* level)
        : mContentFolder(contentFolder), mpLevel(level) {}
    LevelCatalog(const LevelCatalog&) = delete;
    ~LevelCatalog();

    bool HasAsset(const std::string& name) const { return !FindSource(name).empty(); }
    // Makes the asset a dependency, so that the game loads it with the level.
    void UseAsset(const std::string& name, u32 line);
    // Notes a named event that the level triggers.
    void UseEvent(const std::string& name, u32 line);
    // Registers the type with gBlockContent. A bare name such as "pad" stands for "Blocks/pad.block".
    BlockDescription* UseBlockType(const std::string& name, u32 line);

    // The catalogue owns the record. If a line is given, the assets that the record names become dependencies.
    template <class T>
    T* GetRecord(const std::string& name, u32 line = 0) {
        return static_cast<T*>(GetRecord(name, T::ClassType(), line));
    }

    // Returns the position of a bone in the rest pose of the block's model.
    KZVector3 GetBonePosition(const BlockDescription* type, const std::string& bone);
    // The name may leave out ".materials".
    u32 GetMaterialIndex(const BlockDescription* type, const std::string& name);

private:
    // Returns an empty path if no source produces the asset.
    std::filesystem::path FindSource(std::string name) const;
    std::filesystem::path GetSource(const std::string& name) const;
    KZSerializable* GetRecord(const std::string& name, const KZClassType* type, u32 line);
    std::map<std::string, KZVector3> ReadBones(const std::string& modelName);

    const std::filesystem::path mContentFolder;
    CompiledAsset* const mpLevel;
    std::set<std::string> mUsedAssets;
    std::map<std::string, KZSerializable*> mRecords;
    std::map<std::string, std::map<std::string, KZVector3>> mBones; // by model
};
