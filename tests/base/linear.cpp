/*
 * Checks matrix arithmetic and the splitting of a matrix into translation, scale, rotation and
 * shear. Points are rows multiplied from the left, so in a product the left matrix acts first, and
 * a call such as rotateZ() on a matrix acts before what that matrix already held. The random tests
 * draw from a generator with a fixed seed and skip nearly flat matrices, whose inverses would
 * magnify rounding. The decomposition tests rebuild a matrix with compose() and mostly compare
 * matrices rather than angles, since different angles can describe the same rotation.
 */
#include "base/linear.h"

#include <gtest/gtest.h>

#include <random>

using namespace qxLinear;

namespace {

constexpr double kRightAngle = std::numbers::pi / 2;

struct Random {
    // The fixed seed starts a new Random at the same sequence, so a failure can be repeated.
    std::mt19937 engine{20};
    double operator()(double from, double to) {
        return std::uniform_real_distribution<double>(from, to)(engine);
    }
    Vector vector(double size) { return {(*this)(-size, size), (*this)(-size, size), (*this)(-size, size)}; }
    AffineMatrix matrix(double size) {
        AffineMatrix m;
        m.setFrame(Point(vector(size)), vector(size), vector(size), vector(size));
        return m;
    }
};

void expectNear(const Point& actual, const Point& expected, double tolerance = 1e-12) {
    EXPECT_TRUE(equivalent(actual, expected, tolerance))
        << actual[0] << ' ' << actual[1] << ' ' << actual[2] << " instead of " << expected[0] << ' '
        << expected[1] << ' ' << expected[2];
}

TEST(LinearMatrix, LastCallActsFirstAndPointsAreRows) {
    AffineMatrix m;
    m.translate(10, 20, 30);
    m.rotateZ(kRightAngle);
    m.scale(2, 3, 4);
    // (1, 1, 1) is scaled to (2, 3, 4), turned to (-3, 2, 4) and then moved.
    expectNear(Point(1, 1, 1) * m, Point(7, 22, 34));

    // Each row is where an axis goes: x is doubled and turned onto y, y is tripled and turned onto
    // -x, and the last row is the translation.
    const double byHand[4][4] = {{0, 2, 0, 0}, {-3, 0, 0, 0}, {0, 0, 4, 0}, {10, 20, 30, 1}};
    EXPECT_TRUE(equivalent(m, AffineMatrix(byHand), 1e-12));
    double back[4][4];
    AffineMatrix(byHand).get(back);
    EXPECT_TRUE(std::equal(back[0], back[0] + 16, byHand[0]));

    AffineMatrix move, grow(2.0);
    move.translate(1, 0, 0);
    // Grown first, 1 becomes 2 and moves to 3; moved first, 1 becomes 2 and grows to 4.
    expectNear(Point(1, 0, 0) * (grow * move), Point(3, 0, 0));
    expectNear(Point(1, 0, 0) * (move * grow), Point(4, 0, 0));
    AffineMatrix before = grow, after = grow;
    before.preMult(move);
    after.postMult(move);
    EXPECT_EQ(before, move * grow);
    EXPECT_EQ(after, grow * move);
}

TEST(LinearMatrix, RotationsAreRightHanded) {
    const Vector x(1, 0, 0), y(0, 1, 0), z(0, 0, 1);
    AffineMatrix aboutX, aboutY, aboutZ;
    aboutX.rotateX(kRightAngle);
    aboutY.rotateY(kRightAngle);
    aboutZ.rotateZ(kRightAngle);
    EXPECT_TRUE(equivalent(y * aboutX, z, 1e-15));
    EXPECT_TRUE(equivalent(z * aboutY, x, 1e-15));
    EXPECT_TRUE(equivalent(x * aboutZ, y, 1e-15));

    for (int i = 0; i < 3; ++i) {
        AffineMatrix general, special;
        general.rotate(Normal::axis(i), 0.7);
        i == 0 ? special.rotateX(0.7) : i == 1 ? special.rotateY(0.7) : special.rotateZ(0.7);
        EXPECT_TRUE(equivalent(general, special, 1e-15)) << "axis " << i;
    }
}

TEST(LinearMatrix, InverseUndoesAtEveryScale) {
    Random random;
    for (const double size : {1e-60, 1e-3, 1.0, 1e5, 1e60}) {
        for (int i = 0; i < 200; ++i) {
            AffineMatrix m = random.matrix(1.0);
            if (std::abs(m.det3x3()) < 1e-2) continue;
            // The three factors multiply to 1, so the determinant stays as tested above while the
            // rows differ in size by up to 1e120.
            m.scale(size, 1.0, 1.0 / size);
            const std::optional<AffineMatrix> inverse = m.inverse();
            ASSERT_TRUE(inverse);
            const AffineMatrix round = m * *inverse;
            // Only the diagonal is compared: rounding errors off it are multiplied by the ratio of
            // two scale factors and may be huge.
            for (int axis = 0; axis < 3; ++axis)
                EXPECT_TRUE(equivalent(round[axis][axis], 1.0, 1e-11)) << "scale " << size;
            // The inverse divides by the scale factors, so the error at the origin grows with the
            // larger of size and 1 / size.
            expectNear(m.translation() * *inverse, Point(), 1e-11 * std::max(size, 1.0 / size));
        }
    }
}

TEST(LinearMatrix, FlatMatricesHaveNoInverse) {
    AffineMatrix flat, line;
    flat.scale(1, 1, 0);
    // The second row is twice the first, so the determinant is 0 although no row is.
    line.set(1, 2, 3, 2, 4, 6, 0, 0, 1, 5, 5, 5);
    for (AffineMatrix m : {flat, line}) {
        const AffineMatrix before = m;
        EXPECT_FALSE(m.isInvertible());
        EXPECT_FALSE(m.invert());
        EXPECT_EQ(m, before);
    }
    // A surface pressed onto the floor still has a normal.
    EXPECT_TRUE(equivalent(Normal(1, 1, 1) * flat.normalMatrix(), Normal::zAxis, 1e-15));
}

TEST(LinearMatrix, PlanesKeepTheirPointsAndTheirSides) {
    Random random;
    for (int i = 0; i < 500; ++i) {
        AffineMatrix m = random.matrix(2.0);
        if (std::abs(m.det3x3()) < 1e-2) continue;
        const ParamPlane plane(Point(random.vector(5)), random.vector(1), random.vector(1));
        const Point inside = plane.eval(random(-3, 3), random(-3, 3));
        const Plane carried = plane.plane() * m;
        EXPECT_NEAR(carried.eval(inside * m), 0.0, 1e-10);
        // A point on the side of the normal must stay on the positive side, even where the random
        // matrix mirrors space.
        EXPECT_GT(carried.eval((inside + plane.normal()) * m), 0.0);
        expectNear((plane * m).eval(0.3, 0.4), plane.eval(0.3, 0.4) * m, 1e-10);
    }
}

TEST(LinearMatrix, MirrorReflectsAboutThePlane) {
    AffineMatrix m;
    m.mirror(Plane(Point(1, 0, 0), Normal(1, 1, 0)));
    expectNear(Point(1, 0, 0) * m, Point(1, 0, 0));
    // The point lies sqrt(2) from the plane along (1, 1, 0) / sqrt(2); going back twice that
    // distance subtracts (2, 2, 0).
    expectNear(Point(2, 1, 5) * m, Point(0, -1, 5));
    EXPECT_TRUE(equivalent(m * m, AffineMatrix(), 1e-15));
}

TEST(LinearMatrix, ProjectionsAreUndoneAndDivided) {
    ProjMatrix centre;
    centre[2][3] = -0.1;  // An eye ten units above the plane that everything is thrown onto.
    // The fourth coordinate becomes 1 - 0.1 * 5 = 0.5, and dividing by it doubles the point.
    expectNear(Point(1, 2, 5) * centre, Point(2, 4, 10));
    Random random;
    for (int i = 0; i < 200; ++i) {
        ProjMatrix m = ProjMatrix(random.matrix(1.0)) * centre;
        const std::optional<ProjMatrix> inverse = m.inverse();
        if (!inverse) continue;
        const Point p(random.vector(1.0));
        const HPoint back = HPoint(p) * m * *inverse;
        expectNear(Point(back.data()), p, 1e-7);
    }
    // A row of zeros makes the 4x4 determinant 0.
    centre[1][0] = centre[1][1] = centre[1][2] = centre[1][3] = 0.0;
    EXPECT_FALSE(centre.invert());
}

// What hearthDecompose gives, put together the way a scene node does.
AffineMatrix compose(const Point& translation, const Vector& scale, const Vector& rotation,
                     const Vector& shear = Vector()) {
    // As later calls act earlier, a point is scaled, slanted, turned about x, y and z, and finally
    // moved. Rotations are in degrees. A change of this order would no longer match what
    // hearthDecompose() gives.
    AffineMatrix m;
    m.translate(Vector(translation));
    m.rotateZ(toRadians(rotation.z()));
    m.rotateY(toRadians(rotation.y()));
    m.rotateX(toRadians(rotation.x()));
    AffineMatrix slant;
    // On a row vector, shear.x() adds y to x, shear.y() adds z to x, and shear.z() adds z to y.
    slant.set(1, 0, 0, shear.x(), 1, 0, shear.y(), shear.z(), 1, 0, 0, 0);
    m.preMult(slant);
    m.scale(scale.x(), scale.y(), scale.z());
    return m;
}

void expectRoundTrip(const AffineMatrix& m, const std::string& what, double size = 1.0) {
    Point translation;
    Vector scale, rotation, shear;
    ASSERT_TRUE(hearthDecompose(m, translation, scale, rotation, shear)) << what;
    EXPECT_TRUE(equivalent(compose(translation, scale, rotation, shear), m, 1e-11 * size)) << what;
}

TEST(LinearDecompose, RandomMatricesComeBack) {
    Random random;
    for (int i = 0; i < 2000; ++i) expectRoundTrip(random.matrix(3.0), "matrix " + std::to_string(i));
}

TEST(LinearDecompose, TransformsOfNodesComeBackWithoutShear) {
    // At 90 degrees about y, the turns about x and z share an axis and only their combination is
    // determined. The values just beside it test the passage into that case.
    const double angles[] = {-180, -90, -90 + 1e-7, -37, 0, 1e-9, 45, 90 - 1e-6, 90, 135};
    const Vector scales[] = {{1, 1, 1},   {2, 3, 0.5}, {-1, 1, 1},   {1, 1, -4},       {-2, -2, -2},
                             {-1, -1, 1}, {1, 1, 0},   {0, 2, 3},    {2, 0, 0},        {0, 0, 5},
                             {0, -1, 0},  {0, 0, 0},   {1e-9, 1, 1}, {1, 1e-12, 1e-6}, {1e6, 1, 1e-6}};
    for (const double x : angles)
        for (const double y : angles)
            for (const double z : angles)
                for (const Vector& s : scales) {
                    const AffineMatrix m = compose(Point(1, -2, 3), s, Vector(x, y, z));
                    Point translation;
                    Vector scale, rotation, shear;
                    ASSERT_TRUE(hearthDecompose(m, translation, scale, rotation, shear));
                    // The matrix was built without shear, so none may be reported, not even where
                    // a zero scale leaves the direction of an axis open.
                    ASSERT_TRUE(equivalent(shear, Vector(), 1e-9));
                    ASSERT_TRUE(equivalent(compose(translation, scale, rotation), m, 1e-9))
                        << "rotation " << x << ' ' << y << ' ' << z << " scale " << s[0] << ' ' << s[1] << ' '
                        << s[2];
                }
}

TEST(LinearDecompose, ReadsBackWhatADesignerTyped) {
    // The sign of a mirroring could be moved to another axis by a half turn: scale (-1, 1, 1)
    // equals (1, -1, 1) turned by 180 degrees about z. These cases pin down that it comes back on
    // the axis it was given for.
    const struct {
        Vector scale, rotation;
    } cases[] = {{{1, 1, 1}, {0, 0, 90}},  {{2, 3, 4}, {30, -60, 120}}, {{-1, 1, 1}, {0, 0, 0}},
                 {{1, -2, 1}, {10, 0, 0}}, {{1, 1, 0}, {0, 0, 20}},     {{0, 0, 0}, {0, 0, 0}}};
    for (const auto& c : cases) {
        Point translation;
        Vector scale, rotation, shear;
        ASSERT_TRUE(hearthDecompose(compose(Point(4, 5, 6), c.scale, c.rotation), translation, scale,
                                    rotation, shear));
        EXPECT_EQ(translation, Point(4, 5, 6));
        EXPECT_TRUE(equivalent(scale, c.scale, 1e-12))
            << c.scale[0] << ' ' << c.scale[1] << ' ' << c.scale[2];
        EXPECT_TRUE(equivalent(rotation, c.rotation, 1e-12))
            << rotation[0] << ' ' << rotation[1] << ' ' << rotation[2];
    }
}

TEST(LinearDecompose, RefusesWhatNoNodeCanDo) {
    const double nan = std::numeric_limits<double>::quiet_NaN();
    AffineMatrix shadow, twins, broken;
    // With scale, shear and rotation, the determinant is the product of the scales, so a flat
    // matrix needs a scale of 0 and with it a row of zeros. Here the first two rows are opposite
    // but not zero; in twins the third row is twice the first plus the second.
    shadow.set(0.5, -0.5, 0, -0.5, 0.5, 0, 0, 0, 1, 0, 0, 0);
    twins.set(1, 2, 3, 0, 1, 0, 2, 5, 6, 0, 0, 0);
    broken.set(1, 0, 0, 0, nan, 0, 0, 0, 1, 0, 0, 0);
    for (const AffineMatrix& m : {shadow, twins, broken}) {
        Point translation(7, 7, 7);
        Vector scale, rotation, shear;
        EXPECT_FALSE(hearthDecompose(m, translation, scale, rotation, shear));
        // A refusal leaves the caller's translation as it was.
        EXPECT_EQ(translation, Point(7, 7, 7));
    }
}

}  // namespace
