#include "game/gameclasses.h"
#include "tests/game/core/world/maps.h"

#include <gmock/gmock.h>

#include <set>

namespace {

// No file stores these classes and nothing creates them by name. Their rows in the table keep their hashes reserved.
const std::set<std::string_view> cClassesWithoutFactory = {
    // KZDebugPrimitiveDrawable draws all these shapes.
    "KZDebugPrimitiveMesh", "KZDebugPrimitiveLines", "KZDebugPrimitiveQuads", "KZDebugPrimitiveTriangles",
    "KZDebugPrimitiveBox", "KZDebugPrimitiveSphere",
    // The light drawables hold their meshes themselves.
    "KZPointLightMesh", "KZDirectionalLightMesh", "KZSpotLightMesh",
    // GameGraphicsManager makes these passes of the general ones and their settings.
    "KZRenderPassDepthNormal", "RenderPassSolidGeometry", "RenderPassGBufferAccumulation",
    "RenderPassPostProcessGBufferFog",
    // KZUIManagerScaleform is the only user-interface manager.
    "KZUIManager",
    // Only the subclasses of these can do anything.
    "KZLightObject", "KZGraphicsAsset",
    // These belong to other platforms and to features that the game does not have.
    "KZPS4NetGameSearch", "KZPS4NetLobbies", "KZXboxOneGameSearch", "KZXboxOneLiveLobbies",
    "KZSteeringBoidSettings", "HavokPhysicsUpdateObject"};

TEST(ClassRegistry, CreatesEveryClassThatIsNotAbstract) {
    InstallGameFactories();
    const QuietLog quiet;
    for (const KZClassType& type : KZClassTypes::sRecords) {
        SCOPED_TRACE(type.mName);
        const PlainWorld world;
        EXPECT_EQ(KZClassTypes::FindByName(type.mName), &type);
        EXPECT_EQ(KZClassTypes::FindByTypeHash(type.mTypeHash), &type);
        const bool isCreatable = !type.mIsAbstract && !cClassesWithoutFactory.contains(type.mName);
        EXPECT_EQ(type.mFactory != nullptr, isCreatable);
        if (!type.mFactory)
            continue;
        const std::unique_ptr<KZTypedClass> object(type.NewInstance());
        EXPECT_EQ(object->GetClassType(), &type);
        for (const KZClassType& other : KZClassTypes::sRecords)
            EXPECT_EQ(object->IsA(other.mTypeHash),
                      KZClassTypes::IsDerivedFrom(type.mTypeHash, other.mTypeHash));
    }
}

} // namespace
