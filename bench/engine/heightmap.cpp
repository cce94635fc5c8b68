// Rays against hilly terrain: steep ones as the pointer casts them, and shallow ones that cross the whole map.

#include "engine/terrainwrapper/heightmap.h"

#include "bench/ratio.h"

int main() {
    constexpr i32 cSize = 1024;
    gpAllocTopLevel->Start();
    std::vector<u16> samples;
    // The heights swing by at most 30000 around 32768, from 2768 to 62768, and so fit into 16
    // bits. The column is i % cSize and the row i / cSize, an integer division before the one by
    // 31.0.
    for (i32 i = 0; i < cSize * cSize; ++i)
        samples.push_back(
            static_cast<u16>(32768 + 30000 * std::sin(i % cSize / 19.0) * std::cos(i / cSize / 31.0)));
    Heightmap heightmap;
    heightmap.Load({reinterpret_cast<const u8*>(samples.data()), 2 * samples.size()}, 8192, 200, "hills");

    const auto castAll = [](auto&& cast) {
        for (const KZVector3& target : {KZVector3(900, 700, 0), {8000, 7000, 80}, {4000, 8000, 95}}) {
            KZRayPickResult ray;
            // The target's height picks the kind of ray. The first falls 900 over a distance of
            // 1000; the second starts at 110 and falls 30 over some 10,500.
            ray.mOrigin = {100, 100, target.z > 0 ? 110.0f : 900.0f};
            ray.mDirection = (target - ray.mOrigin).GetNormalized();
            cast(ray);
            bench::Keep(ray);
        }
    };
    // Hands the same ray to each of the 1,048,576 cells in turn.
    const auto scan = [&](KZRayPickResult& ray) {
        for (i32 cell = 0; cell < cSize * cSize; ++cell)
            heightmap.IntersectCell(ray, cell % cSize, cell / cSize);
    };
    bench::Ratio(
        "ray test on 1024 x 1024 heights, to a scan of all cells", 0.02, [&] { castAll(scan); },
        [&] { castAll([&](KZRayPickResult& ray) { heightmap.IntersectRay(ray); }); }, 3);
}
