// The lines of a level that are about the world as a whole.

#include "tools/kzassets/levelreader.h"

#include "game/core/blocks/block.h"
#include "game/core/world/gameworld.h"

#include <algorithm>
#include <charconv>

using modelmaker::Line;
using modelmaker::Mistake;

namespace {

// A keyword, and the function that reads the values after it.
using Option = std::pair<std::string_view, std::function<void()>>;

void ReadOptions(Line& line, std::initializer_list<Option> options) {
    while (!line.IsAtEnd()) {
        const std::string word = line.Word("");
        const auto option = std::ranges::find(options, word, &Option::first);
        if (option != options.end()) {
            option->second();
            continue;
        }
        std::string known;
        for (const Option& other : options)
            known.append(known.empty() ? "" : ", ").append(other.first);
        throw Mistake{"\"" + word + "\" is unknown here; this line takes " + known};
    }
}

class SettingsReader {
public:
    SettingsReader(Line& line, GameWorld* world, LevelCatalog& catalog)
        : mLine(line), mWorld(*world), mCatalog(catalog) {}

    bool Read(const std::string& word) {
        if (word == "sun")
            ReadSun();
        else if (word == "ambient")
            ReadAmbientLight();
        else if (word == "fog")
            ReadFog();
        else if (word == "bloom")
            ReadBloom();
        else if (word == "occlusion")
            ReadOcclusion();
        else if (word == "sky")
            ReadSky();
        else if (word == "reflection")
            mWorld.SetReflectionMapTexture(AssetName());
        else if (word == "grading")
            mWorld.SetLUTTexture(AssetName());
        else if (word == "water")
            ReadWater();
        else if (word == "terrain")
            ReadTerrain();
        else if (word == "camera")
            ReadCamera();
        else if (word == "inset")
            ReadInset();
        else
            return false;
        return true;
    }

private:
    Option Number(const char* word, f32* target) {
        return {word, [=, this] { *target = mLine.Number(word); }};
    }
    Option Color(const char* word, KZColor* target) {
        return {word, [=, this] { *target = ReadColor(mLine); }};
    }
    Option Point(const char* word, KZVector3* target, f32 scale = 1.0f) {
        return {word, [=, this] { *target = ReadPoint(mLine) * scale; }};
    }
    KZString AssetName() {
        const std::string name = mLine.Word("the name of an asset");
        mCatalog.UseAsset(name, mLine.GetNumber());
        return name.c_str();
    }

    void ReadSun() {
        KZDirectionalLightSettings& sun = mWorld.mDirectionalLightSettings;
        // The stored angle about z is that of the place where the light comes from, counted from +Y.
        ReadOptions(mLine, {Color("color", &sun.mColor), Number("intensity", &sun.mIntensity),
                            Number("height", &sun.mDirection.x), Number("from", &sun.mDirection.z)});
        sun.mShadowCasterDirection = sun.mDirection;
    }

    void ReadAmbientLight() {
        KZAmbientLightSettings& ambient = mWorld.mAmbientLightSettings;
        const auto part = [this](const char* word, KZColor* color, f32* intensity) -> Option {
            return {word, [=, this] {
                        *color = ReadColor(mLine);
                        *intensity = mLine.Number("the intensity");
                    }};
        };
        ReadOptions(mLine, {part("sky", &ambient.mSkyColor, &ambient.mSkyColorIntensity),
                            part("horizon", &ambient.mHorizonColor, &ambient.mHorizonColorIntensity),
                            part("ground", &ambient.mGroundColor, &ambient.mGroundColorIntensity)});
    }

    void ReadFog() {
        KZGBufferFogSettings& fog = mWorld.mFogSettings;
        fog.mFogEnabled = true;
        ReadOptions(mLine, {Color("color", &fog.mColor), Number("density", &fog.mDensity),
                            Number("base", &fog.mBaseZ), Number("falloff", &fog.mHeightFalloff)});
    }

    void ReadBloom() {
        KZBloomSettings& bloom = mWorld.mBloomSettings;
        ReadOptions(mLine, {{"off", [&] { bloom.mBloomEnabled = false; }},
                            Number("threshold", &bloom.mThreshold),
                            Number("scale", &bloom.mScale),
                            Number("low", &bloom.mLowScale),
                            Number("high", &bloom.mHighScale),
                            Number("exposure", &bloom.mExposure)});
    }

    void ReadOcclusion() {
        KZAmbientOcclusionSettings& occlusion = mWorld.mAmbientOcclusionSettings;
        ReadOptions(mLine, {Number("radius", &occlusion.mRadius), Number("strength", &occlusion.mStrength),
                            Number("threshold", &occlusion.mThreshold)});
    }

