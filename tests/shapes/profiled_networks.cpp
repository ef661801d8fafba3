// Networks of profiles that lead round an outline, as people draw frames.
#include "profiled_networks.h"
#include "nurbs/closest/closest.h"
#include "nurbs/fitting/function_fit.h"

using namespace shapes_test;

namespace {

/// An outline with sharp corners but for those that have a radius, counterclockwise.
struct Corners {
    // Has to run counterclockwise, since outwards() takes the right-hand side of each way as
    // outside.
    std::vector<Point> at;
    // Empty if all corners are sharp, otherwise one for each corner, with 0 for a sharp one.
    std::vector<double> radii;

    size_t count() const { return at.size(); }
    // Leads from corner `side` to the next. Indices wrap, so callers may pass numbers past the
    // last corner.
    qxLinear::Vector way(size_t side) const {
        qxLinear::Vector way = at[(side + 1) % count()] - at[side % count()];
        way.normalize();
        return way;
    }
    qxLinear::Vector outwards(size_t side) const { return {way(side)[1], -way(side)[0], 0}; }
    /// Where a section stands so far outside: at a sharp corner, or where an arc begins or ends.
    Point place(size_t corner, bool isEnd, double outside, double z) const {
        // Adding the count before taking 1 away keeps the unsigned index from wrapping below zero
        // at corner 0.
        const size_t before = corner + count() - 1;
        // The mitre reaches exactly 1 along both normals, so moving by `outside` times it keeps
        // the same distance from both sides: between (1, 0) and (0, 1) it is (1, 1), not a unit
        // vector. It needs sides that don't turn straight back, where 1 + dot(a, b) would be 0.
        const qxLinear::Vector a = outwards(before), b = outwards(corner),
                               mitre = 1 / (1 + dot(a, b)) * (a + b);
        const double radius = radii.empty() ? 0 : radii[corner % count()];
        // A round corner goes in to the arc's centre and out again along one side's normal. With
        // radius 15 at (100, 60) the centre is (85, 45), and for `outside` 5 the arc begins at
        // (105, 45) and ends at (85, 65). At a sharp corner `isEnd` makes no difference.
        Point place = at[corner % count()] + (radius > 0 ? -radius : outside) * mitre;
        if (radius > 0) place = place + (radius + outside) * (isEnd ? b : a);
        place[2] = z;
        return place;
    }
    // Gives for each corner its arc, if there is one, and then the side to the next, so the pieces
    // follow each other counterclockwise.
    Curves ring(double outside, double z) const {
        Curves pieces;
        for (size_t i = 0; i < count(); ++i) {
            const Point start = place(i, false, outside, z), end = place(i, true, outside, z);
            // Both places coincide at sharp corners, and where an arc has shrunk to nothing. Arcs
            // are thus drawn just at corners with a radius, so `radii` isn't empty where it is
            // read below.
            if (distance(start, end) > 1e-9) {
                // An offset of minus the radius cancels the way out along the normal and leaves
                // the centre.
                const Point centre = place(i, false, -radii[i], z);
                // Both radii added point to the middle of the arc, its third point.
                qxLinear::Vector half = (start - centre) + (end - centre);
                half.normalize();
                pieces.emplace_back(arc(start, centre + distance(start, centre) * half, end));
            }
            pieces.emplace_back(polyline({end, place(i + 1, false, outside, z)}));
        }
        return pieces;
    }
};
using Section = std::vector<std::array<Point, 4>>;  ///< of cubics: outside, z

/// Rings where its parts meet, and the section at each corner and at the ends of arcs.
Curves profiled(const Corners& outline, const Section& section) {
    // The first part's beginning gets a ring of its own; further rings stand at the ends of parts,
    // so where two parts meet there is one ring and not two.
    Curves curves = outline.ring(section[0][0][0], section[0][0][1]);
    for (const auto& part : section) {
        std::ranges::move(outline.ring(part[3][0], part[3][1]), std::back_inserter(curves));
        for (size_t i = 0; i < outline.count(); ++i)
            for (const bool isEnd : {false, true}) {
                // The end of a sharp corner is its beginning, and would give the same curve twice.
                if (isEnd && (outline.radii.empty() || outline.radii[i] == 0)) continue;
                curves.emplace_back(zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, 1, 0, ZQ_FORM_OPEN, 1));
                // Places move evenly with outside and z, so placing the four control points places
                // the whole cubic.
                for (int k = 0; k < 4; ++k)
                    std::copy_n(outline.place(i, isEnd, part[k][0], part[k][1]).data(), 3,
                                curves.back()->cv(k));
            }
    }
    return curves;
}

