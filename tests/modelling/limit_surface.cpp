/*
 * Checks the limit surfaces that `limitSurfaces` builds from a subdivision cage, partly against
 * OpenSubdiv and partly against themselves. `TrueLimit` refines the same cage with OpenSubdiv and
 * evaluates single points, while `Body` keeps the surfaces of a cage together with the index where
 * each face's surfaces begin, so that a half-edge can be turned into points on both of its sides.
 * Everything rests on one order: surfaces come in the order of the faces passed in, one for a face
 * of four sides and one per corner otherwise. Comparisons are exact where two ways must give the
 * same numbers, and have a tolerance where rounding may differ.
 */
#include "modelling/limit_surface.h"

#include <gmock/gmock.h>
#include <opensubdiv/far/patchMap.h>
#include <opensubdiv/far/patchTableFactory.h>
#include <opensubdiv/far/primvarRefiner.h>
#include <opensubdiv/far/ptexIndices.h>
#include <opensubdiv/far/topologyDescriptor.h>
#include <opensubdiv/far/topologyRefinerFactory.h>

#include <chrono>
#include <memory>
#include <numbers>

#include "base/linear/matrix.h"
#include "base/linear/shapes.h"
#include "cages.h"
#include "modelling/cage_shapes.h"
#include "modelling/limit_pieces.h"

namespace {

namespace Far = OpenSubdiv::Far;
using namespace cages;
using qxDGA::limitSurfaces;
using qxGeom::kNone;
using qxLinear::Vector;
using qxZQ::zqCompactSurface;

/// What OpenSubdiv says about the limit of a whole cage.
class TrueLimit {
 public:
    // Takes the corner numbers of the cage directly as OpenSubdiv's vertex numbers, so the
    // vertices must be numbered from 0 to `vertexCount()` - 1 without holes. Faces are passed in
    // the order of `allFaces`, which makes OpenSubdiv number its squares the way `limitSurfaces`
    // orders its surfaces.
    explicit TrueLimit(const SubdivControlCage& cage) {
        std::vector<int> sides, corners, creases;
        std::vector<float> sharpness;
        for (const int32_t f : allFaces(cage)) {
            const auto list = cage.corners(f);
            sides.push_back(int(list.size()));
            corners.insert(corners.end(), list.begin(), list.end());
        }
        for (int32_t e = 0; e < cage.edgeEnd(); ++e)
            if (cage.edge(e) > 0) {
                creases.insert(creases.end(), {cage.from(e), cage.to(e)});
                sharpness.push_back(cage.edge(e));
            }
        // The descriptor only stores pointers into the vectors above, which therefore have to live
        // and stay unchanged until the refiner has been created.
        Far::TopologyDescriptor descriptor;
        descriptor.numVertices = cage.vertexCount();
        descriptor.numFaces = int(sides.size());
        descriptor.numVertsPerFace = sides.data();
        descriptor.vertIndicesPerFace = corners.data();
        descriptor.numCreases = int(sharpness.size());
        descriptor.creaseVertexIndexPairs = creases.data();
        descriptor.creaseWeights = sharpness.data();
        OpenSubdiv::Sdc::Options scheme;
        // Borders become sharp curves, and a corner vertex with a single face is held in place;
        // with another setting the two limits would differ beside borders.
        scheme.SetVtxBoundaryInterpolation(OpenSubdiv::Sdc::Options::VTX_BOUNDARY_EDGE_AND_CORNER);
        using Factory = Far::TopologyRefinerFactory<Far::TopologyDescriptor>;
        m_refiner.reset(
            Factory::Create(descriptor, Factory::Options(OpenSubdiv::Sdc::SCHEME_CATMARK, scheme)));
        // Refinement around irregular places stops at level 5. The refiner must be refined with
        // the settings that this very object gives, as the patch table is then built from those
        // levels.
        Far::PatchTableFactory::Options options(5);
        options.useInfSharpPatch = true;
        // Weights and local points are asked for in double below, and the table only has them in
        // the precision chosen here.
        options.SetPatchPrecision<double>();
        options.SetEndCapType(Far::PatchTableFactory::Options::ENDCAP_GREGORY_BASIS);
        m_refiner->RefineAdaptive(options.GetRefineAdaptiveOptions());
        m_table.reset(Far::PatchTableFactory::Create(*m_refiner, options));
        // One array for everything a patch can refer to: the cage's own vertices, then the
        // vertices of each refined level, and last the local points of the Gregory patches.
        m_points.resize(m_refiner->GetNumVerticesTotal() + m_table->GetNumLocalPoints());
        for (int v = 0; v < cage.vertexCount(); ++v) m_points[v].at = Vector(cage.vertex(v));
        const Far::PrimvarRefinerReal<double> primvars(*m_refiner);
        // Each level is computed from the one before, so `from` and `to` move through the array by
        // the size of the level they leave.
        Sum* from = m_points.data();
        for (int level = 1; level <= m_refiner->GetMaxLevel(); ++level) {
            Sum* to = from + m_refiner->GetLevel(level - 1).GetNumVertices();
            primvars.Interpolate(level, from, to);
            from = to;
        }
        // Local points are combinations of refined vertices, so this has to come after the last
        // level is filled in.
        m_table->GetLocalPointStencilTable<double>()->UpdateValues(
            m_points.data(), m_points.data() + m_refiner->GetNumVerticesTotal());
        m_map = std::make_unique<Far::PatchMap>(*m_table);
    }
    // The square is a face with four sides, or one corner's part of another face, with u and v
    // from 0 to 1. The map finds the patch that covers the place, and the result is the weighted
    // sum of its control points. The handle is used without a test, so the square has to exist.
    Vector at(int square, double u, double v) const {
        const auto* handle = m_map->FindPatch(square, u, v);
        // Gregory patches have 20 control points, the most among the patches made here; regular
        // ones have 16.
        double weights[20];
        m_table->EvaluateBasis(*handle, u, v, weights);
        const auto points = m_table->GetPatchVertices(*handle);
        Vector sum;
        for (int i = 0; i < points.size(); ++i) sum += weights[i] * m_points[points[i]].at;
        return sum;
    }

