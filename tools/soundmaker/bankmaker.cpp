/*
 * Turns a JSON source into the bytes of a sound bank, and gathers mistakes on the way so that one
 * run can report several. MakeBank checks the outer structure, then starts one asynchronous job
 * per sound, which synthesizes a recipe or loads a file. It collects the results in the order of
 * the names, and a sound's place in that order is the number by which events refer to it. The
 * events are therefore read last, by an EventReader that looks up these numbers. Mistakes travel
 * as SourceError, out of the jobs through their futures, and become lines of text in MakeBank.
 */
#include "tools/soundmaker/bankmaker.h"

#include "host/sound/bank.h"
#include "tools/soundmaker/source.h"
#include "tools/soundmaker/synthesizer.h"

#include <SDL2/SDL.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <future>
#include <map>
#include <memory>

namespace soundmaker {
namespace {

using host::sound::Bank;
using host::sound::Event;
using host::sound::Layer;
using host::sound::Pcm;
using host::sound::StoredSample;

// A file that cannot be opened gives an empty string and no error, so the caller has to judge the
// contents.
std::string ReadFile(const std::filesystem::path& path) {
    std::ifstream stream(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(stream), std::istreambuf_iterator<char>()};
}

// The bytes are the 16-bit values as they lie in memory, so 100 values give 200 bytes. The name
// stays empty until MakeBank sets it.
StoredSample FromPcm(const Pcm& pcm) {
    StoredSample sample{{}, false, pcm.rate, pcm.channels, {}};
    sample.bytes.resize(pcm.values.size() * sizeof(i16));
    std::memcpy(sample.bytes.data(), pcm.values.data(), sample.bytes.size());
    return sample;
}

// Loads a WAV file as 16-bit sound, and keeps its sample rate.
StoredSample LoadWave(const Json::Value& at, const std::string& path) {
    SDL_AudioSpec spec;
    Uint8* data = nullptr;
    Uint32 size = 0;
    if (!SDL_LoadWAV(path.c_str(), &spec, &data, &size))
        throw SourceError(at, path + ": " + SDL_GetError());
    // Mono stays mono, and anything wider is mixed down to two channels.
    const u8 channels = spec.channels > 1 ? 2 : 1;
    SDL_AudioCVT conversion;
    if (SDL_BuildAudioCVT(&conversion, spec.format, spec.channels, spec.freq, AUDIO_S16LSB, channels,
                          spec.freq) < 0) {
        SDL_FreeWAV(data);
        throw SourceError(at, path + ": " + SDL_GetError());
    }
    // SDL converts in place, so the buffer must have room for the largest intermediate result,
    // len_mult times the input. For example, 1000 bytes of 8-bit mono need 2000 bytes as 16-bit
    // mono.
    std::vector<u8> bytes(size * static_cast<size_t>(std::max(conversion.len_mult, 1)));
    std::copy_n(data, size, bytes.begin());
    SDL_FreeWAV(data);
    if (conversion.needed) {
        conversion.buf = bytes.data();
        conversion.len = static_cast<int>(size);
        SDL_ConvertAudio(&conversion);
        size = static_cast<Uint32>(conversion.len_cvt);
    }
    // Cuts off the spare room, which would otherwise count as sound. After a conversion, size is
    // the converted length.
    bytes.resize(size);
    return {{}, false, static_cast<u32>(spec.freq), channels, std::move(bytes)};
}

StoredSample MakeSample(const Json::Value& sound, const std::filesystem::path& folder,
                        std::vector<std::string>& inputs) {
    if (!sound.isString())
        return FromPcm(Synthesize(sound));

    const std::string path = (folder / sound.asString()).string();
    // Noted before the file is loaded, so a file that turns out to be missing or broken is still
    // listed among the inputs.
    inputs.push_back(path);
    // The case of the extension does not matter. Any other extension is taken for Ogg Vorbis.
    if (strcasecmp(std::filesystem::path(path).extension().c_str(), ".wav") == 0)
        return LoadWave(sound, path);
    StoredSample sample;
    sample.isVorbis = true;
    const std::string bytes = ReadFile(path);
    sample.bytes.assign(bytes.begin(), bytes.end());
    // Decoding is just a test here: its result is dropped, and the sample keeps its compressed
    // bytes.
    if (!host::sound::Decode(sample))
        throw SourceError(sound, path + " is no Ogg Vorbis or WAV file of one or two channels");
    return sample;
}

// Holds references to the JSON events and the sample numbers, so both must outlive it.
class EventReader {
public:
    EventReader(const Json::Value& events, const std::map<std::string, u32>& samples)
        : mEvents(events), mSamples(samples) {}