/// Halfway between two corners each side shows the section as it was drawn, and what is flat within is.
TEST(ProfiledNetworks, SectionsAreDrawnOutBetweenAnyCorners) {
    constexpr double kQuarter = 4 * (M_SQRT2 - 1) / 3;  // of a radius: how far handles of a quarter reach
    // Sections are given as pairs of outside and z. The tray comes down its wall from 20 to 5 and
    // rounds into the floor, which it reaches 5 within the outline; the plate goes out to 10 and
    // back again, as half a circle does.
    const Section wave{{{{0, 0, 0}, {8. / 3, 4, 0}, {16. / 3, -4, 0}, {8, 0, 0}}}},
        level{{{{0, 0, 0}, {6, 0, 0}, {6, 3, 0}, {12, 3, 0}}}},
        tray{{{{0, 20, 0}, {0, 15, 0}, {0, 10, 0}, {0, 5, 0}}},
             {{{0, 5, 0}, {0, 5 - 5 * kQuarter, 0}, {5 * kQuarter - 5, 0, 0}, {-5, 0, 0}}}},
        halfRound{{{{0, 0, 0}, {0, 10, 0}, {12, 10, 0}, {12, 0, 0}}}},
        plate{{{{0, 0, 0}, {10 * kQuarter, 0, 0}, {10, 10 - 10 * kQuarter, 0}, {10, 10, 0}}},
              {{{10, 10, 0}, {10, 10 + 10 * kQuarter, 0}, {10 * kQuarter, 20, 0}, {0, 20, 0}}}};
    const Corners rectangle{{{0, 0, 0}, {100, 0, 0}, {100, 60, 0}, {0, 60, 0}}, {}},
        trapeze{{{0, 0, 0}, {100, 0, 0}, {20, 40, 0}, {-20, 40, 0}}, {}},
        window{{{0, 0, 0}, {120, 0, 0}, {95, 45, 0}, {35, 40, 0}}, {}}, mixed{rectangle.at, {0, 0, 15, 15}},
        across{rectangle.at, {0, 15, 0, 15}};
    struct Case {
        const char* name;
        // These are references, so the outlines and sections above have to outlive the cases.
        const Corners& outline;
        const Section& section;
        bool isFilled = true;  ///< within, as its section ends level there
    };
    for (const auto& [name, outline, section, isFilled] : {Case{"wave, trapeze", trapeze, wave, false},
                                                           {"level, rectangle", rectangle, level},
                                                           {"level, trapeze", trapeze, level},
                                                           {"level, window", window, level},
                                                           {"tray, mixed", mixed, tray},
                                                           {"tray, across", across, tray},
                                                           {"half round, mixed", mixed, halfRound, false},
                                                           {"half round, across", across, halfRound, false},
                                                           {"plate", rectangle, plate}}) {
        SCOPED_TRACE(name);
        const std::vector<NetworkFace> faces = facesBetween(profiled(outline, section));
        std::vector<nurbs::SurfaceSearch> searches;
        for (const NetworkFace& face : faces) searches.emplace_back(face.surface.get());
        const auto farFrom = [&](const Point& place) {
            double least = HUGE_VAL;
            for (const auto& search : searches)
                if (nurbs::SurfacePoint found; search.closest(place.data(), found, least))
                    least = found.distance;
            return least;
        };
        double off = 0;
        for (const auto& part : section)
            for (const double t : {0.2, 0.5, 0.8}) {
                // Weights of the four control points at t: for 0.5 they are 1/8, 3/8, 3/8 and 1/8,
                // which puts the wave at outside 4 and z 0.
                const double s = 1 - t, cubic[] = {s * s * s, 3 * s * s * t, 3 * s * t * t, t * t * t};
                double outside = 0, z = 0;
                for (int k = 0; k < 4; ++k) outside += cubic[k] * part[k][0], z += cubic[k] * part[k][1];
                for (size_t i = 0; i < outline.count(); ++i) {
                    // Halfway from the end of this corner to the beginning of the next, where the
                    // side should show the section unchanged by the mitres.
                    const Point start = outline.place(i, true, outside, z);
                    off = std::max(off,
                                   farFrom(start + 0.5 * (outline.place(i + 1, false, outside, z) - start)));
                }
            }
        EXPECT_LT(off, 0.01);
        Point middle(0, 0, 0);
        // The mean of the corners, built from their offsets as it goes. It lies at z = 0, where
        // filled outlines have their flat face.
        for (const Point& corner : outline.at)
            middle = middle + 1. / static_cast<double>(outline.count()) * (corner - Point(0, 0, 0));
        // Both answers count: an outline whose section doesn't end level has to stay open in the
        // middle.
        EXPECT_EQ(farFrom(middle) < 0.01, isFilled);
    }
}

/// As drawings do whose curves were fitted or traced one by one: each is off by a quarter of the tolerance, its own way.
void loosen(Curves& curves) {
    // Bits 0, 1 and 2 of the curve's number choose the signs for x, y and z, so eight curves in a
    // row all go different ways. Opposite ones part by 0.005 in each coordinate, about 0.0087 in
    // all, which is still below 0.01. Weighted coordinates need the offset times their weight.
    for (size_t i = 0; i < curves.size(); ++i)
        for (int k = 0; k < curves[i]->cvCount(); ++k)
            for (int c = 0; c < 3; ++c)
                curves[i]->cv(k)[c] +=
                    (i >> c & 1 ? 0.0025 : -0.0025) * (curves[i]->rational ? curves[i]->cv(k)[3] : 1);
}