 private:
    // `Clear` and `AddWithWeight` are the names OpenSubdiv's templates call on whatever they
    // interpolate. A target is cleared before weights are added to it.
    struct Sum {
        Vector at;
        void Clear(void* = nullptr) { at = {}; }
        void AddWithWeight(const Sum& other, double weight) { at += weight * other.at; }
    };
    std::unique_ptr<Far::TopologyRefiner> m_refiner;
    std::unique_ptr<Far::PatchTable> m_table;
    std::unique_ptr<Far::PatchMap> m_map;
    std::vector<Sum> m_points;
};

// A point of a surface with its first derivatives along u and v. The normal is their normalised
// cross product, so it turns round when u and v are exchanged, and it needs derivatives that are
// neither zero nor parallel.
struct Place {
    Vector point, u, v;
    Vector normal() const { return normalised(cross(u, v)); }
    static Vector normalised(const Vector& v) { return v / v.length(); }
};
Place placeOn(const zqCompactSurface& surface, double u, double v) {
    // With first derivatives asked for, `eval` writes three triples: the point at 0, the
    // derivative along u at 3 and the one along v at 6.
    double out[9];
    EXPECT_TRUE(surface.eval(u, v, 1, out));
    return {Vector(out), Vector(out + 3), Vector(out + 6)};
}

/// The surfaces of all faces, found by half-edges.
class Body {
 public:
    explicit Body(const SubdivControlCage& of, const qxDGA::CageMirror* mirror = nullptr) : cage(of) {
        const auto faces = allFaces(cage);
        surfaces = limitSurfaces(cage, faces, mirror);
        for (const int32_t f : faces) {
            // The running count is the index of the face's first surface. A square followed by a
            // pentagon gives 0 and 1, and the next face starts at 6.
            m_first[f] = m_count;
            m_count += qxDGA::limitSurfaceCount(cage, f);
        }
    }
    /// On a side of its face, which starts at 0.
    Place onEdge(int32_t e, double t) const {
        const int32_t f = cage.faceOf(e);
        // The number of the side is found by walking round the face from its first edge until `e`
        // comes up, so `e` must belong to that face.
        int k = 0;
        for (int32_t each = cage.firstEdge(f); each != e; each = cage.next(each)) ++k;
        const int n = cage.sideCount(f), first = m_first.at(f);
        // Without four sides, a side is shared by the squares of its two corners. The first half
        // runs along u in square k, the second backwards along v in the next one: t = 0.25 is u =
        // 0.5 in square k, and t = 0.75 is v = 0.5 in square k + 1. Both reach 1 in the middle of
        // the side, and the remainder leads from the last corner to the first.
        if (n != 4)
            return t <= 0.5 ? placeOn(surfaces[first + k], 2 * t, 0)
                            : placeOn(surfaces[first + (k + 1) % n], 0, 2 - 2 * t);
        const auto [u, v] = qxDGA::placeInSquare(k, t, 0);
        return placeOn(surfaces[first], u, v);
    }
    struct Seam {
        double gap = 0, degrees = 0;
    };
    /// The worst along edges inside; angles along smooth ones.
    Seam worstSeam() const {
        Seam worst;
        for (int32_t e = 0; e < cage.edgeEnd(); ++e) {
            if (!cage.hasEdge(e) || cage.twin(e) == kNone) continue;
            // Places lie closer together towards the start of the edge. As the twin gets its turn
            // in the loop too, the far end is looked at just as closely.
            for (const double t : {0.004, 0.03, 0.08, 0.13, 0.19, 0.24, 0.3, 0.5, 0.7, 0.85, 0.97}) {
                const Place a = onEdge(e, t), b = onEdge(cage.twin(e), 1 - t);
                worst.gap = std::max(worst.gap, (a.point - b.point).length());
                // A crease is meant to have an angle, so there only the gap counts.
                if (cage.edge(e) > 0) continue;
                // For angles this small the sine is far more exact than the cosine, which hardly
                // leaves 1. Rounding can lift the length slightly above 1, where `asin` would give
                // NaN.
                const double sine = std::min(1.0, cross(a.normal(), b.normal()).length());
                worst.degrees = std::max(worst.degrees, qxLinear::toDegrees(std::asin(sine)));
            }
        }
        return worst;
    }

