/*
 * Gives each test a graphics device of its own and fails the test if an error was logged. SetUp
 * captures standard error before it creates the device, and TearDown ends the capture after
 * deleting it, so messages from both are covered. In between, a test typically loads an effect,
 * calls Begin, draws through Draw or Apply and looks at single pixels with Read.
 */
#pragma once

// Tests with a graphics device. It needs no display and draws into a back buffer of 64 x 64 pixels.

#include "engine/fileio/kzstream.h"
#include "engine/graphics/device/kzgraphicsdevice.h"
#include "engine/graphics/effectsframework/kzeffect.h"
#include "engine/graphics/effectsframework/kzshaderparameterbundle.h"
#include "engine/utilities/kzcommandlineargs.h"

#include <gmock/gmock.h>

struct Pixel {
    int r, g, b, a;

    // Allows for rounding, which differs between graphics drivers.
    bool operator==(const Pixel& other) const {
        // Channels may differ by 2, so 128 equals both 126 and 130, although these two are not
        // equal to each other.
        const auto isNear = [](int x, int y) { return std::abs(x - y) <= 2; };
        return isNear(r, other.r) && isNear(g, other.g) && isNear(b, other.b) && isNear(a, other.a);
    }
};
// Lets a failed expectation print the channels.
inline std::ostream& operator<<(std::ostream& out, const Pixel& p) {
    return out << p.r << ' ' << p.g << ' ' << p.b << ' ' << p.a;
}

class GraphicsTest : public testing::Test {
protected:
    static constexpr u32 cSize = 64;

    void SetUp() override {
        gpCommandLineArgs->SetSpecified(KZOption::DebugDX, true); // logs every invalid OpenGL call
        testing::internal::CaptureStderr();
        // The record is passed by address and tests resize the window through it, so it must live
        // as long as the device.
        KZGraphicsDevice::Create()->SetWindow({nullptr, cSize, cSize}, &mWindow);
        gpGraphicsDevice->RenderThreadInitialize();
        KZEffect::InitializeRegistries();
        mContext = Adopt(gpGraphicsDevice->CreateDeviceContext(true));
    }

    void TearDown() override {
        // The context is released while the device that created it still exists.
        mContext = nullptr;
        KZEffect::ShutdownRegistries();
        delete gpGraphicsDevice;
        const std::string reports = testing::internal::GetCapturedStderr();
        EXPECT_THAT(reports, testing::Not(testing::HasSubstr("ASSERT"))) << reports;
        EXPECT_THAT(reports, testing::Not(testing::HasSubstr("GL_"))) << reports;
    }

    template <class T>
    static KZRef<T> Adopt(T* object) {
        return KZRef<T>::Adopt(object);
    }

    static KZRef<KZEffect> LoadEffect(const std::vector<u8>& file) {
        auto effect = Adopt(gpGraphicsDevice->CreateEffect());
        KZStream stream;
        stream.AttachBuffer(file.data(), file.size());
        // A failed read is reported but does not end the test, so the effect is returned in either
        // case.
        EXPECT_TRUE(effect->Read("test.fx", &stream));
        return effect;
    }

    // Returns and forgets what has been logged so far. Call it after provoking an error, because errors in the log fail
    // the test.
    static std::string TakeReports() {
        std::string reports = testing::internal::GetCapturedStderr();
        // Only one capture of standard error can be active at a time, so the old one has to end
        // before this starts. Later messages are then checked as before.
        testing::internal::CaptureStderr();
        return reports;
    }

    // Starts drawing into the back buffer, which it clears, or into a target set, which it does not.
    void Begin(KZRenderTargetSet* targets = nullptr) {
        // The target is set first, because the clearing below works on the current one.
        mContext->SetRenderTargetSet(targets);
        const KZViewport whole;
        mContext->SetViewport(&whole);
        if (!targets)
            mContext->Clear(cClearColor | cClearDepth | cClearStencil, {0, 0, 0, 0}, 1, 0);
    }

    template <class Vertex>
    KZRef<KZGraphicsBuffer> MakeVertices(const std::vector<Vertex>& vertices) {
        auto buffer = Adopt(gpGraphicsDevice->CreateGraphicsBuffer());
        buffer->Initialize(KZGraphicsBufferKind::Vertex, static_cast<u32>(vertices.size() * sizeof(Vertex)),
                           sizeof(Vertex), vertices.data(), "test");
        return buffer;
    }

    // Runs the code once for each pass of the technique.
    template <class Code>
    void Apply(KZEffect* effect, const char* technique, Code&& code) {
        const u32 passes = effect->BeginTechnique(mContext, effect->FindTechnique(technique, true));
        for (u32 pass = 0; pass < passes; ++pass) {
            effect->BeginPass(mContext, pass);
            code();
            effect->EndPass(mContext);
        }
        effect->EndTechnique(mContext);
    }

    template <class Vertex>
    void Draw(KZEffect* effect, const char* technique, const std::vector<Vertex>& triangles) {
        // The size counts vertices, three to a triangle. The buffer is made once and kept until
        // all passes have been drawn.
        const KZRef<KZGraphicsBuffer> vertices = MakeVertices(triangles);
        Apply(effect, technique, [&] {
            mContext->SetPrimitiveType(KZPrimitiveType::TriangleList);
            mContext->SetVertexBuffer(vertices, 0);
            mContext->Draw(static_cast<u32>(triangles.size()), 0);
        });
    }

    static Pixel Read(const host::graphics::TextureRef& texture, u32 x, u32 y) {
        const std::vector<u8> pixels = gpGraphicsDevice->GetHostDevice()->ReadTexture(texture);
        // Rows follow each other without gaps, with four bytes to a pixel: in a texture 64 wide,
        // the pixel at x = 3, y = 2 starts at byte (2 * 64 + 3) * 4 = 524. Both coordinates must
        // lie within the texture.
        const u8* p = pixels.data() + (y * texture->GetDescription().width + x) * 4;
        return {p[0], p[1], p[2], p[3]};
    }
    static Pixel Read(u32 x, u32 y) { return Read(gpGraphicsDevice->GetBackBuffer()->GetTexture(), x, y); }

    KZWindowRecord mWindow;
    KZRef<KZGraphicsDeviceContext> mContext;
};