/// Floors stay flat, and walls between mitres straight, though curves only meet within the tolerance.
TEST(ProfiledNetworks, CurvesMayMeetLoosely) {
    constexpr double kRound = 7, kHeight = 25;
    struct Tray {
        const char* name;
        Curves curves;
        std::function<double(const Point&)> outsideOf;  ///< of its floor
    };
    std::vector<Tray> trays;
    // Half of a round one: its floor has an arc in two parts, and a straight side.
    constexpr double kRadius = 100;
    // This reference holds until the next tray is added, which may move the first one; so the half
    // is drawn completely before that.
    Tray& half = trays.emplace_back("half of a round one", Curves(),
                                    [=](const Point& p) { return std::hypot(p[0], p[1]) - kRadius; });
    half.curves.emplace_back(polyline({{-kRadius, 0, 0}, {kRadius, 0, 0}}));
    const auto round = [=](double angle, double radius, double z) {
        return Point(radius * std::cos(angle), radius * std::sin(angle), z);
    };
    // Outline of the floor, upper edge of the round and top of the wall, each as two quarters.
    for (const auto& [outside, z] : {std::pair{0., 0.}, {kRound, kRound}, {kRound, kHeight}})
        for (const double from : {0., M_PI / 2})
            half.curves.emplace_back(arc(round(from, kRadius + outside, z),
                                         round(from + M_PI / 4, kRadius + outside, z),
                                         round(from + M_PI / 2, kRadius + outside, z)));
    for (const double at : {0., M_PI / 2, M_PI}) {
        // Middle of the quarter round: 7 * 0.707 = 4.95 further out and 2.05 up, which is 7 from
        // its centre at height 7.
        half.curves.emplace_back(arc(round(at, kRadius, 0),
                                     round(at, kRadius + kRound * M_SQRT1_2, kRound * (1 - M_SQRT1_2)),
                                     round(at, kRadius + kRound, kRound)));
        half.curves.emplace_back(
            polyline({round(at, kRadius + kRound, kRound), round(at, kRadius + kRound, kHeight)}));
    }
    // One with mitres, of which an ellipse is seen there.
    constexpr double kWidth = 140, kDepth = 40;
    Tray& mitred = trays.emplace_back("one with mitres", Curves(), [=](const Point& p) {
        return std::max(std::abs(p[0]) - kWidth, std::abs(p[1]) - kDepth);
    });
    for (int corner = 0; corner < 4; ++corner) {
        // Corners are counted counterclockwise from the one where x and y are positive, and wrap
        // at 4. Both coordinates grow by `outside`, so the places for one corner lie on its mitre.
        const auto at = [&](int number, double outside, double z) {
            const double x = kWidth + outside, y = kDepth + outside;
            return Point(number % 4 == 0 || number % 4 == 3 ? x : -x, number % 4 < 2 ? y : -y, z);
        };
        for (const auto& [outside, z] : {std::pair{0., 0.}, {kRound, kRound}, {kRound, kHeight}})
            mitred.curves.emplace_back(polyline({at(corner, outside, z), at(corner + 1, outside, z)}));
        const Point low = at(corner, 0, kRound);
        // Half axes of the ellipse: 7 in x and 7 in y, hence 9.9 along the mitre, and 7 down. In a
        // quarter turn it leads from the wall's foot down to the floor's corner.
        const double across[] = {low[0] > 0 ? kRound : -kRound, low[1] > 0 ? kRound : -kRound, 0},
                     down[] = {0, 0, -kRound};
        mitred.curves.emplace_back(zq_bs_ell(low.data(), across, down, 0, M_PI / 2));
        mitred.curves.emplace_back(polyline({at(corner, kRound, kRound), at(corner, kRound, kHeight)}));
    }
    for (Tray& tray : trays) {
        SCOPED_TRACE(tray.name);
        loosen(tray.curves);
        double most = 0, widest = 0;
        checkAll(facesBetween(tray.curves), [&](const Point& p) {
            const double outside = tray.outsideOf(p);
            // Floor, wall or round, whichever belongs there: within the outline the height counts,
            // above the round the distance from the wall, and between them that from the circle of
            // radius 7 about outside 0 and z 7.
            const double off = outside <= 0     ? p[2]
                               : p[2] >= kRound ? outside - kRound
                                                : std::hypot(outside, p[2] - kRound) - kRound;
            most = std::max(most, std::min(std::abs(off), std::abs(p[2] - kHeight)));  // may be closed above
            widest = std::max(widest, outside);
        });
        EXPECT_LT(most, 0.01);
        // Without this, a floor alone would pass, as it is nowhere off.
        EXPECT_NEAR(widest, kRound, 0.01);
    }
}

// Width of the mouldings, shared by section() and checkMoulding(), so frames that use these need
// their outer ring this far outside.
constexpr double kMoulding = 10;

