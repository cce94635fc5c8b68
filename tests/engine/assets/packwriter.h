/*
 * Builds pack files for the tests in the layout that the asset manager reads. WritePack turns a
 * list of PackedFile into two files, the joined contents and the map that describes them, and
 * Compress prepares contents that are to be unpacked on loading.
 */
#pragma once

#include "engine/assets/kzdataassets.h"
#include "tools/kzassets/bytes.h"

#include <fstream>
#include <vector>

#include <zlib.h>

inline std::string Compress(const std::string& bytes) {
    // Goes in as the room available and comes back as the bytes used, to which the result is then
    // cut.
    uLongf size = compressBound(bytes.size());
    std::string result(size, '\0');
    compress(reinterpret_cast<Bytef*>(result.data()), &size, reinterpret_cast<const Bytef*>(bytes.data()),
             bytes.size());
    result.resize(size);
    return result;
}

struct PackedFile {
    std::string mName;
    std::string mStored;
    // The size after unpacking; for a file that is not compressed it equals the length of mStored.
    u32 mSize;
    u64 mTime;
    u32 mClassHash = KZBinaryDataAsset::cTypeHash;
};

// Writes a pack of the files, and its map, which also adds them to the asset database.
inline void WritePack(const std::string& prefix, const std::vector<PackedFile>& files) {
    std::string pack;
    std::string records;
    for (const PackedFile& file : files) {
        AppendText(&records, file.mName);
        Append(&records, file.mClassHash);
        Append(&records, 0u);
        Append(&records, static_cast<u32>(file.mStored.size()));
        Append(&records, file.mSize);
        Append(&records, file.mTime);
        // The contents are joined in the order of their records.
        pack += file.mStored;
    }
    // Comes before the map is built, because the pack's size in the map includes the digest.
    AppendDigest(&pack);
    std::string map;
    Append(&map, u8(1));
    Append(&map, u64(0));
    Append(&map, u16(1));
    Append(&map, static_cast<u16>(files.size()));
    AppendText(&map, "label");
    Append(&map, u8(0));
    Append(&map, static_cast<u32>(pack.size()));
    map += records;
    AppendDigest(&map);
    std::ofstream(prefix + "0001.kzz", std::ios::binary) << pack;
    std::ofstream(prefix + "0000.kzz", std::ios::binary) << map;
}
