/*
 * Starts OpenGL on a surface and creates resources once their descriptions have passed the checks
 * here. Create makes the surface current before anything asks the driver a question, then builds
 * the immediate context and the first back buffer. Resources that need it receive the same
 * mGarbage object as the immediate context, whose CollectGarbage runs at the start of each
 * Present. Requests that fail a check give null, so callers have to test what they get.
 */
#include "host/graphics/device.h"

#include "host/graphics/glformat.h"
#include "host/graphics/immediatecontext.h"
#include "host/graphics/shadercode.h"

#include <epoxy/gl.h>
#include <malloc.h>
#include <unistd.h>

#include <algorithm>
#include <bit>
#include <cstring>

#ifdef __SANITIZE_THREAD__
// The driver is built without the thread sanitizer, which therefore cannot see how its threads synchronise.
extern "C" const char* __tsan_default_suppressions() {
    // The sanitizer's runtime looks this function up by its exact name, so the name and the C
    // linkage must stay. Each line suppresses races whose stack contains the given library.
    return "race:swrast_dri.so\n"
           "race:libgallium\n"
           "race:libEGL_mesa.so\n";
}
#endif

namespace host::graphics {

static void OnDebugMessage(GLenum, GLenum type, GLuint, GLenum, GLsizei, const GLchar* text,
                           const void* handler) {
    // The last parameter is the pointer that Create registered, cast back to a function. It is not
    // null, because Create installs this callback only if there is a handler. Other kinds of
    // message, such as performance hints, are dropped.
    if (type == GL_DEBUG_TYPE_ERROR || type == GL_DEBUG_TYPE_UNDEFINED_BEHAVIOR)
        reinterpret_cast<void (*)(const char*)>(const_cast<void*>(handler))(text);
}

static AdapterDescription DescribeAdapter() {
    static constexpr struct {
        const char* name;
        u32 vendor;
    } cVendors[] = {{"NVIDIA", 0x10DE}, {"AMD", 0x1002}, {"ATI", 0x1002}, {"Intel", 0x8086}};

    AdapterDescription adapter;
    adapter.name = reinterpret_cast<const char*>(glGetString(GL_RENDERER));
    const std::string vendor = reinterpret_cast<const char*>(glGetString(GL_VENDOR));
    // The first match wins, and without one the number stays 0. The search must respect case:
    // otherwise "ATI" would match inside "Intel Corporation" before Intel is tried.
    for (const auto& [name, number] : cVendors)
        if (!adapter.vendor &&
            (vendor.find(name) != std::string::npos || adapter.name.find(name) != std::string::npos))
            adapter.vendor = number;
    // The extension reports kilobytes. On drivers without it the amount stays 0.
    if (epoxy_has_gl_extension("GL_NVX_gpu_memory_info")) {
        GLint kilobytes = 0;
        glGetIntegerv(GL_GPU_MEMORY_INFO_DEDICATED_VIDMEM_NVX, &kilobytes);
        adapter.dedicatedVideoMemory = u64(kilobytes) * 1024;
    }
    adapter.sharedSystemMemory = u64(sysconf(_SC_PHYS_PAGES)) * sysconf(_SC_PAGESIZE);
    return adapter;
}

std::unique_ptr<Device> Device::Create(std::unique_ptr<Surface> surface, const DeviceOptions& options,
                                       std::string* error) {
    // epoxy_gl_version asks the current context, so this has to come first.
    if (!surface->MakeCurrent(options.debug, error))
        return nullptr;
    // The version is ten times the major number plus the minor one. For 33 the message says 3.3,
    // the first three characters of "3.300000".
    if (epoxy_gl_version() < 45) {
        *error = "the driver has only OpenGL " + std::to_string(epoxy_gl_version() / 10.0).substr(0, 3);
        return nullptr;
    }
    if (options.debug && options.onMessage) {
        glEnable(GL_DEBUG_OUTPUT);
        // Synchronous output calls the handler inside the OpenGL call that caused the message, so
        // a breakpoint there shows the culprit.
        glEnable(GL_DEBUG_OUTPUT_SYNCHRONOUS);
        glDebugMessageCallback(OnDebugMessage, reinterpret_cast<const void*>(options.onMessage));
    }
    // A software renderer allocates and frees megabytes in each frame. If they went back to the system, each frame
    // would fault them in again.
    constexpr int cKeptBytes = 32 << 20;
    // These settings apply to the whole process. Blocks below 32 MiB come from the heap, and the
    // heap's free end is returned only when it exceeds 64 MiB.
    mallopt(M_TRIM_THRESHOLD, 2 * cKeptBytes);
    mallopt(M_MMAP_THRESHOLD, cKeptBytes);
    // The constructor is private, so std::make_unique cannot call it.
    std::unique_ptr<Device> device(new Device);
    device->mSurface = std::move(surface);
    // This must exist before the immediate context and the back buffer's texture, which both
    // receive it.
    device->mGarbage = std::make_shared<Garbage>();
    device->mContext = std::make_unique<ImmediateContext>(device->mGarbage, options.onMessage);
    device->mAdapter = DescribeAdapter();
    device->ResizeBackBuffer(options.width, options.height);
    return device;
}

// Defined here because the header only declares ImmediateContext, and deleting it needs the full
// type. Members are destroyed in reverse order, so the surface goes last, after the back buffer
// and the context.
Device::~Device() = default;

Context& Device::GetImmediateContext() {
    return *mContext;
}

BufferRef Device::CreateBuffer(const BufferDescription& description, const void* data) {
    return description.size ? std::make_shared<Buffer>(description, data, mGarbage) : nullptr;
}

TextureRef Device::CreateTexture(const TextureDescription& description, std::vector<u8> data) {
    // Every OpenGL 4.5 driver supports these sizes, and none of our textures needs more.
    constexpr u32 cMaxSize = 16384;
    constexpr u32 cMaxVolumeSize = 2048;
    constexpr u32 cMaxLayers = 2048;
    TextureDescription full = description;
    const u32 largest = std::max({full.width, full.height, full.depth});
    const bool isVolume = full.kind == TextureKind::Volume;
    // This is the length of a full chain down to one pixel. A largest side of 256 gives 9 levels,
    // and one of 1280 gives 11. A requested count of 0 means the full chain.
    const u32 mostMips = static_cast<u32>(std::bit_width(largest));
    if (full.mips == 0)
        full.mips = mostMips;
    const GlFormat* format = FindGlFormat(full.format);
    if (!format || !full.width || !full.height || !full.depth || !full.layers || full.mips > mostMips ||
        largest > (isVolume ? cMaxVolumeSize : cMaxSize) || full.layers > cMaxLayers)
        return nullptr;
    // OpenGL supports compressed volume textures only in the newest formats.
    if (isVolume ? full.layers != 1 || (format->isCompressed && full.format < Format::BC6H_UF16)
                 : full.depth != 1)
        return nullptr;
    // A cube is stored as six square layers, one for each face.
    if (full.kind == TextureKind::Cube && (full.layers != 6 || full.width != full.height))
        return nullptr;
    return std::make_shared<Texture>(full, std::move(data), mGarbage);
}

TextureViewRef Device::CreateView(const TextureRef& texture, Format format, u32 mips) {
    // A view reinterprets the stored bits, so both formats need blocks of the same size and must
    // agree on compression and on being depth formats. The texture's own format is known to exist,
    // because CreateTexture refuses those that FindGlFormat does not find.
    const GlFormat* seen = FindGlFormat(format);
    const GlFormat* stored = FindGlFormat(texture->GetDescription().format);
    if (!seen || mips == 0 || seen->blockBytes != stored->blockBytes ||
        seen->isCompressed != stored->isCompressed || IsDepth(format) != IsDepth(stored->format))
        return nullptr;
    return std::make_shared<TextureView>(texture, format, mips);
}

SamplerRef Device::CreateSampler(const SamplerDescription& description) {
    return std::make_shared<Sampler>(description, mGarbage);
}

ShaderRef Device::CreateShader(ShaderStage stage, std::span<const u8> bytes) {
    std::optional<ShaderCode> code = ReadShaderCode(bytes);
    // Valid code for a different stage is refused as well.
    if (!code || code->stage != stage)
        return nullptr;
    return std::make_shared<Shader>(stage, std::move(code->text), std::move(code->inputs), mGarbage);
}

InputLayoutRef Device::CreateInputLayout(std::vector<InputElement> elements, const Shader& vertexShader) {
    // Semantics are compared without regard to case, together with their index. Elements that the
    // shader does not use are accepted.
    for (const ShaderInput& input : vertexShader.GetInputs()) {
        const bool isGiven = std::ranges::any_of(elements, [&](const InputElement& element) {
            return strcasecmp(element.semantic.c_str(), input.semantic.c_str()) == 0 &&
                   element.index == input.index;
        });
        if (!isGiven)
            return nullptr;
    }
    return std::make_shared<InputLayout>(std::move(elements), mGarbage);
}

void Device::ResizeBackBuffer(u32 width, u32 height) {
    // CreateTexture refuses empty sizes, so a window of size 0 still gets a back buffer of one
    // pixel. A side above 16384 leaves the back buffer null.
    const TextureRef texture = CreateTexture(
        {.format = Format::R8G8B8A8_UNORM, .width = std::max(width, 1u), .height = std::max(height, 1u)});
    mBackBuffer = texture ? CreateView(texture, Format::R8G8B8A8_UNORM) : nullptr;
}

bool Device::Present(u32 interval) {
    // This runs before the visibility test, so it also happens in each Present while the window is
    // hidden.
    mContext->CollectGarbage();
    if (!mSurface->IsVisible())
        return false;
    u32 width = 0;
    u32 height = 0;
    // Without a size the copy is skipped, but the buffers are still swapped.
    if (mSurface->GetSize(&width, &height))
        mContext->CopyToDisplay(mBackBuffer, width, height);
    mSurface->Swap(interval);
    return true;
}

std::vector<u8> Device::ReadTexture(const TextureRef& texture, Format format) {
    return mContext->ReadTexture(texture, format);
}

bool Device::SupportsDepthBounds() const {
    return epoxy_has_gl_extension("GL_EXT_depth_bounds_test");
}

bool Device::SupportsStructuredBuffers() const {
    // The vertex stage is the one to ask, because OpenGL 4.5 allows a driver to offer no storage
    // blocks there.
    GLint count = 0;
    glGetIntegerv(GL_MAX_VERTEX_SHADER_STORAGE_BLOCKS, &count);
    return count > 0;
}

} // namespace host::graphics