/// Bows up by three quarters of `bow`.
ZqOwned<zq_spline> section(double bow, const std::function<Point(double, double)>& at) {
    ZqOwned<zq_spline> curve(zq_bld_bs_kn(3, nullptr, nullptr, 0, 3, 1, 0, ZQ_FORM_OPEN, 1));
    // Control points stand evenly across the width, so outside is 10 * t, and the heights 0, bow,
    // bow, 0 give 3 * t * (1 - t) * bow, which is 0.75 * bow in the middle.
    for (int i = 0; i < 4; ++i) std::copy_n(at(i * kMoulding / 3, i % 3 ? bow : 0).data(), 3, curve->cv(i));
    return curve;
}
/// It has that section all along. Returns the number of its faces.
size_t checkMoulding(const Curves& curves, double bow, const std::function<double(const Point&)>& outsideOf) {
    // The section is drawn in a plane with outside as x. Each place on the faces is taken into
    // that plane by `outsideOf` and its height, so one curve serves for the whole frame.
    const auto drawn = section(bow, [](double outside, double z) { return Point(outside, z, 0); });
    const nurbs::CurveSearch search(drawn.get());
    const std::vector<NetworkFace> faces = facesBetween(curves);
    double most = 0, highest = 0;
    checkAll(faces, [&](const Point& p) {
        nurbs::CurvePoint nearest;
        const double place[] = {outsideOf(p), p[2], 0};
        search.closest(place, nearest);
        most = std::max(most, std::min(nearest.distance, std::abs(p[2])));  // flat ends may be closed
        highest = std::max(highest, p[2]);
    });
    EXPECT_LT(most, 0.01) << bow;
    // Flat faces would pass the check above, so the top has to be reached as well.
    EXPECT_NEAR(highest, 0.75 * bow, 0.01);
    return faces.size();
}

TEST(ProfiledNetworks, FramesHaveEvenMouldingsBetweenMitres) {
    constexpr double kWidth = 50, kDepth = 30;
    for (const double bow : {2., 4.5, 6.}) {
        Curves curves;
        for (int corner = 0; corner < 4; ++corner) {
            const auto cornerAt = [&](int number, double outside, double z) {
                const double x = kWidth + outside, y = kDepth + outside;
                return Point(number % 4 == 0 || number % 4 == 3 ? x : -x, number % 4 < 2 ? y : -y, z);
            };
            for (const double outside : {0., kMoulding})
                curves.emplace_back(
                    polyline({cornerAt(corner, outside, 0), cornerAt(corner + 1, outside, 0)}));
            // On the mitre x and y both grow by `outside`, so the drawn curve is 14.1 wide while
            // the moulding between the corners is 10.
            curves.push_back(
                section(bow, [&](double outside, double z) { return cornerAt(corner, outside, z); }));
        }
        checkMoulding(curves, bow, [](const Point& p) {
            return std::max(std::abs(p[0]) - kWidth, std::abs(p[1]) - kDepth);
        });
    }
}

/// Mitres may end in round corners, while the other outline is sharp. The section keeps its height there, though it is narrower, also beside
/// lines halfway between them, and however steeply it rises.
TEST(ProfiledNetworks, FramesMayHaveRoundCornersOutside) {
    const Outline inner{50, 30, 0};
    const struct {
        // `rise` is the height of the outer ring over the inner one; negative values let it fall.
        double radius, bow, rise;
        bool hasMiddles;
    } cases[] = {{2, 4, 0, false},  {6, 4, 0, false}, {4, 12, 0, false}, {2, 12, -5, false},
                 {8, 8, -5, false}, {6, 12, 0, true}, {8, 8, -5, true},  {8, 6, 10, true}};
    for (const auto& [radius, bow, rise, hasMiddles] : cases) {
        const Outline outer{inner.width + kMoulding, inner.depth + kMoulding, radius};
        Curves curves;
        curves.push_back(outer.wholeRing(0, rise));
        const auto draw = [&](const Point& from, const Point& to) {
            // Goes straight from ring to ring with the bow added upright, whatever the distance:
            // at a round corner that is shorter than a full mitre.
            curves.push_back(section(bow, [&](double outside, double z) {
                return from + outside / kMoulding * (to - from) + qxLinear::Vector(0, 0, z);
            }));
        };
        for (int corner = 0; corner < 4; ++corner) {
            const Point from = inner.at(corner, 0, 0, 0);
            curves.emplace_back(polyline({from, inner.at((corner + 1) % 4, 0, 0, 0)}));
            // 0.5 is the middle of the arc, where the mitre from the sharp inner corner arrives.
            draw(from, outer.at(corner, 0.5, 0, rise));
        }
        const std::pair<int, int> sides[] = {{1, 0}, {0, 1}, {-1, 0}, {0, -1}};
        for (const auto& [x, y] : sides)
            if (hasMiddles)
                draw({x * inner.width, y * inner.depth, 0}, {x * outer.width, y * outer.depth, rise});
        const std::vector<NetworkFace> faces = facesBetween(curves);
        double most = 0;
        // `along` moves by that share of half a side, towards one corner. The height expected at t
        // is the straight rise with the bow on it: for rise 10, bow 6 and t = 0.5 that is 5 + 4.5.
        for (const auto& [x, y] : sides)
            for (const double along : {0., 0.4, 0.8})
                for (const double t : {0.2, 0.5, 0.8})
                    most = std::max(
                        most, distanceTo(faces, {x * (inner.width + kMoulding * t) + along * y * inner.width,
                                                 y * (inner.depth + kMoulding * t) + along * x * inner.depth,
                                                 rise * t + 3 * t * (1 - t) * bow}));
        EXPECT_LT(most, 0.05) << "radius " << radius << ", bow " << bow << ", rise " << rise;
    }
}