    const SubdivControlCage cage;
    std::vector<zqCompactSurface> surfaces;

 private:
    std::map<int32_t, int> m_first;
    int m_count = 0;
};

// Knots and control points have to be equal to the last bit, which is what callers rely on who
// compute some faces anew and keep the others.
bool isSame(const zqCompactSurface& a, const zqCompactSurface& b) {
    return a.knotsu == b.knotsu && a.knotsv == b.knotsv && a.cvs == b.cvs;
}

TEST(LimitSurface, IsOpenSubdivsOutsideTheCaps) {
    for (unsigned seed = 0; seed < 12; ++seed) {
        // Surface i is compared with OpenSubdiv's square i, so a wrong order of surfaces fails
        // here as well. The samples stay at least 0.26 away from the sides of the square.
        const SubdivControlCage cage = random(seed);
        const TrueLimit limit(cage);
        const auto surfaces = limitSurfaces(cage, allFaces(cage));
        for (size_t i = 0; i < surfaces.size(); ++i)
            for (const double u : {0.26, 0.5, 0.7})
                for (const double v : {0.3, 0.45, 0.74})
                    ASSERT_LT((placeOn(surfaces[i], u, v).point - limit.at(int(i), u, v)).length(), 1e-12)
                        << "seed " << seed << ", square " << i << " at " << u << ", " << v;
    }
}

TEST(LimitSurface, LeavesNoGapsAndNoKinks) {
    for (unsigned seed = 0; seed < 20; ++seed) {
        const auto seam = Body(random(seed, 8, seed % 2)).worstSeam();
        EXPECT_LT(seam.gap, 1e-13) << seed;
        EXPECT_LT(seam.degrees, 0.1) << seed;
    }
    // As people draw them, at any size, and far away.
    for (const double size : {1e-3, 1.0, 1e5})
        for (const double x : {0.0, 1e7}) {
            SubdivControlCage cage = box(size, 2 * size, 3 * size);
            cage.eachVertex([&](int32_t v) { cage.editVertex(v)[0] += x; });
            // Only the smallest box at 1e7 is left out, as 0.01 is more than 0.001. Neighbouring
            // doubles are about 2e-9 apart there, which is too coarse for the shape of such a box.
            if (x * 1e-9 > size) continue;
            const auto seam = Body(cage).worstSeam();
            EXPECT_LT(seam.gap, 1e-14 * size + 1e-15 * x);
            // The bounds grow with the distance and, for angles, shrink with the size: at 1e7 a
            // box of size 1 may show about 10 degrees, one of size 1e5 only 0.0301.
            EXPECT_LT(seam.degrees, 0.03 + 1e-6 * x / size);
        }
}

TEST(LimitSurface, SoftCreasesLeaveNoGapsEither) {
    const std::vector<int32_t> low = {0, 1, 2, 3, 4, 5}, high = {11, 10, 9, 8, 7, 6};
    std::vector<Point> points;
    // Both lists are reversed so that each rim edge is run through in opposite directions by the
    // end and by the side next to it, as twins require.
    cages::FaceList faces = {{low.rbegin(), low.rend()}, {high.rbegin(), high.rend()}};
    for (const double z : {0, 2})
        for (int i = 0; i < 6; ++i) points.emplace_back(std::cos(i * M_PI / 3), std::sin(i * M_PI / 3), z);
    for (int i = 0; i < 6; ++i) faces.push_back({i, (i + 1) % 6, 6 + (i + 1) % 6, 6 + i});
    // Whole and fractional values are both needed, since a semi-sharp crease loses 1 with each
    // subdivision and a fraction leaves a blend of smooth and sharp at its last step.
    for (const float sharpness : {0.3F, 1.F, 2.5F, 3.5F, 4.F, 6.F, 8.F, 9.5F}) {
        SubdivControlCage prism = cages::cageOf(points, faces);
        for (const auto& rim : {low, high})
            for (int i = 0; i < 6; ++i) crease(prism, rim[i], rim[(i + 1) % 6], sharpness);
        // Pieces beside it are that small, and tell of control points far away.
        EXPECT_LT(Body(prism).worstSeam().gap, 1e-8) << sharpness;
    }
}

TEST(LimitSurface, WhatIsReadOffTheCageIsTheLimit) {
    // A mirror that nothing lies on has all faces beside borders refined.
    const qxLinear::Plane far(Point(0, 0, 1e6), qxLinear::Normal(0, 0, 1));
    const qxDGA::CageMirror mirror{far, 1e-3};
    const auto cage = cages::sheet(7, 5, [](int x, int y) { return 0.3 * x * y - 0.1 * x * x; });
    const auto faces = cages::allFaces(cage);
    // The control points must agree exactly, so reading them off the cage and refining have to
    // arrive at the same bits, not just at the same shape.
    const auto plain = limitSurfaces(cage, faces), refined = limitSurfaces(cage, faces, &mirror);
    ASSERT_EQ(plain.size(), refined.size());
    for (size_t i = 0; i < plain.size(); ++i) EXPECT_EQ(plain[i].cvs, refined[i].cvs) << i;
}

// The reflection would lie where there are faces already.
TEST(LimitSurface, WhatCrossesTheMirrorIsNotReflected) {
    auto cage = cages::sheet(3, 2, [](int x, int y) { return 0.3 * x * y; });
    // Each face of this sheet touches the line y = 1, so removing two opens borders right on the
    // mirror while faces remain on both sides of it. Such a border looks like one to be reflected,
    // but the result has to be that without a mirror.
    cage.removeFace(5);
    cage.removeFace(0);
    const qxDGA::CageMirror mirror{{Point(0, 1, 0), qxLinear::Normal(0, 1, 0)}, 1e-3};
    const auto faces = cages::allFaces(cage);
    const auto plain = limitSurfaces(cage, faces), reflected = limitSurfaces(cage, faces, &mirror);
    ASSERT_EQ(plain.size(), reflected.size());
    for (size_t i = 0; i < plain.size(); ++i) EXPECT_EQ(plain[i].cvs, reflected[i].cvs) << i;
}

TEST(LimitSurface, SharpEdgesStay) {
    // A cubic curve through the vertices of the edges themselves.
    SubdivControlCage cage = box();
    for (const auto& [a, b] : {std::pair{4, 5}, {5, 7}, {7, 6}, {6, 4}}) crease(cage, a, b, qxDGD::kSharp);
    const Body body(cage);
    // The half-edge from 4 to 5 is the one of the top face. In the middle of a cubic B-spline
    // segment the weights are 1, 23, 23 and 1, over 48. Vertices 4 and 5 have y = 0 and their
    // neighbours 6 and 7 have y = 1, which gives 2 / 48 = 1 / 24.
    const Place onRim = body.onEdge(cage.find(4, 5), 0.5);
    EXPECT_DOUBLE_EQ(onRim.point.z(), 1);
    EXPECT_NEAR(onRim.point.y(), 1 / 24.0, 1e-15);
    EXPECT_GT(std::abs(dot(onRim.normal(), Vector(0, 0, 1))), 0.9999);
    // The creases are skipped for angles, so this looks at the smooth edges that run into them.
    EXPECT_LT(body.worstSeam().degrees, 0.1);
}

TEST(LimitSurface, PartsGiveTheSameNumbersAsTheWhole) {
    std::mt19937 chance(7);
    for (unsigned seed = 0; seed < 20; ++seed) {
        SubdivControlCage cage = random(seed, 12);
        mergeSome(cage, chance);
        const auto faces = allFaces(cage);
        const auto whole = limitSurfaces(cage, faces);
        // About one face in twenty is chosen, in the order of the whole. `places` remembers where
        // its surfaces are in the full result; `place` must move on for the faces not chosen too.
        // If none is chosen, the result has to be empty.
        std::vector<int32_t> some;
        std::vector<size_t> places;
        size_t place = 0;
        for (const int32_t f : faces) {
            const size_t count = qxDGA::limitSurfaceCount(cage, f);
            if (chance() % 20 == 0) {
                some.push_back(f);
                for (size_t i = 0; i < count; ++i) places.push_back(place + i);
            }
            place += count;
        }
        const auto part = limitSurfaces(cage, some);
        ASSERT_EQ(part.size(), places.size());
        for (size_t i = 0; i < part.size(); ++i) ASSERT_TRUE(isSame(part[i], whole[places[i]])) << seed;
    }
}

TEST(LimitSurface, FacesThatTouchInAVertexAreApart) {
    for (unsigned seed = 0; seed < 40; ++seed) {
        SubdivControlCage touching = random(seed, 6, seed % 2);
        std::mt19937 any(seed);
        // Up to eight faces go, since a number may come up twice or belong to no face. The holes
        // leave vertices where faces meet in nothing but that vertex.
        for (int i = 0; i < 8; ++i)
            if (const auto f = int32_t(any() % unsigned(touching.faceEnd())); touching.hasFace(f))
                touching.removeFace(f);
        SubdivControlCage parted = touching;
        // Walks over the vertices of the untouched cage while the copy is changed, so vertices
        // made by splitting don't get into the loop. A vertex with three fans is split twice and
        // keeps the first one.
        touching.eachVertex([&](int32_t v) {
            for (auto fans = parted.fans(v); fans.size() > 1; fans.pop_back()) parted.splitFan(fans.back());
        });
        // The same face numbers serve both cages, which works because splitting a fan gives it
        // another vertex but leaves the faces their numbers.
        const auto faces = allFaces(touching);
        const auto found = limitSurfaces(touching, faces), wanted = limitSurfaces(parted, faces);
        ASSERT_EQ(found.size(), wanted.size()) << seed;
        for (size_t i = 0; i < found.size(); ++i)
            for (const double u : {0.0, 0.3, 1.0})
                ASSERT_LT((placeOn(found[i], u, 0.1).point - placeOn(wanted[i], u, 0.1).point).length(),
                          1e-12)
                    << seed;
        // The last face computed by itself must be equal bit for bit, even if its neighbours
        // across a shared vertex weren't asked for.
        const auto alone = limitSurfaces(touching, std::vector(1, faces.back()));
        EXPECT_TRUE(isSame(alone.back(), found.back())) << seed;
    }
}

TEST(LimitSurface, AMovedVertexConcernsFewFaces) {
    for (unsigned seed = 0; seed < 10; ++seed) {
        SubdivControlCage cage = random(seed, 14);
        const auto faces = allFaces(cage);
        const auto before = limitSurfaces(cage, faces);
        const int32_t v = cage.vertexCount() / 2;
        std::vector<int32_t> touched;
        cage.eachFrom(v, [&](int32_t e) { touched.push_back(cage.faceOf(e)); });
        cage.editVertex(v)[2] += 0.1;
        // The result has to be sorted for the binary search below. It may name faces that stay the
        // same, but a face whose surfaces change must be in it; being less than half of the cage
        // keeps it from simply naming everything.
        const auto follow = qxDGA::facesThatFollow(cage, touched);
        EXPECT_LT(follow.size(), faces.size() / 2);
        const auto after = limitSurfaces(cage, faces);
        size_t place = 0;
        for (const int32_t f : faces)
            for (int i = qxDGA::limitSurfaceCount(cage, f); i-- > 0; ++place)
                EXPECT_TRUE(isSame(before[place], after[place]) ||
                            std::binary_search(follow.begin(), follow.end(), f))
                    << seed;
    }
}

TEST(LimitSurface, HalvesMeetInTheirMirror) {
    const auto height = [](int32_t x, int32_t y) { return 0.1 * x * x + std::sin(double(y)); };
    // The left half ends where the right one begins; it has a triangle there.
    const auto make = [&](bool isWhole) {
        SubdivControlCage half = sheet(3, 4, height);
        std::vector<Point> points;
        // Points are collected in the order of the vertices, so the corner numbers of the faces
        // remain valid as indices.
        half.eachVertex([&](int32_t v) { points.push_back(half.vertex(v)); });
        FaceList faces;
        for (const int32_t f : allFaces(half)) faces.push_back(half.corners(f));
        // Face 6 loses a corner and becomes the triangle, so a face that gives several surfaces is
        // tried at the mirror as well.
        faces[6].erase(faces[6].begin() + 1);
        if (isWhole) {
            std::vector<int32_t> image;
            // Loops over a copy, because appending to `points` would invalidate the iteration. A
            // point on the mirror is its own image; another one gets the index its image is about
            // to have. With 20 points and four in a row, vertex 0 stays 0, 1 becomes 20, 2 becomes
            // 21, and 4 stays 4.
            for (const Point& p : std::vector(points)) {
                image.push_back(p.x() == 0 ? int32_t(image.size()) : int32_t(points.size()));
                if (p.x() != 0) points.emplace_back(-p.x(), p.y(), p.z());
            }
            for (const auto& face : FaceList(faces)) {
                auto& mirrored = faces.emplace_back();
                // Reflection turns a face over, so its corners are taken backwards; otherwise both
                // halves would run along their common edges in the same direction.
                for (size_t i = face.size(); i-- > 0;) mirrored.push_back(image[face[i]]);
            }
        }
        return cageOf(points, faces);
    };
    // The reflected faces were appended, so the first surfaces of the whole belong to the same
    // faces as those of the half and can be compared by index.
    const auto whole = limitSurfaces(make(true), allFaces(make(true)));
    const qxLinear::Plane plane(Point(), qxLinear::Normal(1.0, 0.0, 0.0));
    const qxDGA::CageMirror mirror{plane, 1e-9};
    const auto half = limitSurfaces(make(false), allFaces(make(false)), &mirror);
    const auto alone = limitSurfaces(make(false), allFaces(make(false)));
    double worst = 0, worstAlone = 0;
    for (size_t i = 0; i < half.size(); ++i) {
        for (const double u : {0.0, 0.1, 0.6, 1.0}) {
            const Place expected = placeOn(whole[i], u, 0.4);
            worst = std::max(worst, (placeOn(half[i], u, 0.4).point - expected.point).length());
            worstAlone = std::max(worstAlone, (placeOn(alone[i], u, 0.4).point - expected.point).length());
        }
    }
    EXPECT_LT(worst, 1e-13);
    // Without the mirror the border must be visibly off, or the comparison above would prove
    // nothing.
    EXPECT_GT(worstAlone, 1e-3);
}

/// A crease across a bent sheet, from one border to the other, that every half-edge gives the same shape.
SubdivControlCage creased(float second, float first, bool isGiven = true) {
    constexpr int32_t n = 8;
    SubdivControlCage cage = sheet(
        n, n, [](int32_t x, int32_t y) { return 0.1 * x * x - 0.3 * std::abs(y - 4.0) + 0.05 * x * y; });
    for (int32_t x = 0; x < n; ++x) {
        // A row has n + 1 = 9 vertices, so the crease runs from 36 to 44 along y = 4, where the
        // sheet is bent.
        const int32_t a = 4 * (n + 1) + x;
        crease(cage, a, a + 1, qxDGD::kSharp);
        if (!isGiven) continue;
        cage.editEdge(cage.find(a, a + 1)).shape = {true, second, first};
        // The twin looks across the crease from the other side, so `first` changes its sign there
        // while `second` stays.
        cage.editEdge(cage.find(a + 1, a)).shape = {true, second, -first};
    }
    return cage;
}

TEST(LimitSurface, CreasesCanBeDrawnSofterOrSharper) {
    const auto difference = [](const SubdivControlCage& a, const SubdivControlCage& b) {
        const auto x = limitSurfaces(a, allFaces(a)), y = limitSurfaces(b, allFaces(b));
        double worst = 0;
        for (size_t i = 0; i < x.size(); ++i)
            for (const double u : {0.0, 0.3, 1.0})
                for (const double v : {0.0, 0.6, 1.0})
                    worst = std::max(worst, (placeOn(x[i], u, v).point - placeOn(y[i], u, v).point).length());
        return worst;
    };
    SubdivControlCage smooth = creased(0, 0, false);
    // Even the cage without given shapes has the sharp crease, so sharpness is cleared on all
    // half-edges to get the smooth one.
    for (int32_t e = 0; e < smooth.edgeEnd(); ++e) smooth.editEdge(e) = 0;
    // The two ends of the scale: 1 and 0 is the ordinary sharp crease, 0 and 0 is no crease at
    // all. A value between them has to differ from the smooth sheet.
    EXPECT_LT(difference(creased(1, 0), creased(0, 0, false)), 1e-14);
    EXPECT_LT(difference(creased(0, 0), smooth), 1e-14);
    EXPECT_GT(difference(creased(0.5, 0), smooth), 1e-3);
    // Whatever the shape, nothing comes apart, and the rows behind join as before.
    for (const auto& [second, first] : {std::pair{0.4F, 0.0F}, {1.0F, 0.3F}, {2.5F, -1.0F}, {-0.5F, 0.5F}}) {
        const Body body(creased(second, first));
        const auto seam = body.worstSeam();
        EXPECT_LT(seam.gap, 1e-14);
        EXPECT_LT(seam.degrees, 1e-5);
        for (int32_t x = 0; x < 8; ++x) {
            // Looks at the crease itself once more, now including both ends, which `worstSeam`
            // doesn't reach.
            const int32_t e = body.cage.find(4 * 9 + x, 4 * 9 + x + 1);
            for (const double t : {0.0, 0.4, 1.0})
                EXPECT_LT((body.onEdge(e, t).point - body.onEdge(body.cage.twin(e), 1 - t).point).length(),
                          1e-14);
        }
    }
}

TEST(LimitSurface, MirrorImagesStayMirrorImages) {
    qxLinear::AffineMatrix mirror;
    mirror.mirror({Point(), qxLinear::Normal(1.0, 0.0, 0.0)});
    std::vector<SubdivControlCage> cages{box(3, 2, 1), creased(0.5F, 0.3F)};
    for (unsigned seed = 0; seed < 10; ++seed) cages.push_back(random(seed));
    for (const SubdivControlCage& cage : cages) {
        SubdivControlCage image = cage;
        EXPECT_TRUE(qxDGD::placeCage(image, mirror));
        const auto faces = allFaces(cage);
        const auto surfaces = limitSurfaces(cage, faces), images = limitSurfaces(image, faces);
        ASSERT_EQ(surfaces.size(), images.size());
        size_t first = 0;
        for (const int32_t f : faces) {
            const auto count = size_t(qxDGA::limitSurfaceCount(cage, f));
            // The first corner stays, and the others come the other way round.
            for (size_t i = 0; i < count; ++i)
                for (const double u : {0.0, 0.1, 0.7}) {
                    const Place place = placeOn(surfaces[first + i], u, 0.2);
                    // In a pentagon, squares 0, 1 and 2 are found again as 0, 4 and 3; a face with
                    // four sides has only its one. As the corners run the other way, u and v are
                    // exchanged too.
                    const Place mirrored = placeOn(images[first + (count - i) % count], 0.2, u);
                    ASSERT_LT((mirrored.point - place.point * mirror).length(), 1e-8) << f;
                    // Exchanging u and v turns the normal round and so does the reflection. The
                    // two cancel, and the reflected normal can be compared without changing its
                    // sign.
                    ASSERT_LT((mirrored.normal() - place.normal() * mirror).length(), 1e-7) << f;
                }
            first += count;
        }
        // Reflecting twice must bring back the corner lists, including which corner is first.
        qxDGD::placeCage(image, mirror);
        for (const int32_t f : faces) EXPECT_EQ(image.corners(f), cage.corners(f));
    }
}

TEST(LimitSurface, ReachesPlacesThroughItsVertices) {
    for (unsigned seed = 0; seed < 8; ++seed) {
        SubdivControlCage cage = random(seed, 8);
        std::vector<int32_t> vertices;
        std::vector<Point> places;
        // Takes every vertex, every second or every third, depending on the seed. So the places
        // are reached both when all vertices are bound and when some are free.
        for (int32_t v = 0; v < cage.vertexEnd(); v += seed % 3 + 1) {
            vertices.push_back(v);
            // The height differs from vertex to vertex, so moving the whole cage by one vector
            // can't solve it.
            places.push_back(cage.vertex(v) + Vector(0.1, 0.2, 0.3 * (v % 4)));
        }
        ASSERT_TRUE(qxDGA::moveLimitPoints(cage, vertices, places)) << seed;
        // Computed anew from the changed cage, so it is the cage that must lead to the places.
        const auto reached = qxDGA::limitPoints(cage, vertices);
        for (size_t i = 0; i < places.size(); ++i)
            ASSERT_LT((reached[i] - places[i]).length(), 1e-10) << seed;
    }
}

TEST(LimitSurface, WhatHasArrivedStaysThere) {
    // Nothing to do along x and y but for rounding, here and far away.
    for (const double far : {0.0, 1e7})
        for (const double angle : {0.0, 0.1, M_PI / 2, 2.0}) {
            SubdivControlCage cage = sheet(8, 6, [](int32_t x, int32_t y) { return 0.1 * x * y; });
            cage.eachVertex([&](int32_t v) {
                const Point p = cage.vertex(v);
                cage.editVertex(v) = Point(far + p[0] * std::cos(angle) - p[1] * std::sin(angle),
                                           p[0] * std::sin(angle) + p[1] * std::cos(angle), p[2]);
            });
            const std::vector<int32_t> row = {0, 1, 2, 3, 4};
            std::vector<Point> places = qxDGA::limitPoints(cage, row);
            for (size_t i = 0; i < row.size(); ++i) {
                places[i][1] *= 1 + 1e-16 * double(i % 2);
                // Only the height asks for a real change, from 0 at the first vertex to 1.2 at the
                // last.
                places[i][2] += 0.3 * double(i);
            }
            const SubdivControlCage before = cage;
            ASSERT_TRUE(qxDGA::moveLimitPoints(cage, row, places));
            for (const int32_t v : row) {
                // At 1e7 the bound is about 1e-6, some hundred times the spacing of doubles there
                // or more. It still catches a solver that blows rounding up into movement along x
                // and y.
                EXPECT_NEAR(cage.vertex(v)[0], before.vertex(v)[0], 1e-12 + 1e-13 * far);
                EXPECT_NEAR(cage.vertex(v)[1], before.vertex(v)[1], 1e-12 + 1e-13 * far);
            }
        }
}

TEST(LimitSurface, DiscsOfManySides) {
    // The lid of a cylinder, as one face and as a fan of triangles.
    for (const int n : {3, 5, 24, 64, 200}) {
        for (const bool isFan : {false, true}) {
            std::vector<Point> points;
            // Starts with one empty face, the lid, which the loop below fills corner by corner.
            FaceList faces(1);
            for (int ring = 0; ring < 2; ++ring)
                for (int i = 0; i < n; ++i) {
                    const double angle = 2 * std::numbers::pi * i / n;
                    points.emplace_back((1 + ring) * std::cos(angle), (1 + ring) * std::sin(angle),
                                        -0.2 * ring);
                }
            // The centre has index 2n, after both rings. With the lid as one face no face uses it,
            // so a vertex without faces is tried along the way.
            points.emplace_back(0.0, 0.0, 0.0);
            for (int32_t i = 0; i < n; ++i) {
                const int32_t next = (i + 1) % n;
                faces[0].push_back(i);
                if (isFan) faces.push_back({2 * n, i, next});
                // For n = 3 the last quad is 2, 5, 3, 0: the remainder closes the ring.
                faces.push_back({i, i + n, next + n, next});
            }
            // The lid can go only after the loop, which writes to `faces[0]` in each round. The
            // triangles take its place.
            if (isFan) faces.erase(faces.begin());
            const auto seam = Body(cageOf(points, faces)).worstSeam();
            EXPECT_LT(seam.gap, 1e-13) << n;
            EXPECT_LT(seam.degrees, n > 5 ? 0.5 : 0.1) << n << (isFan ? " triangles" : " sides");
        }
    }
}

TEST(LimitSurface, WhatIsNoShapeEndsAtOnce) {
    SubdivControlCage cage = random(3);
    for (const double bad : {double(NAN), double(INFINITY), 1e300}) {
        // Each value replaces the one before. Nothing is asked of the shape; the call has to
        // return and still give surfaces.
        cage.editVertex(20)[1] = bad;
        EXPECT_FALSE(limitSurfaces(cage, allFaces(cage)).empty());
    }
    // This also wipes out the last bad value. With all vertices in one point no direction or
    // length is left to divide by, and the control points must still come out as 0.
    cage.eachVertex([&](int32_t v) { cage.editVertex(v) = {}; });
    for (const zqCompactSurface& s : limitSurfaces(cage, allFaces(cage)))
        for (const double x : s.cvs) ASSERT_NEAR(x, 0, 1e-15);
    // Two faces around a vertex inside; they have two edges in common.
    const SubdivControlCage pillow = cageOf(
        {{0., 0., 0.}, {1., 0., 0.}, {1., 1., 0.}, {0., 1., 0.}, {2., 2., 0.}}, {{0, 1, 2, 3}, {0, 3, 2, 4}});
    // Vertex 3 has only these two faces around it, fewer than an ordinary vertex inside has, and
    // the numbers must stay finite even so.
    for (const zqCompactSurface& s : limitSurfaces(pillow, allFaces(pillow)))
        for (const double x : s.cvs) ASSERT_TRUE(std::isfinite(x));
    EXPECT_TRUE(limitSurfaces(SubdivControlCage(), {}).empty());
}

}  // namespace
