/*
 * Turns a cage into bicubic pieces for each square and finds the corners that these leave
 * uncovered. limitPieces drives it: it builds a refiner, refines adaptively, computes the points
 * of all levels and sorts the regular patches by square. FanFinder comes last, as it tests for
 * gaps by looking places up in the finished pieces. The squares are OpenSubdiv's ptex faces, and
 * their numbers index the pieces' ranges, the cells and the wanted flags alike.
 */
#include "modelling/limit_pieces.h"

#include <opensubdiv/far/patchTableFactory.h>
#include <opensubdiv/far/primvarRefiner.h>
#include <opensubdiv/far/ptexIndices.h>
#include <opensubdiv/far/topologyDescriptor.h>
#include <opensubdiv/far/topologyRefinerFactory.h>

#include <algorithm>
#include <cmath>
#include <memory>

namespace qxDGA {

namespace {

namespace Far = OpenSubdiv::Far;
namespace Sdc = OpenSubdiv::Sdc;

constexpr float kSharp = 10;  // as OpenSubdiv has it
constexpr int kLevel = CagePart::kFanLevel;

/// Weights must arrive as doubles: as floats they would cost eight digits.
struct RefinedPoint {
    double at[3];
    void Clear(void* = nullptr) { at[0] = at[1] = at[2] = 0; }
    void AddWithWeight(const RefinedPoint& other, double weight) {
        for (int i = 0; i < 3; ++i) at[i] += weight * other.at[i];
    }
};

// The descriptor holds bare pointers into the part and the local arrays, so these have to live
// until Create has returned. Null from Create is passed on, and limitPieces then reports failure.
std::unique_ptr<Far::TopologyRefiner> makeRefiner(const CagePart& part) {
    std::vector<int> ends;
    std::vector<float> sharpness;
    for (const CagePart::Crease& crease : part.creases) {
        ends.insert(ends.end(), {crease.from, crease.to});
        sharpness.push_back(crease.sharpness);
    }
    const std::vector<float> sharp(part.sharpPoints.size(), kSharp);
    Far::TopologyDescriptor descriptor;
    descriptor.numVertices = int(part.points.size());
    descriptor.numFaces = int(part.sides.size());
    descriptor.numVertsPerFace = part.sides.data();
    descriptor.vertIndicesPerFace = part.corners.data();
    descriptor.numCreases = int(sharpness.size());
    descriptor.creaseVertexIndexPairs = ends.data();
    descriptor.creaseWeights = sharpness.data();
    descriptor.numCorners = int(sharp.size());
    descriptor.cornerVertexIndices = part.sharpPoints.data();
    descriptor.cornerWeights = sharp.data();

    Sdc::Options options;
    // With EDGE_AND_CORNER a border vertex that has a single face stays in place as a sharp
    // corner; with EDGE_ONLY the border is rounded there.
    options.SetVtxBoundaryInterpolation(part.hasSharpCorners ? Sdc::Options::VTX_BOUNDARY_EDGE_AND_CORNER
                                                             : Sdc::Options::VTX_BOUNDARY_EDGE_ONLY);
    using Factory = Far::TopologyRefinerFactory<Far::TopologyDescriptor>;
    return std::unique_ptr<Far::TopologyRefiner>(
        Factory::Create(descriptor, Factory::Options(Sdc::SCHEME_CATMARK, options)));
}

std::vector<RefinedPoint> refinedPoints(const CagePart& part, const Far::TopologyRefiner& refiner) {
    // All levels lie in one array, the cage's own points first, since patch vertices are numbered
    // through all levels.
    std::vector<RefinedPoint> points(refiner.GetNumVerticesTotal());
    for (size_t i = 0; i < part.points.size(); ++i) std::copy_n(part.points[i].data(), 3, points[i].at);
    const Far::PrimvarRefinerReal<double> primvars(refiner);
    RefinedPoint* from = points.data();
    for (int level = 1; level <= refiner.GetMaxLevel(); ++level) {
        // Each level starts right after the one before it. Interpolate reads only that one, so the
        // levels have to be filled in ascending order.
        RefinedPoint* to = from + refiner.GetLevel(level - 1).GetNumVertices();
        primvars.Interpolate(level, from, to);
        from = to;
    }
    return points;
}

LimitPiece pieceOf(const Far::PatchParam& param, const Far::ConstIndexArray& vertices,
                   const std::vector<RefinedPoint>& points) {
    LimitPiece piece;
    // OpenSubdiv gives a patch's place in whole steps of its own size: with a size of 0.25, a U of
    // 3 becomes u = 0.75.
    piece.size = param.GetParamFraction();
    piece.u = param.GetU() * piece.size;
    piece.v = param.GetV() * piece.size;
    const auto at = [&](int i, int j) -> qxLinear::Point& { return piece.points[4 * i + j]; };
    // OpenSubdiv counts u fastest, these points v fastest, so the patch's vertex 1 goes to
    // points[4]. Negative indices name no vertex and are skipped.
    for (int j = 0; j < 4; ++j)
        for (int i = 0; i < 4; ++i)
            if (const int vertex = vertices[4 * j + i]; vertex >= 0) at(i, j).set(points[vertex].at);
    // A border has no row behind it: the one that makes its curve follow from the border's own vertices.
    const auto mirror = [](const qxLinear::Point& on, const qxLinear::Point& inside) {
        // On the border the cubic weighs the three rows by 1/6, 4/6 and 1/6. With 5 on it and 7
        // inside, the row behind becomes 3, and (3 + 4 * 5 + 7) / 6 is 5 again: the inner row
        // cancels out.
        return qxLinear::Point(2 * on.x() - inside.x(), 2 * on.y() - inside.y(), 2 * on.z() - inside.z());
    };
    const int border = param.GetBoundary();
    for (int i = 0; i < 4; ++i) {
        if (border & 1) at(i, 0) = mirror(at(i, 1), at(i, 2));
        if (border & 4) at(i, 3) = mirror(at(i, 2), at(i, 1));
    }
    // This has to come second. Where two borders meet, the outermost point is mirrored from at(1,
    // j) and at(2, j), which the loop above has only just filled.
    for (int j = 0; j < 4; ++j) {
        if (border & 8) at(0, j) = mirror(at(1, j), at(2, j));
        if (border & 2) at(3, j) = mirror(at(2, j), at(1, j));
    }
    return piece;
}

void fillPieces(const Far::TopologyRefiner& refiner, const Far::PatchTableFactory::Options& options,
                const std::vector<RefinedPoint>& points, LimitPieces& result) {
    const std::unique_ptr<Far::PatchTable> table(Far::PatchTableFactory::Create(refiner, options));
    // Patches of other types are passed over; the places they would cover are what FanFinder later
    // sees as open. Both passes below rely on getting the same patches.
    const auto eachRegular = [&](auto visit) {
        for (int array = 0; array < table->GetNumPatchArrays(); ++array) {
            if (table->GetPatchArrayDescriptor(array).GetType() != Far::PatchDescriptor::REGULAR) continue;
            for (int patch = 0; patch < table->GetNumPatches(array); ++patch)
                visit(table->GetPatchParam(array, patch), table->GetPatchVertices(array, patch));
        }
    };
    // A counting sort by square. Counts go one place further up, so that the running sums give
    // each square's start: 2, 0 and 3 pieces make 0, 2, 2, 5.
    std::vector<int> next(result.first.size(), 0);
    eachRegular([&](const Far::PatchParam& param, const auto&) {
        if (result.isWanted[param.GetFaceId()]) ++next[param.GetFaceId() + 1];
    });
    for (size_t i = 1; i < next.size(); ++i) next[i] += next[i - 1];
    // Copied before the second pass, which moves each entry of next forward as it places pieces.
    result.first = next;
    result.pieces.resize(next.back());
    eachRegular([&](const Far::PatchParam& param, const auto& vertices) {
        const int square = param.GetFaceId();
        if (result.isWanted[square]) result.pieces[next[square]++] = pieceOf(param, vertices, points);
    });
}

/// Finds where the pieces leave corners open, and which sectors lie around each such place.
class FanFinder {
 public:
    FanFinder(const CagePart& part, const Far::TopologyRefiner& refiner, const Far::PtexIndices& squares,
              LimitPieces& result)
        : m_part(part), m_base(refiner.GetLevel(0)), m_squares(squares), m_result(result) {}