/// Rounds lead from the brim into the wall and from there into the top. Their mitres are creases that fade out in flat corners.
TEST(ProfiledNetworks, HatsAreExactBetweenMitres) {
    constexpr double kWidth = 60, kDepth = 40, kBrim = 10, kRound = 3, kHeight = 12, kTop = -8;
    // Outside and z, from the brim inwards and up. Straight stretches lie between rings 0 and 1, 2
    // and 3, 4 and 5; rounds join the others. mitre() takes these numbers, so the order matters.
    const std::pair<double, double> rings[] = {
        {kBrim, 0}, {kRound, 0}, {0, kRound}, {0, kHeight - kRound}, {-kRound, kHeight}, {kTop, kHeight}};
    for (const bool hasMitredTop : {true, false}) {
        Curves curves;
        for (int corner = 0; corner < 4; ++corner) {
            const auto at = [&](int number, double outside, double z) {
                const double x = kWidth + outside, y = kDepth + outside;
                return Point(number % 4 == 0 || number % 4 == 3 ? x : -x, number % 4 < 2 ? y : -y, z);
            };
            const auto mitre = [&](int ring) { return at(corner, rings[ring].first, rings[ring].second); };
            for (const auto& [outside, z] : rings)
                curves.emplace_back(polyline({at(corner, outside, z), at(corner + 1, outside, z)}));
            curves.emplace_back(polyline({mitre(0), mitre(1)}));
            curves.emplace_back(polyline({mitre(2), mitre(3)}));
            if (hasMitredTop) curves.emplace_back(polyline({mitre(4), mitre(5)}));
            // Of a round the mitre shows an ellipse.
            const double side[] = {mitre(1)[0] > 0 ? 1. : -1., mitre(1)[1] > 0 ? 1. : -1.};
            const double across[] = {side[0] * kRound, side[1] * kRound, 0}, up[] = {0, 0, kRound};
            // The lower round has its centre outside the wall and is a hollow, the upper one has
            // it within and is an edge. So the lower ellipse runs from the wall to the brim, and
            // the upper one from the wall to the top.
            const Point low = at(corner, kRound, kRound), high = at(corner, -kRound, kHeight - kRound);
            curves.emplace_back(zq_bs_ell(low.data(), across, up, M_PI, 1.5 * M_PI));
            curves.emplace_back(zq_bs_ell(high.data(), across, up, 0, M_PI / 2));
        }
        double most = 0, highest = 0;
        checkAll(facesBetween(curves), [&](const Point& p) {
            const double outside = std::max(std::abs(p[0]) - kWidth, std::abs(p[1]) - kDepth), z = p[2];
            const auto offRound = [&](double s, double middle) {
                return std::abs(std::hypot(outside - s, z - middle) - kRound);
            };
            // The height tells which of three applies: below 3 the lower round, above 9 the upper
            // one, and between them the upright wall at outside 0.
            const double wall = z < kRound             ? offRound(kRound, kRound)
                                : z > kHeight - kRound ? offRound(-kRound, kHeight - kRound)
                                                       : std::abs(outside);
            most = std::max(most, outside > kRound ? std::abs(z)
                                  : outside < -kRound
                                      ? std::min(z, std::abs(z - kHeight))  // may be closed below
                                      : std::min(z, wall));
            highest = std::max(highest, z);
        });
        EXPECT_LT(most, 0.001) << hasMitredTop;
        EXPECT_NEAR(highest, kHeight, 0.001) << hasMitredTop;
    }
}

TEST(ProfiledNetworks, FramesHaveEvenMouldingsRoundCorners) {
    for (const Outline& outline : {Outline{50, 30, 10}, {75, 50, 15}, {60, 60, 30}})
        for (const double bow : {2., 4.5}) {
            Curves curves = outline.ring(0, 0);
            std::ranges::move(outline.ring(kMoulding, 0), std::back_inserter(curves));
            for (int corner = 0; corner < 4; ++corner)
                for (const int end : {0, 1})
                    curves.push_back(section(
                        bow, [&](double outside, double z) { return outline.at(corner, end, outside, z); }));
            const size_t count =
                checkMoulding(curves, bow, [&](const Point& p) { return outline.outside(p); });
            // Each of these outlines has straight sides between its corners, so 4 corners and 4
            // sides are expected; a face that closes the bottom would be a ninth.
            EXPECT_EQ(count, outline.width > outline.radius ? 8U : 4U) << "nothing lies below it";
        }
}

