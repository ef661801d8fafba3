/*
 * Checks the search for the nearest free end against a plain look at all ends of 200 random
 * pieces. Each round asks both for the same place, limit and filter, compares piece and end, and
 * then takes the piece found, so that fewer stay free.
 */
#include "shapes/chains/free_ends.h"

#include <gtest/gtest.h>

#include <random>

// On a grid, where many ends meet in one place and as many lie equally far away.
TEST(FreeEnds, AreFoundAsByLookingAtAll) {
    std::mt19937 random(5);
    std::uniform_int_distribution<int> step(0, 3);
    // Halving as integers leaves only 0 or 1 for z: 400 ends share 32 places.
    const auto place = [&] { return qxLinear::Point(step(random), step(random), step(random) / 2); };
    for (const double within : {0.0, 1.0, HUGE_VAL}) {
        std::vector<MC_CurveEnds> pieces(200);
        for (MC_CurveEnds& piece : pieces) piece = {place(), place()};
        FreeEnds ends(pieces);
        for (size_t i = 0; i < pieces.size(); ++i) {
            const qxLinear::Point from = place();
            const auto mayBe = [&](const FreeEnds::End& end) { return (end.piece + end.end + i) % 3 != 0; };
            // Tuples compare by distance, then piece, then end, which settles ties; -1 stays if
            // nothing qualifies.
            std::tuple best{HUGE_VAL, -1, -1};
            for (int piece = 0; piece < static_cast<int>(pieces.size()); ++piece)
                for (const int end : {0, 1})
                    if (const double away = distance(pieces[piece][end], from);
                        ends.isFree(piece) && away <= within && mayBe({piece, end}))
                        best = std::min(best, std::tuple{away, piece, end});
            const auto found = ends.nearest(from, within, mayBe);
            ASSERT_EQ(found ? found->piece : -1, std::get<1>(best));
            if (!found) continue;
            ASSERT_EQ(found->end, std::get<2>(best));
            ends.take(found->piece);
        }
    }
}
