// Pairs of surfaces in general and in special positions, with what they have in common. Each seed makes another one.
#pragma once
#include <string>

#include "shapes.h"

namespace shapes {

// Makes pairs of surfaces together with what an intersection of them should tell: the length of
// the common curves, the number of single touching points, or that the surfaces coincide.
// general() places two random shapes and measures the length on a grid, whereas special() builds
// positions whose answer mostly follows from a formula. disguise() then moves both alike and
// changes seams and knots, which leaves the answer valid. Everything is drawn from one seeded
// engine, so the order of the draws decides what a seed yields.
constexpr double kTolerance = 1e-5;

// Surfaces that coincide have neither length nor touches here, just the flag.
struct Answer {
    double length = 0;
    int touches = 0;
    bool coincident = false;
};

struct Pair {
    std::string name;
    Shape a, b;
    Answer answer;
};

class PairMaker {
 public:
    explicit PairMaker(unsigned seed) : m_engine(seed) {}

    double real(double from, double to) { return std::uniform_real_distribution<double>(from, to)(m_engine); }
    int number(int count) { return std::uniform_int_distribution<int>(0, count - 1)(m_engine); }

    Pair make() { return make(number(2)); }
    // Lets the caller choose the kind, without the draw that make() spends on it.
    Pair make(bool isSpecial) {
        Pair pair = isSpecial ? special() : general();
        disguise(pair);
        return pair;
    }

 private:
    Pair general() {
        const Point axis = {real(-1, 1), real(-1, 1), real(-1, 1)};
        const auto any = [&](int kind) -> Shape {
            const double r = real(0.5, 2);
            switch (kind) {
                case 0:
                    return plane();
                case 1:
                    return sphere(r);
                case 2:
                    return tube(r, 4);
                case 3:
                    return cone(r, real(0.1, 0.12 * r), 4);
                default:
                    return torus(r + real(0.3, 1), r * real(0.3, 0.9));
            }
        };
        static const char* names[] = {"plane", "sphere", "tube", "cone", "torus"};
        // Drawn before the shapes. The name puts the smaller index first, so a tube with a plane
        // and a plane with a tube share one name.
        const int i = number(5), j = number(5);
        Shape a = any(i),
              b = any(j).turn(axis, real(-3, 3)).move(real(-1.5, 1.5), real(-1.5, 1.5), real(-1, 1));
        // Measured before the shapes are moved into the pair, and before disguise(), which doesn't
        // alter lengths.
        const double length = lengthByGrid(a, b, 300);
        return {std::string("any ") + names[std::min(i, j)] + " and " + names[std::max(i, j)],
                std::move(a),
                std::move(b),
                {length}};
    }