/// Lines at the middles of the sides alone don't lead arcs of other radii astray.
TEST(ProfiledNetworks, BevelsAndRoundsAreExactBetweenFewLines) {
    struct Frame {
        Outline outline;
        double wide;
    };
    for (const auto& [outline, wide] : {Frame{{50, 30, 5}, 10},
                                        {{100, 50, 2}, 10},
                                        {{50, 50, 10}, 10},
                                        {{150, 50, 2}, 10},
                                        {{10, 5, 2}, 10},
                                        {{100, 100, 2}, 60}})
        for (const bool isRound : {false, true})
            for (const bool areWhole : {true, false}) {
                Curves curves;
                // The height equals the offset, so a straight line between both rings climbs at 45
                // degrees.
                for (const double way : {0., wide}) {
                    if (areWhole)
                        curves.push_back(outline.wholeRing(way, way));
                    else
                        std::ranges::move(outline.ring(way, way), std::back_inserter(curves));
                }
                for (int line = 0; line < 4; ++line) {
                    const auto at = [&](double way, double z) {
                        const double x = outline.width + way, y = outline.depth + way;
                        return line % 2 ? Point(0, line == 1 ? y : -y, z) : Point(line == 0 ? x : -x, 0, z);
                    };
                    // Middle of a quarter circle about offset `wide` and height 0: for 10 it is
                    // 2.93 out and 7.07 up.
                    const double in = wide * (1 - std::sqrt(0.5)), up = wide * std::sqrt(0.5);
                    curves.emplace_back(isRound ? arc(at(0, 0), at(in, up), at(wide, wide))
                                                : polyline({at(0, 0), at(wide, wide)}));
                }
                const auto faces = facesBetween(curves);
                // Four lines part the frame, and each face takes a whole corner with half a side
                // on either hand.
                EXPECT_EQ(faces.size(), 4u);
                double most = 0;
                checkAll(faces, [&](const Point& p) {
                    // Distances are taken square to the surface: for a bevel that is the
                    // difference between offset and height, times 0.707.
                    const double way = outline.outside(p);
                    most = std::max(most, isRound ? std::abs(std::hypot(way - wide, p[2]) - wide)
                                                  : std::abs(way - p[2]) * std::sqrt(0.5));
                });
                EXPECT_LT(most, 0.001) << outline.width << ' ' << wide << isRound << areWhole;
            }
}

/// Whichever corner a collar's ring begins beside, its flat sides are flat and its corners have as few spans as the others.
TEST(ProfiledNetworks, CollarsAreAsSimpleAllRound) {
    constexpr double kWide = 10;
    const Outline outline{60, 40, 12};
    Curves curves;
    for (const double way : {0., kWide}) curves.push_back(outline.wholeRing(way, way));
    // Lines stand at both ends of each arc, which parts the collar into four corners and four flat
    // sides.
    for (int corner = 0; corner < 4; ++corner)
        for (const double end : {0., 1.})
            curves.emplace_back(
                polyline({outline.at(corner, end, 0, 0), outline.at(corner, end, kWide, kWide)}));
    const auto faces = facesBetween(curves);
    ASSERT_EQ(faces.size(), 8u);
    for (const NetworkFace& face : faces) {
        const zq_surface& s = *face.surface;
        // Asked of all eight, so that no face pays for the place where a ring begins.
        EXPECT_LE(std::max(s.u.spans, s.v.spans), 3);
    }
    checkAll(faces, [&](const Point& p) { EXPECT_NEAR(outline.outside(p), p[2], 1e-3); });
}

/// With lines at the middles of the sides alone, the corners are as near as these tell, however their rings were picked.
TEST(ProfiledNetworks, FramesBowRoundCornersBetweenFewLines) {
    const Outline outline{50, 30, 10};
    constexpr double kBroad = 20, kBow = 5;
    for (const bool areWhole : {true, false}) {
        Curves curves;
        for (const double outside : {0., kBroad}) {
            if (areWhole)
                curves.push_back(outline.wholeRing(outside, 0));
            else
                std::ranges::move(outline.ring(outside, 0), std::back_inserter(curves));
        }
        for (int side = 0; side < 4; ++side) {
            const auto at = [&](double outside, double z) {
                const double x = outline.width + outside, y = outline.depth + outside;
                return side % 2 ? Point(0, side == 1 ? y : -y, z) : Point(side == 0 ? x : -x, 0, z);
            };
            curves.emplace_back(arc(at(0, 0), at(kBroad / 2, kBow), at(kBroad, 0)));
        }
        // Radius of the circle through both feet and the top: (100 + 25) / 10 = 12.5, so its
        // centre lies 7.5 below the rings.
        constexpr double kRadius = (kBroad * kBroad / 4 + kBow * kBow) / (2 * kBow);
        double most = 0;
        checkAll(facesBetween(curves), [&](const Point& p) {
            most = std::max(
                most, std::abs(std::hypot(outline.outside(p) - kBroad / 2, p[2] + kRadius - kBow) - kRadius));
        });
        EXPECT_LT(most, 0.6) << areWhole;
    }
}

