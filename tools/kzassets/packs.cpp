#include "tools/kzassets/packs.h"

#include "host/online/protocol.h"
#include "tools/kzassets/bytes.h"
#include "tools/kzassets/parallel.h"

#include <algorithm>
#include <cstdio>

#include <zlib.h>

namespace fs = std::filesystem;

namespace {

// A pack is closed before it has more bytes than can be published. Its digest comes on top of these.
constexpr size_t cMaxPackSize = host::online::cMaxSharedFileSize - cDigestSize;

// Compression is used only if it saves at least a tenth.
std::string Compress(const std::string& bytes) {
    uLongf size = compressBound(bytes.size());
    std::string compressed(size, '\0');
    compress2(reinterpret_cast<Bytef*>(compressed.data()), &size,
              reinterpret_cast<const Bytef*>(bytes.data()), bytes.size(), Z_DEFAULT_COMPRESSION);
    compressed.resize(size);
    return compressed.size() < bytes.size() / 10 * 9 ? compressed : bytes;
}

} // namespace

bool IsTooLargeToPublish(const std::string& bytes) {
    return bytes.size() > cMaxPackSize && Compress(bytes).size() > cMaxPackSize;
}

bool WritePacks(const fs::path& folder, std::vector<PackedAsset> files, bool hasEntries) {
    std::vector<u32> sizes(files.size());
    ParallelFor(files.size(), [&](size_t i) {
        sizes[i] = static_cast<u32>(files[i].mBytes.size());
        files[i].mBytes = Compress(files[i].mBytes);
    });

    bool ok = true;
    u16 numPacks = 0;
    u64 newest = 0;
    std::string records;
    const auto getPackPath = [&](u32 number) {
        char name[16];
        std::snprintf(name, sizeof name, "data%04u.kzz", number);
        return folder / name;
    };
    for (size_t i = 0; i < files.size();) {
        std::string pack;
        std::string fileRecords;
        u16 numFiles = 0;
        for (; i < files.size() && numFiles < 0xFFFF; ++i, ++numFiles) {
            const PackedAsset& file = files[i];
            if (!pack.empty() && pack.size() + file.mBytes.size() > cMaxPackSize)
                break;
            AppendText(&fileRecords, file.mName);
            if (hasEntries) {
                Append(&fileRecords, file.mClassHash);
                Append(&fileRecords, static_cast<u32>(file.mDependencies.size()));
                for (const std::string& dependency : file.mDependencies)
                    AppendText(&fileRecords, dependency);
            }
            Append(&fileRecords, static_cast<u32>(file.mBytes.size()));
            Append(&fileRecords, sizes[i]);
            Append(&fileRecords, file.mTime);
            pack += file.mBytes;
            newest = std::max(newest, file.mTime);
        }
        AppendDigest(&pack);
        ok = WriteFile(getPackPath(++numPacks), pack) && ok;
        Append(&records, numFiles);
        AppendText(&records, "data"); // a label that nobody reads
        Append(&records, u8(0));      // The pack is not preloaded.
        Append(&records, static_cast<u32>(pack.size()));
        records += fileRecords;
    }
    std::error_code error;
    for (u32 surplus = numPacks + 1u; fs::remove(getPackPath(surplus), error); ++surplus) {
    }

    std::string map;
    Append(&map, u8(hasEntries));
    Append(&map, newest);
    Append(&map, numPacks);
    map += records;
    AppendDigest(&map);
    return WriteFile(getPackPath(0), map) && ok;
}
