/*
 * Compares two pictures pixel by pixel, and joins several into one sheet for viewing. A pixel
 * takes four bytes, and the pictures must have the same size, because the size of the first serves
 * for all.
 */
#pragma once

#include "tests/game/graphics/picture.h"

#include <algorithm>

// Counts the pixels that are clearly brighter, and clearly darker, than in the other picture.
struct Difference {
    Difference(const Picture& picture, const Picture& other) {
        for (std::size_t i = 0; i < picture.pixels.size(); i += 4) {
            int sum = 0, distance = 0;
            for (std::size_t channel = i; channel < i + 3; ++channel) {
                // The sum only decides the direction. Changes of +20 and -20 give a distance of
                // 40, which counts, and a sum of 0, which goes to mDarker.
                sum += picture.pixels[channel] - other.pixels[channel];
                distance += std::abs(picture.pixels[channel] - other.pixels[channel]);
            }
            (sum > 0 ? mBrighter : mDarker) += distance > 30;
        }
    }
    u32 GetCount() const { return mBrighter + mDarker; }

    u32 mBrighter = 0, mDarker = 0;
};

// Shows pictures of one size side by side, in rows.
inline void ShowSheet(const std::string& name, const std::vector<Picture>& pictures, u32 columns) {
    const u32 width = pictures[0].width, height = pictures[0].height;
    // The number of rows is rounded up: 5 pictures in 4 columns need (5 + 3) / 4 = 2.
    Picture sheet{
        width * columns, height * ((static_cast<u32>(pictures.size()) + columns - 1) / columns), {}};
    sheet.pixels.resize(sheet.width * sheet.height * 4);
    for (u32 i = 0; i < pictures.size(); ++i)
        for (u32 row = 0; row < height; ++row)
            std::copy_n(
                &pictures[i].pixels[row * width * 4], width * 4,
                &sheet.pixels[((i / columns * height + row) * sheet.width + i % columns * width) * 4]);
    ShowPicture(name, sheet);
}
