/*
 * Turns a list of vertex elements into the host's input elements with packed offsets, and later
 * builds a host input layout from them. Create has to run first, because CreateInputLayout works
 * from the stored elements and uses the stored name in its messages. Building a layout also takes
 * a vertex shader to match the elements against, so it is a separate step under a lock, and a
 * layout that was built successfully is kept.
 */
#include "engine/graphics/device/kzvertexdeclaration.h"

#include "engine/graphics/device/kzgraphicsdevice.h"
#include "engine/utilities/debug/kzlog.h"

using host::graphics::ElementType;
using host::graphics::InputElement;

// Indexed by KZVertexUsage, so the rows must stay in the order of that enum. For example,
// BlendIndices2 has the value 5 and selects {"BLENDINDICES", 2}.
static constexpr struct {
    const char* mSemantic;
    u32 mIndex;
} cUsages[] = {
    {"SV_POSITION", 0},  {"NORMAL", 0},       {"BLENDWEIGHT", 0}, {"BLENDINDICES", 0}, {"BLENDINDICES", 1},
    {"BLENDINDICES", 2}, {"BLENDINDICES", 3}, {"COLOR", 0},       {"COLOR", 1},        {"COLOR", 2},
    {"COLOR", 3},        {"TEXCOORD", 0},     {"TEXCOORD", 1},    {"TEXCOORD", 2},     {"TEXCOORD", 3},
    {"TESSFACTOR", 0},   {"PSIZE", 0},        {"TANGENT", 0},     {"BINORMAL", 0},
};

// Indexed by KZVertexType, so the order must match that enum too. The mask 0b10100 for Half has
// bits 2 and 4 set, so two or four halves pass the check in Create and three do not.
static constexpr struct {
    u32 mBytes;
    ElementType mType;
    u32 mCounts; // bit n is set if devices support n components of this type
} cTypes[] = {
    {4, ElementType::Float, 0b11110},        {2, ElementType::Half, 0b10100},
    {1, ElementType::UnsignedByte, 0b10000}, {1, ElementType::NormalizedByte, 0b10000},
    {1, ElementType::ColorByte, 0b10000},    {4, ElementType::Float, 0},
    {4, ElementType::UnsignedInt, 0b00010},
};

bool KZVertexDeclaration::Create(const KZVertexElement* elements, const KZString& name) {
    mName = name;
    mElements.clear();
    mVertexSize = 0;
    u32 offset = 0;
    for (u32 stream = 0; elements->mCount; ++elements) {
        InputElement element;
        // Offsets restart whenever the stream changes, so the elements of one stream must stand
        // together in the list. The vertex size keeps growing across streams.
        if (elements->mStream != stream)
            offset = 0;
        stream = elements->mStream;
        element.stream = stream;
        element.offset = offset;

        const u32 usage = static_cast<u32>(elements->mUsage);
        element.semantic = "POSITION";
        if (KZ_ASSERT(usage < std::size(cUsages),
                      "Failed to find the matching semantic name for a vertex element attribute: %d",
                      usage)) {
            element.semantic = cUsages[usage].mSemantic;
            element.index = cUsages[usage].mIndex;
        }
        u32 bytes = 0;
        if (const u32 type = static_cast<u32>(elements->mType);
            KZ_ASSERT(type < std::size(cTypes), "Unrecognized type: %d", type)) {
            // The size is counted before the format is checked, so an unsupported element still
            // takes up its space and later offsets stay right. Three floats at offset 0 take 4 * 3
            // = 12 bytes, which puts the next element at 12.
            bytes = cTypes[type].mBytes * elements->mCount;
            if (KZ_ASSERT(elements->mCount < 5 && cTypes[type].mCounts >> elements->mCount & 1,
                          "Unsupported vertex format!")) {
                element.type = cTypes[type].mType;
                element.count = elements->mCount;
            }
        }
        offset += bytes;
        mVertexSize += bytes;
        if (KZ_ASSERT(stream < host::graphics::cMaxStreams, "Invalid vertex buffer index (%d of %d)", stream,
                      host::graphics::cMaxStreams))
            mElements.push_back(std::move(element));
    }
    return true;
}

void KZVertexDeclaration::CreateInputLayout(const host::graphics::ShaderRef& vertexShader,
                                            const KZString& shaderName) {
    // The lock makes the test of mLayout and its creation one step, so two threads cannot both
    // build it.
    KZScopedLock lock(mLock);
    host::graphics::Device* device = KZGraphicsDevice::GetHostDevice();
    if (mLayout || !device ||
        !KZ_ASSERT(!mElements.empty() && vertexShader,
                   "We need a valid pointer to the vertex elements to create an input layout for %s in %s!",
                   mName.GetUtf8Ptr(), shaderName.GetUtf8Ptr()))
        return;
    mLayout = device->CreateInputLayout(mElements, *vertexShader);
    if (!mLayout) {
        // Shaders may use either name for the position.
        for (u32 i = 0; i < mElements.size(); ++i) {
            if (mElements[i].semantic != "SV_POSITION")
                continue;
            // The rename changes the stored elements, so GetElements returns the new name from
            // then on.
            mElements[i].semantic = "POSITION";
            KZLogPrintf(KZLogCategory::Graphics, KZLogLevel::Verbose,
                        "Changing SV_POSITION to POSITION for vertex element %d for %s in %s", i,
                        mName.GetUtf8Ptr(), shaderName.GetUtf8Ptr());
        }
        mLayout = device->CreateInputLayout(mElements, *vertexShader);
    }
    KZ_ASSERT(
        mLayout,
        "We failed to create an input layout for %s in %s! Make sure the vertex declaration in the shader "
        "matches the vertex shader input.",
        mName.GetUtf8Ptr(), shaderName.GetUtf8Ptr());
}
