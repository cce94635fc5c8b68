#include "engine/graphics/device/kzgraphicsdevice.h"

#include "engine/fileio/kzfile.h"
#include "engine/graphics/effectsframework/kzeffect.h"
#include "engine/threads/kzjobqueue.h"
#include "engine/utilities/debug/kzlog.h"
#include "engine/utilities/kzbuild.h"
#include "engine/utilities/kzcommandlineargs.h"
#include "host/graphics/image.h"

#include <algorithm>
#include <ctime>

using namespace host::graphics;

KZGraphicsDevice* gpGraphicsDevice = nullptr;

KZGraphicsDevice* KZGraphicsDevice::Create() {
    KZ_ASSERT(!gpGraphicsDevice, "There is a graphics device already!");
    return gpGraphicsDevice = new KZGraphicsDevice;
}

KZGraphicsDevice::~KZGraphicsDevice() {
    if (gpGraphicsDevice == this)
        gpGraphicsDevice = nullptr;
}

Device* KZGraphicsDevice::GetHostDevice() {
    Device* device = gpGraphicsDevice ? gpGraphicsDevice->mpDevice.get() : nullptr;
    KZ_ASSERT(device, "We don't have a valid device yet!");
    return device;
}

void KZGraphicsDevice::CheckRenderThread(const char* operation) {
    // Tools and tests draw without a job queue.
    KZ_ASSERT(!gpJobQueue || KZJobQueue::GetCurrentThreadIndex() == KZJobQueue::GetRenderThreadIndex(),
              "%s must be called in the Render thread!", operation);
}

void KZGraphicsDevice::SetWindow(const KZWindowRecord& window, KZWindowRecord* record) {
    *record = window;
    mpWindow = record;
}

static void OnDeviceMessage(const char* text) {
    KZLogPrintf(KZLogCategory::Graphics, KZLogLevel::Error, "%s", text);
}

void KZGraphicsDevice::RenderThreadInitialize() {
    CheckRenderThread("KZGraphicsDevice::RenderThreadInitialize");
    mIsReady = false;
    mDefaultDepthStencil = nullptr;
    mDefaultDepthStencilView = nullptr;
    mpDevice = nullptr;

    DeviceOptions options;
    options.width = mpWindow->mWidth;
    options.height = mpWindow->mHeight;
    options.debug = gpCommandLineArgs->IsSpecified(KZOption::DebugDX);
    options.onMessage = OnDeviceMessage;
    std::string error;
    mpDevice =
        Device::Create(mpWindow->mpWindow ? CreateWindowSurface(mpWindow->mpWindow) : CreateHiddenSurface(),
                       options, &error);
    if (!KZ_ASSERT(mpDevice, "Failed to create a device and swap chain: %s", error.c_str()))
        return;
    KZLogPrintf(KZLogCategory::Graphics, KZLogLevel::Info, "Drawing with %s",
                mpDevice->GetAdapter().name.c_str());

    CreateDefaultDepthStencil();
    mPresentInterval = gpCommandLineArgs->GetBool(KZOption::VSync)
                           ? static_cast<u32>(std::max(gpCommandLineArgs->GetInt(KZOption::FpsLock), 0))
                           : 0;
    mSupportsDepthBounds = mpDevice->SupportsDepthBounds();
    mSupportsStructuredBuffers = !gpCommandLineArgs->IsSpecified(KZOption::DisableStructuredBuffers) &&
                                 mpDevice->SupportsStructuredBuffers();
    mIsReady = true;
}

void KZGraphicsDevice::CreateDefaultDepthStencil() {
    mDefaultDepthStencil = KZRef<KZTexture>::Adopt(CreateTexture(KZTextureType::RenderTarget));
    mDefaultDepthStencil->Create2D(std::max(mpWindow->mWidth, 1u), std::max(mpWindow->mHeight, 1u),
                                   KZTextureFormat::Depth24Stencil8, 0, 1, "DefaultRenderTargetDepthStencil");
    mDefaultDepthStencilView = mDefaultDepthStencil->GetHostView();
}

void KZGraphicsDevice::DisplaySizeChanged() {
    CheckRenderThread("KZGraphicsDevice::DisplaySizeChanged");
    if (!mpDevice)
        return;
    if (mpImmediateContext)
        mpImmediateContext->Reset();
    mpDevice->ResizeBackBuffer(mpWindow->mWidth, mpWindow->mHeight);
    CreateDefaultDepthStencil();
}

bool KZGraphicsDevice::CanRender() {
    return mpDevice && mpDevice->IsVisible();
}

void KZGraphicsDevice::Present() {
    if (mpDevice)
        mpDevice->Present(mPresentInterval);
}

KZEffect* KZGraphicsDevice::CreateEffect() {
    return new KZEffect;
}

KZGraphicsBuffer* KZGraphicsDevice::CreateGraphicsBuffer() {
    return new KZGraphicsBuffer;
}

