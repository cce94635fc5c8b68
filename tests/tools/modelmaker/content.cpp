// The models of the game have the bones that it looks for, and no more than it can draw.

#include "host/models/models.h"
#include "tools/modelmaker/maker.h"

#include <gmock/gmock.h>

#include <map>

using namespace host::models;

TEST(ContentModels, HaveWhatTheGameLooksFor) {
    const std::map<std::string, std::vector<std::string>> wanted = {
        {"Towers", {"b_root", "yaw", "l_fire_1"}},
        {"Mobs", {"b_root", "l_hiteffect"}},
        {"Blocks/pad.model", {"l_buildpos"}},
        {"Blocks/boost.model", {"l_buildpos"}},
        {"Blocks/housing.model", {"l_buildpos", "l_core_01", "l_core_24"}},
    };
    const std::filesystem::path content = TEST_FOLDER "/../../../content";
    u32 count = 0;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(content)) {
        const std::filesystem::path& path = entry.path();
        if (path.extension() != ".model" && path.extension() != ".animation") {
            continue;
        }
        ++count;
        const modelmaker::MakeResult result = modelmaker::MakeModel(path);
        ASSERT_THAT(result.errors, testing::ElementsAre());
        GrannyFile* file = GrannyReadEntireFileFromMemory(result.bytes.size(), result.bytes.data());
        std::vector<std::string> bones;
        for (const GrannyBone& bone : file->info.skeletons[0]->bones) {
            bones.push_back(bone.name);
        }
        for (const GrannyMesh* mesh : file->info.models[0]->meshes) {
            EXPECT_LE(mesh->bones.size(), 40u) << path;
        }
        const std::string name = path.lexically_relative(content).string();
        for (const auto& [place, names] : wanted) {
            if (name.starts_with(place)) {
                EXPECT_THAT(bones, testing::IsSupersetOf(names)) << path;
            }
        }
        GrannyFreeFile(file);
    }
    EXPECT_GT(count, 0u);
}