    Event Read(const std::string& name) const {
        const Json::Value& source = mEvents[name];
        // Inherited members are added to this copy, because mEvents must stay as written for the
        // events read later.
        Json::Value json = source;
        if (source.isObject() && source.isMember("like")) {
            const std::string like = GetText(source, "like", "");
            // Allowing one level of inheritance rules out cycles, including an event that names
            // itself.
            if (!mEvents.isMember(like) || mEvents[like].isMember("like"))
                throw SourceError(source["like"], "\"like\" must name an event that has no \"like\" itself");
            const auto isSound = [](const std::string& member) {
                return member == "play" || member == "layers";
            };
            // "play" and "layers" are inherited as a unit. An event with its own "play" that is
            // like one with "layers" must not get those layers too, or both would sound together.
            const bool hasOwnSound = std::ranges::any_of(source.getMemberNames(), isSound);
            for (const std::string& member : mEvents[like].getMemberNames())
                if (!json.isMember(member) && !(hasOwnSound && isSound(member)))
                    json[member] = mEvents[like][member];
        }
        // Checked after the merge, so an unknown member of the inherited event is reported here as
        // well.
        CheckMembers(json, {"play", "layers", "bus", "volume", "loop", "limit", "pitchSpread", "distances",
                            "stops", "persistent", "like"});

        Event event;
        event.name = name;
        event.bus = ReadBus(json, json.isMember("bus") ? json["bus"] : Json::Value("effects"));
        event.loop = GetSwitch(json, "loop");
        event.isPersistent = GetSwitch(json, "persistent");
        event.limit = static_cast<u32>(GetNumber(json, "limit", 0, 0, 256));
        event.pitchSpread = GetNumber(json, "pitchSpread", 0, 0, 0.5f);
        if (json.isMember("distances")) {
            const Json::Value& distances = json["distances"];
            if (!distances.isArray() || distances.size() != 2 || !distances[0].isNumeric() ||
                !distances[1].isNumeric() || distances[0].asFloat() < 0 ||
                distances[1].asFloat() <= distances[0].asFloat())
                throw SourceError(distances,
                                  "\"distances\" is [full volume up to, silent from], with the nearer first");
            event.minDistance = distances[0].asFloat();
            event.maxDistance = distances[1].asFloat();
        }
        for (const Json::Value& bus : GetList(json, "stops"))
            event.stops.push_back(ReadBus(json["stops"], bus));
        // Decibels become a factor: 0 gives 1, -6 about 0.5, and 20 gives 10.
        const f32 gain = std::pow(10.0f, GetNumber(json, "volume", 0, -60, 20) / 20.0f);
        if (json.isMember("play"))
            event.layers.push_back({ReadSamples(json["play"]), gain, Layer::Follow::Nothing, {}});
        for (const Json::Value& layer : GetList(json, "layers"))
            event.layers.push_back(ReadLayer(layer, gain));
        // An event that just silences buses is valid, so having no layers is a mistake only if
        // "stops" is empty too.
        if (event.layers.empty() && event.stops.empty())
            throw SourceError(source, "the event neither plays nor stops anything");
        return event;
    }

private:
    static host::sound::Bus ReadBus(const Json::Value& at, const Json::Value& name) {
        const auto& names = host::sound::cBusNames;
        const auto found = std::find(names.begin(), names.end(), name.isString() ? name.asString() : "");
        if (found == names.end())
            throw SourceError(at, "a bus is \"effects\", \"music\" or \"dialogue\"");
        // The position in cBusNames is cast to the enumeration, so the names must stand in the
        // order of the Bus values.
        return static_cast<host::sound::Bus>(found - names.begin());
    }

