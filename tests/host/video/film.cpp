// flag.webm is one second of red over blue with a tone. It was made with:
//     ffmpeg -f lavfi -i "color=red:s=34x18:r=10:d=1,drawbox=y=9:h=9:c=blue:t=fill" -f lavfi -i sine=440:d=1
//            -c:v libvpx-vp9 -crf 20 -b:v 0 -c:a libopus -b:a 16k flag.webm
//
// wide.webm has 120 pictures a second, pixels that are twice as wide as high, and the colours of HD films. Between the inputs
// and the codecs, its command has these options, and its colours are 0xD02020 and 0x2020D0:
//     -vf format=gbrp,scale=out_color_matrix=bt709:out_range=tv,format=yuv420p,setsar=2 -colorspace bt709 -color_range tv

#include "host/video/film.h"
#include "tests/files.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace {

using host::video::Film;
using host::video::Piece;

constexpr const char* cFlag = TEST_FOLDER "/flag.webm";

TEST(Film, GivesUprightPicturesAndSoundAtTheirTimesAgainAndAgain) {
    std::string error;
    const std::unique_ptr<Film> film = Film::Open(cFlag, &error);
    ASSERT_TRUE(film) << error;
    for (u32 round = 0; round < 2; ++round) {
        u32 numPictures = 0;
        std::vector<i16> sound;
        for (Piece piece; film->Read(&piece);) {
            sound.insert(sound.end(), piece.samples.begin(), piece.samples.end());
            if (piece.pixels.empty())
                continue;
            EXPECT_NEAR(piece.begin, 0.1 * numPictures++, 0.02);
            ASSERT_EQ(piece.pixels.size(), 34u * 18 * 4);
            EXPECT_GT(piece.pixels[0], 200) << "the first pixel is red";
            EXPECT_GT(piece.pixels[piece.pixels.size() - 2], 200) << "the last pixel is blue";
        }
        EXPECT_EQ(numPictures, 10u);
        ASSERT_NEAR(static_cast<f64>(sound.size()) / 2 / host::video::cSampleRate, 1.0, 0.05);
        EXPECT_GT(std::ranges::max(sound), 1000);
        ASSERT_TRUE(film->Rewind());
    }
}

TEST(Film, KeepsTheShapeAndTheColorsOfAnHdFilm) {
    std::string error;
    const std::unique_ptr<Film> film = Film::Open(TEST_FOLDER "/wide.webm", &error);
    ASSERT_TRUE(film) << error;
    EXPECT_FLOAT_EQ(film->GetShape(), 34.0f * 2 / 18);
    Piece piece;
    while (piece.pixels.empty())
        ASSERT_TRUE(film->Read(&piece));
    for (const auto& [channel, value] : {std::pair(0, 0xD0), {1, 0x20}, {2, 0x20}})
        EXPECT_NEAR(piece.pixels[channel], value, 5) << channel;
}

TEST(Film, RefusesOtherFilesAndSurvivesDamage) {
    const TemporaryFolder folder;
    const std::string path = folder / "film";
    const auto open = [&](const std::string& bytes) {
        WriteFile(path, bytes);
        std::string error;
        std::unique_ptr<Film> film = Film::Open(path, &error);
        EXPECT_EQ(error.empty(), film != nullptr);
        return film;
    };
    EXPECT_FALSE(open(""));
    const std::string bytes = ReadFile(cFlag);
    WriteFile(folder / "other", bytes);
    EXPECT_FALSE(open("ffconcat version 1.0\nfile other\n"));

    for (size_t place = 0; place < bytes.size(); place += 37) {
        std::string damaged = bytes;
        damaged[place] = static_cast<char>(~damaged[place]);
        for (const std::string& variant : {damaged, bytes.substr(0, place)}) {
            const std::unique_ptr<Film> film = open(variant);
            for (Piece piece; film && film->Read(&piece);) {
            }
        }
    }
}

} // namespace