    void run() {
        for (int v = 0; v < m_base.GetNumVertices(); ++v)
            if (touchesWanted(v)) aroundVertex(v);
        for (int f = 0; f < m_base.GetNumFaces(); ++f)
            if (m_part.isWanted[f] && sideCount(f) != 4) inFace(f);
    }

 private:
    int sideCount(int face) const { return m_part.sides[face]; }
    bool touchesWanted(int v) const {
        const auto faces = m_base.GetVertexFaces(v);
        return std::any_of(faces.begin(), faces.end(), [&](int f) { return m_part.isWanted[f]; });
    }
    // In a face without four corners, each square has the face's vertex at its corner 0. If the
    // face's squares start at 7, its corner 3 is square 10, corner 0.
    LimitSector sector(int face, int corner) const {
        const int square = m_squares.GetFaceId(face);
        return sideCount(face) == 4 ? LimitSector{square, corner} : LimitSector{square + corner, 0};
    }
    // Looks a tiny step inside the corner instead of at it, for pieces include their edges.
    bool isOpen(const LimitSector& s) const {
        constexpr double kInside = 1e-6;  // far below the smallest piece
        const auto [u, v] = placeInSquare(s.corner, kInside, kInside);
        return !m_result.at(s.square, u, v);
    }

    // Sector i belongs to face i, which is taken to lie between edges i and i + 1 around the
    // vertex. A vertex on a border has one edge more than faces.
    void aroundVertex(int v) {
        const auto faces = m_base.GetVertexFaces(v), edges = m_base.GetVertexEdges(v);
        const auto corners = m_base.GetVertexFaceLocalIndices(v);
        const int n = faces.size();
        std::vector<LimitSector> sectors;
        for (int i = 0; i < n; ++i) sectors.push_back(sector(faces[i], corners[i]));
        // Regular pieces reach the vertex in every sector, so its cells keep their initial 0 and
        // no fan is made.
        if (std::none_of(sectors.begin(), sectors.end(), [&](const auto& s) { return isOpen(s); })) return;

        std::vector<char> isSharp;
        float softest = 0;
        for (const int e : edges) {
            const float sharpness = m_base.GetEdgeSharpness(e);
            // A border cuts the surface as a fully sharp crease does, so both bound fans. Softer
            // creases count only towards the level.
            isSharp.push_back(m_base.IsEdgeBoundary(e) || sharpness >= kSharp);
            if (!isSharp.back()) softest = std::max(softest, sharpness);
        }
        const bool besideOthers =
            std::any_of(faces.begin(), faces.end(), [&](int f) { return sideCount(f) != 4; });
        // The squares of a face without four corners are one halving down already, so their cells
        // are twice as large in their own measure. Beside a triangle the level is 3: a quad's cell
        // is 1/8, the triangle's 1/4. A crease of sharpness 3.4 makes it 4, and a quad's cell
        // 1/16.
        const int level = std::max(kLevel + besideOthers, int(std::ceil(softest)));
        for (int i = 0; i < n; ++i)
            m_result.cells[sectors[i].square][sectors[i].corner] =
                std::ldexp(1, (sideCount(faces[i]) != 4) - level);

        const auto sharpEdges = std::count(isSharp.begin(), isSharp.end(), 1);
        // A border brings two sharp edges, so here the faces go all around. A single sharp edge
        // ends at this vertex, and the sectors are turned so that the first begins at it.
        if (sharpEdges < 2) {
            const auto crease = std::find(isSharp.begin(), isSharp.end(), 1);
            if (crease != isSharp.end())
                std::rotate(sectors.begin(), sectors.begin() + (crease - isSharp.begin()), sectors.end());
            m_result.fans.push_back({sectors, true, false, sharpEdges == 1});
            return;
        }
        const bool isCorner = sharpEdges > 2 || m_base.GetVertexSharpness(v) >= kSharp;
        // Each sharp edge starts a fan that runs to the next one: with four edges, of which 0 and
        // 2 are sharp, the sectors are 0, 1 and 2, 3. A border's last edge has index n and starts
        // none, as no face follows it.
        for (int first = 0; first < n; ++first) {
            if (!isSharp[first]) continue;
            LimitFan fan{{}, false, isCorner, false};
            int i = first;
            do {
                fan.sectors.push_back(sectors[i]);
                i = (i + 1) % int(edges.size());
            } while (!isSharp[i]);
            // Cells were set in all sectors above. Where pieces fill this part completely they go
            // back to 0, since a cell without a fan would claim a corner that nothing fills.
            if (std::any_of(fan.sectors.begin(), fan.sectors.end(), [&](const auto& s) { return isOpen(s); }))
                m_result.fans.push_back(fan);
            else
                for (const LimitSector& s : fan.sectors) m_result.cells[s.square][s.corner] = 0;
        }
    }
    // The middle of the face is corner 2 of each of its squares. No crease of the cage reaches it,
    // so the cell is 1/4 whatever the sharpness around the face.
    void inFace(int f) {
        LimitFan fan{{}, true};
        for (int i = 0; i < sideCount(f); ++i) {
            fan.sectors.push_back({m_squares.GetFaceId(f) + i, 2});
            m_result.cells[fan.sectors.back().square][2] = std::ldexp(1, -kLevel);
        }
        m_result.fans.push_back(fan);
    }