/// Lines rise, fall and rise again between outlines in one plane, and more of them stand on one side than on the other.
TEST(ProfiledNetworks, FramesKeepTheirSwingRoundCorners) {
    const Outline outline{50, 30, 10};
    constexpr double kBroad = 12, kSwing = 18;
    Curves curves;
    for (const double outside : {0., kBroad}) curves.push_back(outline.wholeRing(outside, 0));
    // `foot` lies on the inner outline, and `out` is a unit vector square to its side.
    const auto addLine = [&](const Point& foot, const Point& out) {
        zq_spline* line = zq_bld_bs(3, nullptr, nullptr, 0, 3, 1, 0, ZQ_FORM_OPEN);
        // Three equal knots at each end make it a single Bézier span, so it starts and ends at its
        // outer control points.
        line->knots = {0, 0, 0, 1, 1, 1};
        const double heights[] = {0, kSwing / 3, -kSwing / 3, 0};
        for (int i = 0; i < 4; ++i) {
            const double way = kBroad * i / 3,
                         place[] = {foot[0] + way * out[0], foot[1] + way * out[1], heights[i]};
            std::copy_n(place, 3, line->cv(i));
        }
        curves.emplace_back(line);
    };
    // Five lines in all, two of them on the side at x = 50, part the frame into the five faces
    // expected below.
    for (const double y : {-10., 10.}) addLine({50, y, 0}, {1, 0, 0});
    addLine({-50, 0, 0}, {-1, 0, 0}), addLine({0, 30, 0}, {0, 1, 0}), addLine({0, -30, 0}, {0, -1, 0});
    const auto faces = facesBetween(curves);
    EXPECT_EQ(faces.size(), 5U);
    double most = 0;
    checkAll(faces, [&](const Point& p) {
        const double t = outline.outside(p) / kBroad;
        // The heights 0, 6, -6, 0 give 18 * t * (1 - t) * (1 - 2 * t): 1.69 at a quarter of the
        // way, 0 halfway and -1.69 at three quarters.
        most = std::max(most, std::abs(p[2] - kSwing * t * (1 - t) * (1 - 2 * t)));
    });
    EXPECT_LT(most, 0.001);
}

/// Sides hardly longer than they are wide have the section that their mitres show, too.
TEST(ProfiledNetworks, ShortSidesOfFramesStandOnBentPanels) {
    constexpr double kX = 60, kY = 80, kWide = 20, kHigh = 20, kBend = 400;
    // 0 at both rings and 20 halfway, with `in` counted inwards from the outer ring.
    const auto heightAt = [](double in) { return 4 * kHigh * in / kWide * (1 - in / kWide); };
    // Draws a flat curve on a cylinder of radius 400 about an axis along y: x becomes the way
    // round it and z the height above it. So (60, 0, 0) lands at (59.78, 0, -4.49).
    const auto drawn = [&](const std::function<Point(double)>& at) {
        nurbs::FittedFunction f;
        f.value = [&](double t, double* out) {
            const Point p = at(t);
            const double angle = p[0] / kBend, r = kBend + p[2];
            return out[0] = r * std::sin(angle), out[1] = p[1], out[2] = r * std::cos(angle) - kBend, true;
        };
        return nurbs::asSpline(std::move(*nurbs::fitFunction(f, 1e-5)));
    };
    Curves curves;
    for (int corner = 0; corner < 4; ++corner) {
        const auto at = [&](int its, double in) {
            return Point((its % 4 == 0 || its % 4 == 3 ? 1 : -1) * (kX - in),
                         (its % 4 < 2 ? 1 : -1) * (kY - in), heightAt(in));
        };
        for (const double in : {0., kWide})
            curves.emplace_back(
                drawn([&](double t) { return at(corner, in) + t * (at(corner + 1, in) - at(corner, in)); }));
        curves.emplace_back(drawn([&](double t) { return at(corner, t * kWide); }));
    }
    const auto faces = facesBetween(curves);
    EXPECT_EQ(faces.size(), 4);
    double most = 0;
    checkAll(faces, [&](const Point& p) {
        // Rolls the place flat again to compare it with the flat frame, where the nearer side
        // tells how far in it is.
        const double x = kBend * std::atan2(p[0], p[2] + kBend), z = std::hypot(p[0], p[2] + kBend) - kBend;
        most = std::max(most, std::abs(z - heightAt(std::min(kX - std::abs(x), kY - std::abs(p[1])))));
    });
    EXPECT_LT(most, 0.2);
}

