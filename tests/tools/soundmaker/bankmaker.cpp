/*
 * Tests for the tool that builds a sound bank from a JSON description. The fixture writes the
 * description, makes the bank and stores its bytes, and the tests read that file back with the
 * host's own bank reader. They then check the decoded samples, the events, or the line numbers in
 * the error texts.
 */
#include "tools/soundmaker/bankmaker.h"

#include "host/sound/bank.h"
#include "tests/files.h"

#include <gmock/gmock.h>

#include <cmath>

namespace {

class SoundMaker : public testing::Test {
protected:
    // Stores the bank even if there are errors, so callers check the returned list before they
    // read the file. A second call in the same test overwrites both files.
    std::vector<std::string> Make(const std::string& source) {
        WriteFile(mFolder / "a.sounds", source);
        soundmaker::BankResult result = soundmaker::MakeBank(mFolder / "a.sounds");
        WriteFile(mFolder / "a.msscmp", result.bytes);
        return result.errors;
    }

    const TemporaryFolder mFolder;
};

TEST_F(SoundMaker, LoopsWithoutASeam) {
    // Four beats at 120 per minute last 2 seconds, which is 88200 values at 44100 per second. The
    // last of the four notes fades beyond the end, so its rest has to continue at the start of the
    // loop.
    ASSERT_THAT(Make(R"({ "sounds": { "pad": { "tempo": 120, "beats": 4, "loop": true, "level": -6, "parts": [
        { "wave": "sine", "pitch": "A3", "every": 1, "times": 4, "attack": 0.2, "decay": 1.5 } ] } },
        "events": { "Pad": { "play": "pad", "bus": "music", "loop": true } } })"),
                testing::IsEmpty());
    std::string error;
    const std::optional<host::sound::Bank> bank = host::sound::ReadBank(mFolder / "a.msscmp", error);
    ASSERT_TRUE(bank) << error;
    const std::optional<host::sound::Pcm> pcm = host::sound::Decode(bank->samples[0]);
    // This also keeps the wrap-around below from dividing by zero.
    ASSERT_EQ(pcm->values.size(), 88200u);
    i32 loudest = 0, sharpest = 0;
    for (size_t i = 0; i < pcm->values.size(); ++i) {
        // The last value is followed by the first, so the step across the seam is measured like
        // the others.
        const i32 next = pcm->values[(i + 1) % pcm->values.size()];
        loudest = std::max(loudest, std::abs(next));
        sharpest = std::max(sharpest, std::abs(next - pcm->values[i]));
    }
    EXPECT_NEAR(20 * std::log10(loudest / 32767.0), -6, 0.1);
    // At 220 Hz a sine changes by at most 2 * pi * 220 / 44100, about 3 percent of its peak, from
    // one value to the next. The limit of 5 percent leaves room for that but not for a click.
    EXPECT_LT(sharpest, loudest / 20);
}

TEST_F(SoundMaker, EchoesInOneChannel) {
    ASSERT_THAT(Make(R"({ "sounds": { "knock": { "seconds": 0.5, "echo": [0.25, 0.5], "parts": [
        { "wave": "square", "pitch": 1, "decay": 0.001 } ] } }, "events": { "Knock": { "play": "knock" } } })"),
                testing::IsEmpty());
    std::string error;
    const std::optional<host::sound::Bank> bank = host::sound::ReadBank(mFolder / "a.msscmp", error);
    ASSERT_TRUE(bank) << error;
    const std::vector<i16> knock = host::sound::Decode(bank->samples[0])->values;
    // The sound lasts 0.5 seconds, so its second half starts just where the echo does, 0.25
    // seconds in.
    const size_t half = knock.size() / 2;
    const auto getPeak = [&](size_t begin) {
        // The values are compared with their signs, so this finds the highest value and not the
        // one furthest from zero.
        return std::abs(*std::max_element(knock.begin() + begin, knock.begin() + begin + half));
    };
    // The echo has half the strength; the margin of 1 covers rounding to whole numbers.
    EXPECT_NEAR(getPeak(half), getPeak(0) / 2, 1);
}

TEST_F(SoundMaker, TakesWaveFilesAndTheMembersOfOtherEvents) {
    const std::vector<i16> wave = {100, -100, 200, -200};
    ASSERT_TRUE(host::sound::WriteWave(mFolder / "a.wav", wave));
    ASSERT_THAT(Make(R"({ "sounds": { "a": "a.wav" }, "events": {
        "Near": { "play": "a", "volume": -20, "limit": 2, "distances": [10, 90] },
        "Far": { "like": "Near", "distances": [50, 500] },
        "Loud": { "like": "Near", "layers": [ { "play": "a", "volume": 20 } ] } } })"),
                testing::IsEmpty());
    std::string error;
    const std::optional<host::sound::Bank> bank = host::sound::ReadBank(mFolder / "a.msscmp", error);
    ASSERT_TRUE(bank) << error;
    EXPECT_EQ(host::sound::Decode(bank->samples[0])->values, wave);
    const host::sound::Event& far = bank->events[0]; // they are sorted by name
    EXPECT_EQ(far.name, "Far");
    EXPECT_EQ(far.limit, 2u);
    EXPECT_EQ(far.minDistance, 50.0f);
    // Far takes over the volume of Near, and -20 decibels are 10 ^ (-20 / 20) = 0.1.
    EXPECT_FLOAT_EQ(far.layers.at(0).gain, 0.1f);
    // Sorted by name, the events are Far, Loud and Near, so this is Loud.
    EXPECT_EQ(bank->events[1].layers.size(), 1u) << "its own layers replace the other event's sound";
}

TEST_F(SoundMaker, NamesTheLineOfEachMistake) {
    // One run reports all four mistakes, in the order of their lines, so the tool must go on after
    // the first.
    EXPECT_THAT(
        Make("{ \"sounds\": {\n\"a\": { \"parts\": [ { \"wav\": \"sine\" } ] },\n\"b\": \"missing.ogg\" },\n"
             "\"events\": {\n\"E\": { \"play\": \"c\" },\n\"F\": { \"bus\": \"loud\" } } }"),
        testing::ElementsAre(testing::EndsWith("a.sounds:2: unknown member \"wav\""),
                             testing::HasSubstr("a.sounds:3: "), testing::HasSubstr("a.sounds:5: "),
                             testing::HasSubstr("a.sounds:6: ")));
    for (const char* source :
         {"{ \"sounds\": ", "[]", "{ \"sounds\": [] }", "{ \"events\": 1 }",
          "{ \"sounds\": { \"a\": { \"loop\": \"yes\" } } }",
          "{ \"sounds\": { \"a\": { \"parts\": \"b\" } } }", "{ \"sounds\": { \"a\": { \"beats\": 4 } } }",
          "{ \"sounds\": { \"a\": { \"parts\": [ { \"lowpass\": [900, 12000] } ] } } }",
          "{ \"events\": { \"E\": { \"stops\": \"music\" } } }",
          "{ \"events\": { \"E\": { \"stops\": [\"music\"], \"distances\": [900, 100] } } }"})
        EXPECT_THAT(Make(source), testing::ElementsAre(testing::HasSubstr("a.sounds:1: "))) << source;
}

} // namespace
