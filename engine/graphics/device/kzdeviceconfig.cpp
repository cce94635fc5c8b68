#include "engine/graphics/device/kzdeviceconfig.h"

#include "engine/fileio/kzstream.h"
#include "engine/graphics/device/kzgraphicsdevice.h"

#include <cpuid.h>
#include <unistd.h>

static constexpr u32 cTextBytes = 64;

// Do not change these keys, because other programs read the records.
static constexpr u8 cAdapterKey = 0x5B;
static constexpr u8 cProcessorKey = 0xA7;

static bool WriteScrambled(KZStream* stream, const char* text, u8 key) {
    u8 bytes[cTextBytes] = {};
    std::memcpy(bytes, text, strnlen(text, cTextBytes));
    for (u32 i = 0; i < cTextBytes; ++i)
        bytes[i] = static_cast<u8>(bytes[i] ^ (i + key));
    return stream->Write(bytes, sizeof bytes);
}

static KZString GetProcessorName() {
    constexpr u32 cFirstLeaf = 0x80000002;
    u32 text[13] = {};
    for (u32 i = 0; i < 3; ++i)
        __get_cpuid(cFirstLeaf + i, &text[i * 4], &text[i * 4 + 1], &text[i * 4 + 2], &text[i * 4 + 3]);
    return reinterpret_cast<const char*>(text);
}

bool KZWriteDeviceConfig(KZStream* stream) {
    constexpr u8 cVersion = 1;
    constexpr u64 cMebibyte = 1024 * 1024;
    host::graphics::AdapterDescription adapter;
    if (const host::graphics::Device* device = gpGraphicsDevice ? KZGraphicsDevice::GetHostDevice() : nullptr)
        adapter = device->GetAdapter();
    const u32 numbers[] = {
        static_cast<u32>(adapter.dedicatedVideoMemory / cMebibyte),
        static_cast<u32>(adapter.dedicatedSystemMemory / cMebibyte),
        static_cast<u32>(adapter.sharedSystemMemory / cMebibyte),
        adapter.vendor,
        static_cast<u32>(sysconf(_SC_NPROCESSORS_CONF)),
    };
    return stream->Write(&cVersion, sizeof cVersion) &&
           WriteScrambled(stream, adapter.name.c_str(), cAdapterKey) &&
           WriteScrambled(stream, GetProcessorName().GetUtf8Ptr(), cProcessorKey) &&
           stream->Write(numbers, sizeof numbers);
}