/// A bead's section stands on its panel all round, as square to it or as upright as it is drawn. Where a ring runs along its top, that tells
/// how it leans.
TEST(ProfiledNetworks, BeadsStandOnBentPanels) {
    const Outline outline{80, 50, 20};
    constexpr double kRadius = 5, kBend = 300;
    const auto riseAt = [](double x, double y) { return x * x / 500 - y * y / 900 + x * y / 1500; };
    struct Case {
        // Rolled panels carry the section square to them; on the others it is pushed up by
        // riseAt() and stays upright. `hasTop` adds a ring along the bead's top.
        bool isRolled, hasTop;
        std::vector<int> sides;  ///< with a section in the middle
    };
    for (const auto& [isRolled, hasTop, sides] : {Case{true, false, {0}},
                                                  {true, false, {1, 3}},
                                                  {false, false, {0, 2}},
                                                  {false, false, {0, 1, 2, 3}},
                                                  {false, true, {0}}}) {
        const auto bent = [&](const Point& p) {
            const double angle = p[0] / kBend;
            return isRolled ? Point((kBend + p[2]) * std::sin(angle), p[1],
                                    (kBend + p[2]) * std::cos(angle) - kBend)
                            : Point(p[0], p[1], p[2] + riseAt(p[0], p[1]));
        };
        // Undoes bent(), so both have to change together; the check below measures in flat places.
        const auto flat = [&](const Point& p) {
            return isRolled ? Point(kBend * std::atan2(p[0], p[2] + kBend), p[1],
                                    std::hypot(p[0], p[2] + kBend) - kBend)
                            : Point(p[0], p[1], p[2] - riseAt(p[0], p[1]));
        };
        const auto drawn = [&](const std::function<Point(double)>& at) {
            nurbs::FittedFunction f;
            f.degree = 5;
            f.value = [&](double t, double* out) { return std::copy_n(bent(at(t)).data(), 3, out), true; };
            return nurbs::asSpline(std::move(*nurbs::fitFunction(f, 1e-5)));
        };
        Curves curves;
        for (const double way : hasTop ? std::vector{0., 0.5, 1.} : std::vector{0., 1.}) {
            zq_spline* whole = nullptr;
            // ring() gives pieces, and each is bent by itself. The first becomes `whole` and the
            // others are merged into it, so one curve goes all round.
            for (const auto& piece : outline.ring(2 * kRadius * way, way == 0.5 ? kRadius : 0)) {
                zq_spline* next = drawn([&](double t) {
                    return nurbs::pointAt(*piece, std::lerp(piece->start(), piece->end(), t));
                });
                if (whole) zq_bs_merge(whole, &next);
                if (!whole) whole = next;
            }
            curves.emplace_back(whole);
        }
        for (const int side : sides)
            curves.emplace_back(drawn([&](double t) {
                // Half a circle of radius 5, from the inner ring over the top to the outer one, 10
                // further out.
                const double out = kRadius * (1 - std::cos(M_PI * t)), z = kRadius * std::sin(M_PI * t),
                             sign = side < 2 ? 1 : -1;
                return side % 2 ? Point(0, sign * (outline.depth + out), z)
                                : Point(sign * (outline.width + out), 0, z);
            }));
        const auto faces = facesBetween(curves);
        // There are as many faces round the bead as sections, and a ring along the top doubles
        // them: one section with it gives 2, four without it give 4.
        EXPECT_EQ(faces.size(), sides.size() * (1 + hasTop));
        double most = 0;
        checkAll(faces, [&](const Point& p) {
            const Point its = flat(p);
            most = std::max(most, std::abs(std::hypot(outline.outside(its) - kRadius, its[2]) - kRadius));
        });
        EXPECT_LT(most, 0.1) << isRolled << hasTop << sides.size();
    }
}

/// Nothing bends at the window's own outline: it is flat as the strip round it is.
TEST(ProfiledNetworks, WindowsWithinFlatStripsAreFlat) {
    const Outline outline{50, 30, 10};
    for (const double strip : {2.5, 10.}) {
        // A quarter of a circle with its centre at `strip` both in outside and in z: it leaves the
        // flat strip level at angle 0 and is upright after a quarter turn.
        const auto cove = [&](double angle) {
            return std::pair(strip + strip * std::sin(angle), strip - strip * std::cos(angle));
        };
        Curves curves;
        for (const auto& [outside, z] : {std::pair{0., 0.}, {strip, 0.}, cove(M_PI / 2)})
            std::ranges::move(outline.ring(outside, z), std::back_inserter(curves));
        for (int corner = 0; corner < 4; ++corner)
            for (const int end : {0, 1}) {
                const auto at = [&](double angle) {
                    const auto& [outside, z] = cove(angle);
                    return outline.at(corner, end, outside, z);
                };
                curves.emplace_back(polyline({outline.at(corner, end, 0, 0), at(0)}));
                curves.emplace_back(arc(at(0), at(M_PI / 4), at(M_PI / 2)));
            }
        double most = 0, nearest = HUGE_VAL;
        checkAll(facesBetween(curves), [&](const Point& p) {
            // The strip alone would be flat as well, so some face has to come near the centre to
            // show that the window is filled.
            nearest = std::min(nearest, distance(p, Point(0, 0, 0)));
            const double outside = outline.outside(p);
            // Whatever lies less than `strip` outside has to be flat, be it window or strip; the
            // rest follows the cove.
            most =
                std::max(most, outside < strip ? std::abs(p[2])
                                               : std::abs(std::hypot(outside - strip, p[2] - strip) - strip));
        });
        EXPECT_LT(most, 0.01) << strip;
        EXPECT_LT(nearest, 5) << "there is a window";
    }
}

/// However long its sides are: small round corners count as much there.
TEST(ProfiledNetworks, BevelsLeaveTheirWindowOpen) {
    constexpr double kBevel = 3.5;
    for (const Outline& outline : {Outline{50, 50, 2}, {250, 50, 2}}) {
        Curves curves;
        for (const double its : {0., kBevel}) curves.push_back(outline.wholeRing(its, its));
        for (const double side : {-1., 1.}) {
            const double x = side * outline.width, y = side * outline.depth, out = side * kBevel;
            curves.emplace_back(polyline({{x, 0, 0}, {x + out, 0, kBevel}}));
            curves.emplace_back(polyline({{0, y, 0}, {0, y + out, kBevel}}));
        }
        // Four faces go round the frame between these lines; a fifth would close the window.
        EXPECT_EQ(facesBetween(curves).size(), 4U) << outline.width;
    }
}

}  // namespace