    const CagePart& m_part;
    const Far::TopologyLevel& m_base;
    const Far::PtexIndices& m_squares;
    LimitPieces& m_result;
};

}  // namespace

// Bounds are inclusive, so on an edge between two pieces the earlier one in the list is returned.
const LimitPiece* LimitPieces::at(int square, double u, double v) const {
    for (int i = first[square]; i < first[square + 1]; ++i) {
        const LimitPiece& p = pieces[i];
        if (u >= p.u && u <= p.u + p.size && v >= p.v && v <= p.v + p.size) return &p;
    }
    return nullptr;
}

bool limitPieces(const CagePart& part, LimitPieces& result) {
    const std::unique_ptr<Far::TopologyRefiner> refiner = makeRefiner(part);
    if (!refiner) return false;
    Far::PatchTableFactory::Options options(part.level);
    // Fully sharp edges become borders of regular patches, so refinement needn't go on along them.
    options.useInfSharpPatch = true;
    options.generateVaryingTables = false;
    // Otherwise OpenSubdiv would put sharp regular patches at smooth corners, and these would no
    // longer show as open.
    options.generateLegacySharpCornerPatches = false;
    options.SetEndCapType(Far::PatchTableFactory::Options::ENDCAP_BILINEAR_BASIS);  // the cheapest: unused
    // Taken from the patch options, so that the refinement isolates just what the patch table will
    // expect. It has to precede everything that reads levels or points.
    refiner->RefineAdaptive(options.GetRefineAdaptiveOptions());

    const Far::PtexIndices squares(*refiner);
    const int count = squares.GetNumFaces();
    // The old array is set aside while the rest is reset, so that its memory serves again.
    std::vector<LimitPiece> room = std::move(result.pieces);  // each will be written anew
    result = {};
    result.pieces = std::move(room);
    // Pieces of the neighbours count as well: fans read them.
    result.isWanted.assign(count, 1);
    result.first.assign(count + 1, 0);
    result.cells.assign(count, {});
    fillPieces(*refiner, options, refinedPoints(part, *refiner), result);
    FanFinder(part, *refiner, squares, result).run();
    // Only now do the flags get their final meaning, as fillPieces drops the pieces of unwanted
    // squares. A flag is repeated for each square of its face: with 4 and 3 sides, the first face
    // sets square 0 and the second squares 1 to 3.
    for (size_t f = 0; f < part.sides.size(); ++f)
        std::fill_n(result.isWanted.begin() + squares.GetFaceId(int(f)),
                    part.sides[f] == 4 ? 1 : part.sides[f], part.isWanted[f]);
    return true;
}

}  // namespace qxDGA