    void ReadSky() {
        mWorld.SetSkyboxTexture(AssetName());
        KZVector3 orientation;
        ReadOptions(mLine,
                    {Number("turn", &orientation.z), Number("spin", &mWorld.mSkyboxRotationIncrements.z)});
        mWorld.SetSkyboxOrientation(orientation);
    }

    void ReadWater() {
        mWorld.mWaterEnabled = true;
        ReadOptions(mLine,
                    {Number("height", &mWorld.mWaterHeight), Color("color", &mWorld.mWaterSurfaceColor)});
    }

    void ReadTerrain() {
        mWorld.SetBiomeDescriptionName(AssetName());
        ReadOptions(mLine, {Point("at", &mWorld.mTerrainOffset, cVoxelSize),
                            Number("turn", &mWorld.mTerrainRotation)});
    }

    void ReadCamera() {
        CameraActionSettings& camera = mWorld.mCameraActionSettings;
        const auto zoom = [this](const char* word, CameraZoomSettings* settings) -> Option {
            return {word, [=, this] {
                        settings->mCameraHeight = mLine.Number("the height");
                        settings->mFOV = mLine.Number("the field of view");
                        settings->mPitch = mLine.Number("the pitch");
                        CheckZoom(*settings);
                    }};
        };
        const auto readBounds = [&] {
            for (f32* bound :
                 {&camera.mMinXBound, &camera.mMinYBound, &camera.mMaxXBound, &camera.mMaxYBound})
                *bound = mLine.Number("a corner of the bounds") * cVoxelSize;
        };
        const auto readExtent = [&] {
            for (KZVector3* corner : {&mWorld.mMinCameraExtent, &mWorld.mMaxCameraExtent}) {
                const modelmaker::Float4 point = mLine.Point("a corner of the extent");
                *corner = KZVector3(point[0], point[1], point[2]) * cVoxelSize;
            }
        };
        const auto readAngles = [&] {
            camera.mRotateAngles = {mLine.Number("an angle")};
            while (mLine.IsNextNumber())
                camera.mRotateAngles.push_back(mLine.Number("an angle"));
        };
        ReadOptions(mLine, {Point("start", &camera.mInitialCameraPosition),
                            {"bounds", readBounds},
                            {"extent", readExtent},
                            {"angles", readAngles},
                            zoom("near", &camera.mMaxZoomInSettings),
                            zoom("middle", &camera.mIntermediateZoomSettings),
                            zoom("far", &camera.mMaxZoomOutSettings)});
    }

    void ReadInset() {
        const std::string player = mLine.Word("host or client");
        if (player != "host" && player != "client")
            throw Mistake{"an inset is that of the host or of the client"};
        KZVector3 eye, target;
        ReadOptions(mLine, {Point("at", &eye, cVoxelSize), Point("facing", &target, cVoxelSize)});
        const KZVector3 right = (target - eye).Cross(KZVector3::cUnitZ).GetNormalized();
        if (right == KZVector3::cZero)
            throw Mistake{"an inset cannot look straight up or down"};
        CameraActionSettings& camera = mWorld.mCameraActionSettings;
        const bool isHost = player == "host";
        (isHost ? camera.mHostPIPCameraPosition : camera.mClientPIPCameraPosition) = eye;
        (isHost ? camera.mHostPIPCameraForward : camera.mClientPIPCameraForward) =
            (target - eye).GetNormalized();
        (isHost ? camera.mHostPIPCameraRight : camera.mClientPIPCameraRight) = right;
    }

    Line& mLine;
    GameWorld& mWorld;
    LevelCatalog& mCatalog;
};

} // namespace

void CheckZoom(const CameraZoomSettings& zoom) {
    const auto isAcute = [](f32 angle) { return angle > 0.0f && angle < 90.0f; };
    if (!isAcute(zoom.mFOV) || !isAcute(zoom.mPitch))
        throw Mistake{"the camera's field of view and its pitch must lie between 0 and 90 degrees"};
}

KZColor ReadColor(Line& line) {
    const std::string word = line.Word("a colour such as D9C8A5");
    u32 rgb = 0;
    const char* end = word.data() + word.size();
    if (word.size() != 6 || std::from_chars(word.data(), end, rgb, 16).ptr != end)
        throw Mistake{"a colour has six hexadecimal digits, such as D9C8A5, not \"" + word + "\""};
    return KZColor::FromARGB(0xFF000000 | rgb);
}

KZVector3 ReadPoint(Line& line) {
    const f32 x = line.Number("x"), y = line.Number("y");
    return {x, y, line.IsNextNumber() ? line.Number("z") : 0.0f};
}

bool ReadWorldSetting(const std::string& word, Line& line, GameWorld* world, LevelCatalog& catalog) {
    return SettingsReader(line, world, catalog).Read(word);
}
