// Reads any bytes as the file of a record, the way an asset is loaded and with the game's systems around it. What
// can be read can also be written, and read again.

#include "engine/fileio/kzserialize.h"
#include "tests/fuzzing.h"
#include "tests/game/simulation.h"

namespace {

bool SerializeFile(KZStream* stream, bool isWriting, KZSafePtr<KZSerializable>* record) {
    KZSerializeContext context;
    return KZSerializeContext::SerializeVersion(&context, stream, isWriting) &&
           KZSerialize(&context, stream, isWriting, record) && context.PostSerialize(isWriting) && *record;
}

// Returns whether the bytes are a record, which is then written to the stream.
bool Copy(std::string_view bytes, KZStream* written) {
    KZStream stream;
    stream.AttachBuffer(bytes.data(), bytes.size());
    KZSafePtr<KZSerializable> record;
    const bool isRead = SerializeFile(&stream, false, &record);
    written->OpenGrowingBuffer();
    Require(!isRead || SerializeFile(written, true, &record), "A record that was read can be written.");
    DestroySerializableObject(record);
    return isRead;
}

class Records : public FuzzTarget {
public:
    Records() {
        for (const char* listener : {"Screen", "File", "Simulation"})
            gpLog->RemoveListener(listener);
    }

private:
    // The file of a record begins with the stream's version, the key of its object, and the object's class.
    std::vector<std::string> MakeSeeds() override {
        std::vector<std::string> seeds = ReadCompiledAssets("", 8 << 10);
        std::erase_if(seeds, [](const std::string& asset) {
            u32 words[4] = {};
            asset.copy(reinterpret_cast<char*>(words), sizeof words);
            return words[0] != 1 || !KZClassTypes::FindByTypeHash(words[3]) ||
                   KZClassTypes::IsDerivedFrom(words[3], KZMessageTarget::cTypeHash);
        });
        return seeds;
    }

    bool Run(std::string_view bytes) override {
        KZStream first, second;
        const bool isRead = Copy(bytes, &first);
        Require(!isRead || Copy({reinterpret_cast<const char*>(first.GetBuffer()), first.GetSize()}, &second),
                "A record that was written can be read.");
        mSimulation.RunFrames(1);
        return isRead;
    }

    Simulation mSimulation;
};

} // namespace

std::unique_ptr<FuzzTarget> CreateFuzzTarget() {
    return std::make_unique<Records>();
}