    Pair special() {
        const double r = real(0.5, 2), s = real(0.5, 2), pi = M_PI, e = kTolerance;
        // Half of the draws are exactly 0, the others half a tolerance too near or too far. The
        // answer is the same for all of them.
        const double near = std::array{0.0, 0.0, -0.5, 0.5}[number(4)] * e;  // still a touch
        switch (number(22)) {
            case 0:
                return {"spheres that touch", sphere(r), sphere(s).move(r + s + near, 0, 0), {0, 1}};
            case 1:
                return {"a sphere in a larger one",
                        sphere(r),
                        sphere(0.6 * r).move(0, 0.4 * r + near, 0),
                        {0, 1}};
            case 2:
                return {"spheres that just miss", sphere(r), sphere(s).move(0, 0, r + s + 2 * e), {0}};
            case 3:
                return {"a ball in its tube", sphere(r), tube(r + near, 4), {2 * pi * r}};
            case 4:
                return {"a ball too small for its tube", sphere(r), tube(r + 2 * e, 4), {0}};
            // With r = 1 and slope = 0.3 the ball's radius is 1.3 / 1.044 = 1.245, and the circle
            // on which it touches has the radius 1.245 / 1.044 = 1.193.
            case 5: {
                // It touches where the cone's normal leads through its centre.
                const double slope = real(0.1, 0.4), radius = (r + slope) / std::hypot(1, slope);
                return {"a ball in a cone",
                        sphere(radius).move(0, 0, 1),
                        cone(r, slope, r / slope * 0.9),
                        {2 * pi * radius / std::hypot(1, slope)}};
            }
            case 6:
                return {"a ball in a ring's hole", torus(r + s, s), sphere(r + near), {2 * pi * r}};
            case 7:
                return {"a pipe in a ring's hole", torus(r + s, s), tube(r + near, 4), {2 * pi * r}};
            case 8:
                return {"a ring in a pipe", torus(r + s, s), tube(r + 2 * s, 4), {2 * pi * (r + 2 * s)}};
            case 9: {
                // The centres of the two tubes are hypot(across, h) = 1 apart, the sum of their
                // radii h and 1 - h. For h = 0.6 across is 0.8, and they touch on a circle of
                // radius 3 + 0.48.
                const double h = real(0, 0.9), across = std::sqrt(1 - h * h);
                return {"rings that touch",
                        torus(3, h),
                        torus(3 + across, 1 - h).move(0, 0, h),
                        {2 * pi * (3 + across * h)}};
            }
            case 10:
                return {
                    "a plane on a ring", torus(2 + r, r), plane().move(0, 0, r + near), {2 * pi * (2 + r)}};
            // The 4 is half the tube's length, so the line on which they touch is 8 long.
            case 11:
                return {"a plane along a tube",
                        tube(r, 4),
                        plane().turn({1, 0, 0}, pi / 2).move(0, r + near, 0),
                        {8}};
            case 12:
                return {"a plane on a sphere", sphere(r), plane().move(real(-1, 1), 0, r + near), {0, 1}};
            // The shorter tube reaches at most to 3.9 and so stays beside the longer one along its
            // whole length of 6.
            case 13:
                return {
                    "tubes side by side", tube(r, 4), tube(s, 3).move(r + s + near, 0, real(-0.9, 0.9)), {6}};
            case 14: {
                // Between |r - s| and r + s, as for circles that cross: radii of 2 and 0.5 give
                // 1.6 to 2.4. The tubes then share two lines of 6 each.
                const double d = std::abs(r - s) + real(0.1, 0.9) * 2 * std::min(r, s);
                return {"parallel tubes that cross", tube(r, 4), tube(s, 3).move(d, 0, 0), {12}};
            }
            case 15:
                return {"a ball that fills a ring's tube",
                        torus(2 + r, r),
                        sphere(r).move(2 + r, 0, 0),
                        {2 * pi * r}};
            // The one special case without a formula; its length comes from the grid, as in
            // general().
            case 16: {
                const double angle = real(0.5, 1.5);
                Shape a = tube(r, 8), b = tube(r, 8).turn({1, 0, 0}, angle);
                const double length = lengthByGrid(a, b, 401);
                return {"tubes of one size through each other", std::move(a), std::move(b), {length}};
            }
            case 17:
                return {"a ball on itself", sphere(r), sphere(r).turn({1, 2, 3}, real(-3, 3)), {0, 0, true}};
            case 18:
                return {"a tube on itself", tube(r, 4), tube(r, 3).move(0, 0, real(-2, 2)), {0, 0, true}};
            case 19:
                return {"planes that overlap in part",
                        plane(),
                        plane().move(real(5, 15), real(5, 15), 0),
                        {0, 0, true}};
            // The plane cuts the ring's tube on both sides of the axis, in two circles of radius
            // s.
            case 20:
                return {"a plane through a ring's axis",
                        torus(r + s, s),
                        plane().turn({1, 0, 0}, pi / 2),
                        {4 * pi * s}};
            // The ball is wider than the tube and comes out at both sides in a circle of radius r.
            // These lie at most about 2.24 from the middle, well within the tube's 4.
            default:
                return {"a ball on an axis", tube(r, 4), sphere(r * real(1.1, 1.5)), {4 * pi * r}};
        }
    }

    /// The same shapes elsewhere, with other seams and parameters.
    void disguise(Pair& pair) {
        // Axis, angle and shift are drawn once for both shapes, so their position to each other
        // stays.
        const Point axis = {real(-1, 1), real(-1, 1), real(-1, 1)};
        const double angle = real(-3, 3);
        const Point by = {real(-5, 5), real(-5, 5), real(-5, 5)};
        for (Shape* s : {&pair.a, &pair.b}) {
            // About its own axis: seams come to lie anywhere, and often on each other.
            const double turn = number(2) ? 0 : number(2) ? M_PI / 2 * number(4) : real(-3, 3);
            // Only a round shape covers itself again after such a turn; another one would leave
            // its place and spoil the answer.
            if (s->isRound)
                zq_rotate(s->surface.get(), s->motion.origin.data(), s->motion.axes[2].data(), turn);
            // A third of the shapes get one more knot in each direction, somewhere inside the
            // range, which splits the surface without bending it.
            if (number(3) == 0)
                for (const bool alongV : {false, true}) {
                    const auto& d = alongV ? s->surface->v : s->surface->u;
                    zq_srf_add_kn(real(d.start(), d.end()), 1, alongV, s->surface.get(), 1e-9);
                }
            *s = std::move(*s).turn(axis, angle).move(by[0], by[1], by[2]);
        }
    }

    std::mt19937 m_engine;
};

}  // namespace shapes
