/*
 * Reads and writes sound banks, and turns their samples into 16-bit values. A bank is a magic
 * text, the size of a JSON head, the head itself and then the bytes of all samples without gaps.
 * ReadBank checks the frame and leaves the head to Parse, which reads the samples first and the
 * events after them, as events refer to samples by index. Decode is a separate step, so a bank
 * that was read may still have samples that cannot be decoded.
 */
#include "host/sound/bank.h"

#include <json/json.h>
#include <vorbis/vorbisfile.h>

#include <algorithm>
#include <cstring>
#include <fstream>
#include <memory>

#include <fnmatch.h>

namespace host::sound {
namespace {

// The array has no terminating zero, so it must be used with its size and not as a C string.
constexpr char cMagic[8] = {'K', 'Z', 'S', 'O', 'U', 'N', 'D', '1'};
constexpr size_t cHeadOffset = sizeof cMagic + sizeof(u32);
// This many 16-bit values take 512 MB. The check comes before a block is added, so the result can
// exceed it by less than one block.
constexpr u64 cMaxDecodedValues = 1ull << 28;

// The position of a name is the value of its Bus, so cBusNames must keep the order of the
// enumeration.
std::optional<Bus> FindBus(const std::string& name) {
    const auto found = std::find(cBusNames.begin(), cBusNames.end(), name);
    if (found == cBusNames.end())
        return std::nullopt;
    return static_cast<Bus>(found - cBusNames.begin());
}

// FromJson has to read the same member names. Buses are stored by name but follow as a number, so
// a new order of Layer::Follow would change the meaning of existing banks.
Json::Value ToJson(const Event& event) {
    Json::Value json;
    json["name"] = event.name;
    json["bus"] = cBusNames[static_cast<size_t>(event.bus)];
    json["loop"] = event.loop;
    json["persistent"] = event.isPersistent;
    json["limit"] = event.limit;
    json["pitchSpread"] = event.pitchSpread;
    json["minDistance"] = event.minDistance;
    json["maxDistance"] = event.maxDistance;
    json["layers"] = Json::arrayValue;
    for (const Layer& layer : event.layers) {
        Json::Value entry;
        for (const u32 sample : layer.samples)
            entry["samples"].append(sample);
        entry["gain"] = layer.gain;
        entry["follow"] = static_cast<u32>(layer.follow);
        entry["variable"] = layer.variable;
        json["layers"].append(entry);
    }
    json["stops"] = Json::arrayValue;
    for (const Bus bus : event.stops)
        json["stops"].append(cBusNames[static_cast<size_t>(bus)]);
    return json;
}

// Throws Json::Exception for members of a wrong type.
bool FromJson(const Json::Value& json, size_t sampleCount, Event& event) {
    event.name = json["name"].asString();
    const std::optional<Bus> bus = FindBus(json["bus"].asString());
    if (event.name.empty() || !bus)
        return false;
    event.bus = *bus;
    event.loop = json["loop"].asBool();
    event.isPersistent = json["persistent"].asBool();
    event.limit = json["limit"].asUInt();
    event.pitchSpread = std::clamp(json["pitchSpread"].asFloat(), 0.0f, 0.5f);
    event.minDistance = json["minDistance"].asFloat();
    event.maxDistance = json["maxDistance"].asFloat();
    for (const Json::Value& entry : json["layers"]) {
        Layer& layer = event.layers.emplace_back();
        for (const Json::Value& sample : entry["samples"])
            layer.samples.push_back(sample.asUInt());
        // An index must be below the number of samples: with 3 samples, 0 to 2 are valid.
        const bool known = std::all_of(layer.samples.begin(), layer.samples.end(),
                                       [&](u32 sample) { return sample < sampleCount; });
        const u32 follow = entry["follow"].asUInt();
        // The upper bound holds only as long as FadeOut is the last value of Follow.
        if (layer.samples.empty() || !known || follow > static_cast<u32>(Layer::Follow::FadeOut))
            return false;
        layer.gain = std::clamp(entry["gain"].asFloat(), 0.0f, 16.0f);
        layer.follow = static_cast<Layer::Follow>(follow);
        layer.variable = entry["variable"].asString();
    }
    for (const Json::Value& name : json["stops"]) {
        const std::optional<Bus> stopped = FindBus(name.asString());
        if (!stopped)
            return false;
        event.stops.push_back(*stopped);
    }
    return true;
}

// Reads the samples from the stream, which has `remaining` bytes left.
std::optional<Bank> Parse(const std::string& head, std::istream& stream, u64 remaining) {
    Json::Value json;
    const std::unique_ptr<Json::CharReader> reader(Json::CharReaderBuilder().newCharReader());
    if (!reader->parse(head.data(), head.data() + head.size(), &json, nullptr) || !json.isObject())
        return std::nullopt;

    Bank bank;
    for (const Json::Value& entry : json["samples"]) {
        StoredSample& sample = bank.samples.emplace_back();
        sample.name = entry["name"].asString();
        sample.isVorbis = entry["vorbis"].asBool();
        sample.rate = entry["rate"].asUInt();
        sample.channels = entry["channels"].asUInt();
        const u64 size = entry["size"].asUInt64();
        // The size comes from the file, so it is compared with what is left before memory is
        // reserved for it. With 788 bytes left, a sample of 500 leaves 288 for the rest.
        if (size > remaining)
            return std::nullopt;
        sample.bytes.resize(size);
        if (!stream.read(reinterpret_cast<char*>(sample.bytes.data()), static_cast<std::streamsize>(size)))
            return std::nullopt;
        remaining -= size;
    }
    // The samples must be complete by now, because their number limits the indices in the events.
    for (const Json::Value& entry : json["events"])
        if (!FromJson(entry, bank.samples.size(), bank.events.emplace_back()))
            return std::nullopt;
    return bank;
}

// The input for vorbisfile, which is the stored bytes and the read position.
struct Source {
    const std::vector<u8>& bytes;
    size_t position = 0;
};

// Follows the contract of fread: it returns the number of items, and 0 at the end. With 100 bytes
// left, a request for 8192 items of one byte gives 100, and the next one 0.
size_t ReadSource(void* out, size_t size, size_t count, void* user) {
    Source& source = *static_cast<Source*>(user);
    const size_t taken = std::min(size * count, source.bytes.size() - source.position);
    std::copy_n(source.bytes.data() + source.position, taken, static_cast<u8*>(out));
    source.position += taken;
    return size ? taken / size : 0;
}

std::optional<Pcm> DecodeVorbis(const std::vector<u8>& bytes) {
    Source source{bytes};
    OggVorbis_File file;
    // Without a seek function, vorbisfile reads the data once from front to back. Without a close
    // function, it leaves the source alone.
    if (ov_open_callbacks(&source, &file, nullptr, 0, {ReadSource, nullptr, nullptr, nullptr}) != 0)
        return std::nullopt;

    const vorbis_info* info = ov_info(&file, -1);
    Pcm pcm{static_cast<u32>(info->rate), static_cast<u32>(info->channels), {}};
    char block[8192];
    bool whole = pcm.channels == 1 || pcm.channels == 2;
    while (whole) {
        int section = 0;
        const long size = ov_read(&file, block, sizeof block, 0, 2, 1, &section);
        if (size == 0)
            break;
        // A negative size means an error or a gap in the data. Another section could have a
        // different rate or channel count, while pcm has those of the first, so it is refused as
        // well.
        whole = size > 0 && section == 0 && pcm.values.size() < cMaxDecodedValues;
        if (whole) {
            const size_t first = pcm.values.size();
            // ov_read returns a size in bytes: 4096 of them add 2048 values.
            pcm.values.resize(first + static_cast<size_t>(size) / sizeof(i16));
            std::memcpy(pcm.values.data() + first, block, static_cast<size_t>(size));
        }
    }
    ov_clear(&file);
    if (!whole || pcm.values.empty())
        return std::nullopt;
    return pcm;
}

} // namespace

bool IsPattern(const std::string& event) {
    return event.find_first_of("*?[") != std::string::npos;
}

// The event is the pattern and the sound is the plain text, so the arguments cannot be swapped.
// Case is ignored and a star also matches slashes: "door*" fits both "Door_Open" and "door/open".
bool IsNameOf(const std::string& event, const std::string& sound) {
    return fnmatch(event.c_str(), sound.c_str(), FNM_CASEFOLD) == 0;
}

std::optional<Bank> ReadBank(const std::string& path, std::string& error) {
    std::ifstream stream(path, std::ios::binary);
    if (!stream) {
        error = "the file cannot be opened";
        return std::nullopt;
    }
    // This message is set in advance for all the failures below, and cleared only when a bank has
    // been read.
    error = "the file is damaged or no sound bank";
    const std::streamoff fileSize = stream.seekg(0, std::ios::end).tellg();
    char start[cHeadOffset];
    if (!stream.seekg(0).read(start, sizeof start) || std::memcmp(start, cMagic, sizeof cMagic) != 0)
        return std::nullopt;
    u32 headSize = 0;
    std::memcpy(&headSize, start + sizeof cMagic, sizeof headSize);
    // A head size that exceeds the file gives a negative number here, before the head is
    // allocated. A file of 1000 bytes with a head of 200 leaves 1000 - 12 - 200 = 788 for the
    // samples.
    const std::streamoff dataSize = fileSize - static_cast<std::streamoff>(cHeadOffset + headSize);
    if (dataSize < 0)
        return std::nullopt;
    std::string head(headSize, '\0');
    if (!stream.read(head.data(), headSize))
        return std::nullopt;

    std::optional<Bank> bank;
    // Members of a wrong type throw in Parse and FromJson. Caught here, they count as damage like
    // any other.
    try {
        bank = Parse(head, stream, static_cast<u64>(dataSize));
    } catch (const Json::Exception&) {
        return std::nullopt;
    }
    if (bank)
        error.clear();
    return bank;
}

std::string WriteBank(const Bank& bank) {
    Json::Value json;
    json["events"] = Json::arrayValue;
    json["samples"] = Json::arrayValue;
    for (const Event& event : bank.events)
        json["events"].append(ToJson(event));
    for (const StoredSample& sample : bank.samples) {
        Json::Value entry;
        entry["name"] = sample.name;
        entry["vorbis"] = sample.isVorbis;
        entry["rate"] = sample.rate;
        entry["channels"] = sample.channels;
        entry["size"] = static_cast<Json::UInt64>(sample.bytes.size());
        json["samples"].append(entry);
    }
    Json::StreamWriterBuilder compact;
    compact["indentation"] = "";
    const std::string head = Json::writeString(compact, json);
    const u32 headSize = static_cast<u32>(head.size());

    std::string file(cMagic, sizeof cMagic);
    file.append(reinterpret_cast<const char*>(&headSize), sizeof headSize);
    file += head;
    // No offsets are stored, so the bytes must follow in the same order as the entries in the
    // head.
    for (const StoredSample& sample : bank.samples)
        file.append(sample.bytes.begin(), sample.bytes.end());
    return file;
}

// Expects pairs of left and right values at 44100 Hz, as the rate in the head is fixed. One second
// is 88200 values, or 176400 bytes. The head has 11 numbers of 4 bytes, and 36 + size is the
// length of all that follows the first two.
bool WriteWave(const std::string& path, const std::vector<i16>& stereo) {
    const u32 size = static_cast<u32>(stereo.size() * sizeof(i16));
    const u32 head[] = {0x46464952, 36 + size, 0x45564157, 0x20746d66, 16,  0x00020001,
                        44100,      44100 * 4, 0x00100004, 0x61746164, size};
    std::ofstream stream(path, std::ios::binary);
    stream.write(reinterpret_cast<const char*>(head), sizeof head);
    stream.write(reinterpret_cast<const char*>(stereo.data()), size);
    // Closing writes out what is still buffered, so that good() also covers a failure there. If
    // the file could not be opened, the result is false too.
    stream.close();
    return stream.good();
}

// Vorbis data brings its own rate and channel count, and the stored ones are not used for it.
std::optional<Pcm> Decode(const StoredSample& sample) {
    if (sample.isVorbis)
        return DecodeVorbis(sample.bytes);
    const size_t frameSize = sample.channels * sizeof(i16);
    if ((sample.channels != 1 && sample.channels != 2) || sample.rate < 1000 ||
        sample.bytes.size() < frameSize)
        return std::nullopt;
    Pcm pcm{sample.rate, sample.channels, {}};
    // Dividing first drops an incomplete frame at the end: 10 bytes of stereo hold 2 frames of 4
    // bytes, so 4 values are copied. The check above has already ruled out a frame size of 0.
    pcm.values.resize(sample.bytes.size() / frameSize * sample.channels);
    std::memcpy(pcm.values.data(), sample.bytes.data(), pcm.values.size() * sizeof(i16));
    return pcm;
}

} // namespace host::sound