    std::vector<u32> ReadSamples(const Json::Value& play) const {
        std::vector<u32> samples;
        const auto add = [&](const Json::Value& name) {
            const auto found = mSamples.find(name.isString() ? name.asString() : "");
            if (found == mSamples.end())
                throw SourceError(name,
                                  "there is no sound \"" + (name.isString() ? name.asString() : "") + "\"");
            // Keeps the order of the list and its duplicates.
            samples.push_back(found->second);
        };
        if (!play.isArray())
            add(play);
        else
            std::for_each(play.begin(), play.end(), add);
        if (samples.empty())
            throw SourceError(play, "\"play\" names no sound");
        return samples;
    }

    Layer ReadLayer(const Json::Value& json, f32 gain) const {
        CheckMembers(json, {"play", "volume", "fadeIn", "fadeOut"});
        Layer layer;
        layer.samples = ReadSamples(json["play"]);
        // The factors multiply, so decibels add up: -6 for the event and -6 for the layer give
        // -12, a gain of about 0.25.
        layer.gain = gain * std::pow(10.0f, GetNumber(json, "volume", 0, -60, 20) / 20.0f);
        // If both fades are given, "fadeIn" wins, and the variable below is taken from the same
        // member.
        layer.follow = json.isMember("fadeIn")    ? Layer::Follow::FadeIn
                       : json.isMember("fadeOut") ? Layer::Follow::FadeOut
                                                  : Layer::Follow::Nothing;
        layer.variable = GetText(json, json.isMember("fadeIn") ? "fadeIn" : "fadeOut", "");
        return layer;
    }

    const Json::Value& mEvents;
    const std::map<std::string, u32>& mSamples;
};

} // namespace

BankResult MakeBank(const std::string& path) {
    BankResult result;
    JsonSource source;
    if (!source.Read(path, &result.errors))
        return result;
    const Json::Value& json = source.GetRoot();
    // Runs one piece of work and turns its SourceError into an error line, so that the next piece
    // still gets its turn. Other exceptions pass through.
    const auto attempt = [&](auto&& work) {
        try {
            work();
        } catch (const SourceError& error) {
            result.errors.push_back(source.MakeError(error.offset, error.what()));
        }
    };
    Json::Value::Members soundNames, eventNames;
    attempt([&] {
        CheckMembers(json, {"sounds", "events"});
        soundNames = GetNames(json, "sounds");
        eventNames = GetNames(json, "events");
    });
    // Without valid lists of names there is nothing further to check.
    if (!result.errors.empty())
        return result;

    struct Job {
        std::vector<std::string> inputs;
        std::future<StoredSample> sample;
    };
    // Sized once and not resized later, because the running jobs write to their elements by
    // reference.
    std::vector<Job> jobs(soundNames.size());
    const std::filesystem::path folder = std::filesystem::path(path).parent_path();
    for (size_t i = 0; i < jobs.size(); ++i)
        jobs[i].sample = std::async(std::launch::async, [&, i] {
            return MakeSample(json["sounds"][soundNames[i]], folder, jobs[i].inputs);
        });
    Bank bank;
    std::map<std::string, u32> samples;
    for (size_t i = 0; i < jobs.size(); ++i) {
        samples[soundNames[i]] = static_cast<u32>(i);
        bank.samples.emplace_back();
        // get waits for the job and rethrows what it threw. Going by index keeps the errors in the
        // order of the names, whichever job ends first.
        attempt([&] { bank.samples[i] = jobs[i].sample.get(); });
        // A failed sound keeps its empty entry and its number. Later numbers therefore stay right,
        // and events that use it cause no further errors.
        bank.samples[i].name = soundNames[i];
        result.inputs.insert(result.inputs.end(), jobs[i].inputs.begin(), jobs[i].inputs.end());
    }

    const EventReader events(json["events"], samples);
    for (const std::string& name : eventNames)
        attempt([&] { bank.events.push_back(events.Read(name)); });
    if (result.errors.empty())
        result.bytes = host::sound::WriteBank(bank);
    result.events = std::move(eventNames);
    return result;
}

} // namespace soundmaker