KZTexture* KZGraphicsDevice::CreateTexture(KZTextureType type) {
    return new KZTexture(type);
}

KZRenderTargetSet* KZGraphicsDevice::CreateRenderTargetSet() {
    return new KZRenderTargetSet;
}

KZShader* KZGraphicsDevice::CreateShader() {
    return new KZShader;
}

KZVertexDeclaration* KZGraphicsDevice::CreateVertexDeclaration() {
    return new KZVertexDeclaration;
}

KZTexture* KZGraphicsDevice::CreateTextureArray(const KZArray<KZTexture*>& textures,
                                                KZGraphicsDeviceContext* context) {
    return KZTexture::CreateTextureArray(textures, context ? context : mpImmediateContext);
}

KZGraphicsDeviceContext* KZGraphicsDevice::CreateDeviceContext(bool immediate) {
    if (!GetHostDevice())
        return nullptr;
    auto* context = new KZGraphicsDeviceContext(this, immediate);
    if (immediate)
        mpImmediateContext = context;
    return context;
}

void KZGraphicsDevice::GetDisplayModes(KZArray<KZDisplayMode>* modes) const {
    if (!mpDevice)
        return;
    for (const auto& [width, height] : mpDevice->GetDisplayModes())
        if (std::ranges::find(*modes, KZDisplayMode{width, height}) == modes->end())
            modes->push_back({width, height});
}

void KZGraphicsDevice::TakeScreenshot(const KZString& prefix) {
    const std::time_t now = std::time(nullptr);
    std::tm date;
    localtime_r(&now, &date);
    const KZString name = prefix + KZFormat("%d-%02d-%02d_%s_.jpg", date.tm_year - 100, date.tm_mon + 1,
                                            date.tm_mday, cBuildNumber);
    const KZFileName file = KZFile::MakeUniqueFileName(name);
    const TextureRef& texture = GetBackBuffer()->GetTexture();
    const TextureDescription& description = texture->GetDescription();
    KZ_ASSERT(WriteImage(KZFile::GetNativeName(file), ImageFile::Jpeg, description.width, description.height,
                         mpDevice->ReadTexture(texture)),
              "Failed to save a screenshot to file (%s)", file.GetUtf8Ptr());
}

void KZGraphicsDevice::SaveTextureToFile(const KZTexture* texture, const KZString& name) {
    const TextureRef& resource = texture->GetHostTexture();
    if (!KZ_ASSERT(resource, "Failed to create a texture for a screenshot: %s", name.GetUtf8Ptr()))
        return;
    std::vector<u8> pixels = mpDevice->ReadTexture(resource);
    for (std::size_t i = 3; i < pixels.size(); i += 4)
        pixels[i] = 255;
    const KZFileName file = name + ".png";
    KZ_ASSERT(WriteImage(KZFile::GetNativeName(file), ImageFile::Png, resource->GetDescription().width,
                         resource->GetDescription().height, pixels),
              "Failed to save a screenshot to file (%s)", file.GetUtf8Ptr());
}

bool KZGraphicsDevice::SupportsStructuredBuffers(const KZString& shaderName, u32 featureFlags) const {
    if (!(featureFlags & cShaderUsesStructuredBuffers) || mSupportsStructuredBuffers)
        return true;
    KZLogPrintf(KZLogCategory::Graphics, KZLogLevel::Info, "%s uses %s which is not supported by this device",
                shaderName.GetUtf8Ptr(), "StructuredBuffer");
    return false;
}

// Returns the existing state object that equals the description, or creates one.
template <class State>
static std::shared_ptr<const State> Share(KZArray<std::shared_ptr<const State>>* states,
                                          const State& description) {
    for (const auto& state : *states)
        if (*state == description)
            return state;
    return states->emplace_back(std::make_shared<const State>(description));
}

void KZGraphicsDevice::RegisterRenderStateSet(KZRenderStateSet* states) {
    if (!KZ_ASSERT(states, "Null render states!"))
        return;
    KZScopedLock lock(mLock);
    states->mBlend = Share(&mBlendStates, states->GetBlend());
    states->mDepthStencil = Share(&mDepthStencilStates, states->GetDepthStencil());
    states->mRasterizer = Share(&mRasterizerStates, states->GetRasterizer());
}

void KZGraphicsDevice::RegisterTextureParameter(KZEffectTextureParameter* parameter) {
    if (!KZ_ASSERT(parameter, "Null texture parameter!"))
        return;
    Device* device = GetHostDevice();
    if (!device)
        return;
    const KZSamplerKey key = parameter->GetSamplerKey();
    KZScopedLock lock(mLock);
    std::erase_if(mSamplers, [](const auto& entry) { return entry.second.expired(); });
    for (const auto& [known, sampler] : mSamplers)
        if (known == key)
            parameter->mSampler = sampler.lock();
    if (parameter->mSampler)
        return;
    parameter->mSampler = device->CreateSampler(parameter->GetSamplerDescription());
    mSamplers.emplace_back(key, parameter->mSampler);
}
