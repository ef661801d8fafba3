#include "modelling/limit_surface.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <map>
#include <memory>
#include <mutex>

#include "base/linear/matrix.h"
#include "base/linear/shapes.h"
#include "base/os/tasks.h"
#include "modelling/cage_part.h"
#include "modelling/limit_caps.h"
#include "modelling/limit_pieces.h"
#include "modelling/net_weights.h"
#include "nurbs/build.h"

namespace qxDGA {

namespace {

using qxDGD::SubdivControlCage;
using qxGeom::kNone;
using qxLinear::Point;
using qxZQ::zqCompactSurface;

/// How the control points of one spline follow from the pieces of a square. Squares whose pieces lie alike share it.
struct Recipe {
    std::vector<double> knotsU, knotsV;
    struct Sum {
        int source;  ///< a piece, or -1 - corner for a cap
        int first;   ///< of its control points
        bool isOne;  ///< that one alone
        NetWeights weights;
    };
    std::vector<Sum> points;  ///< (i, j) at [i + j * count of i]
};

/// The pieces of a square that no cap takes over, and the sizes of the caps at its corners.
struct Square {
    std::vector<const LimitPiece*> pieces;
    std::array<double, 4> cells;

    Square(const LimitPieces& all, int number) : cells(all.cells[number]) {
        for (int i = all.first[number]; i < all.first[number + 1]; ++i)
            if (const LimitPiece& p = all.pieces[i]; cornerAt(p.u + p.size / 2, p.v + p.size / 2) < 0)
                pieces.push_back(&p);
    }
    bool isRegular() const { return pieces.size() == 1 && pieces[0]->size == 1; }
    /// The one whose cap holds a place, or -1.
    int cornerAt(double u, double v) const {
        for (int corner = 0; corner < 4; ++corner) {
            const bool highU = corner == 1 || corner == 2, highV = corner >= 2;
            if ((highU ? 1 - u : u) < cells[corner] && (highV ? 1 - v : v) < cells[corner]) return corner;
        }
        return -1;
    }
    std::vector<double> layout() const {
        std::vector<double> key(cells.begin(), cells.end());
        for (const LimitPiece* p : pieces) key.insert(key.end(), {p->u, p->v, p->size});
        return key;
    }
};

class RecipeMaker {
 public:
    explicit RecipeMaker(const Square& square) : m_square(square) {
        recipe.knotsU = knots(false);
        recipe.knotsV = knots(true);
        const int countU = int(recipe.knotsU.size()) - 2, countV = int(recipe.knotsV.size()) - 2;
        for (int j = 0; j < countV; ++j)
            for (int i = 0; i < countU; ++i)
                recipe.points.push_back(sumFor(&recipe.knotsU[i], &recipe.knotsV[j]));
    }
    Recipe recipe;

 private:
    std::vector<double> knots(bool alongV) const {
        std::vector<double> all;
        const auto isHalved = [](double x) {
            int exponent;
            return x > 0 && std::frexp(x, &exponent) == 0.5;
        };
        // Only those ends are knots that lie a power of 1/2 from either side; the others come of pieces beside softer creases.
        for (const LimitPiece* p : m_square.pieces)
            for (const double x : {alongV ? p->v : p->u, (alongV ? p->v : p->u) + p->size})
                if (x > 0 && x < 1 && isHalved(std::min(x, 1 - x))) all.push_back(x);
        for (int corner = 0; corner < 4; ++corner) {
            const double cell = m_square.cells[corner];
            if (cell == 0) continue;
            const bool high = alongV ? corner >= 2 : corner == 1 || corner == 2;
            for (int k = 3; k <= 3 + LimitCap::kKnots; ++k) {
                const double x = cell * LimitCap::knots()[k];
                all.push_back(high ? 1 - x : x);
            }
        }
        std::sort(all.begin(), all.end());
        const auto isSame = [](double a, double b) { return b - a < 1e-12; };
        all.erase(std::unique(all.begin(), all.end(), isSame), all.end());
        all.insert(all.begin(), 3, 0.0);
        all.insert(all.end(), 3, 1.0);
        return all;
    }
    /// A control point is the blossom at its three knots of any piece that it reaches: of the one nearest to their middle.
    Recipe::Sum sumFor(const double* u, const double* v) const {
        const double middleU = (u[0] + u[1] + u[2]) / 3, middleV = (v[0] + v[1] + v[2]) / 3;
        const auto nearest = [](const double* knots, const std::vector<double>& all, double middle) {
            double best = 0, distance = 9;
            for (const double* k = knots - 1; k < knots + 3; ++k) {
                if (k < all.data() || k + 1 >= all.data() + all.size() || !(k[1] > k[0])) continue;
                const double place = (k[0] + k[1]) / 2;
                if (std::abs(place - middle) < distance - 1e-12)
                    distance = std::abs(place - middle), best = place;
            }
            return best;
        };
        const double atU = nearest(u, recipe.knotsU, middleU), atV = nearest(v, recipe.knotsV, middleV);
        const int corner = m_square.cornerAt(atU, atV);
        return corner >= 0 ? fromCap(corner, u, v, atU, atV) : fromPiece(u, v, atU, atV);
    }
    Recipe::Sum fromPiece(const double* u, const double* v, double atU, double atV) const {
        for (size_t i = 0; i < m_square.pieces.size(); ++i) {
            const LimitPiece& p = *m_square.pieces[i];
            if (atU < p.u || atU > p.u + p.size || atV < p.v || atV > p.v + p.size) continue;
            constexpr double kUniform[] = {-2, -1, 0, 1, 2, 3};
            double x[3], y[3], wx[4], wy[4];
            for (int k = 0; k < 3; ++k) x[k] = (u[k] - p.u) / p.size, y[k] = (v[k] - p.v) / p.size;
            blossomWeights(kUniform, x, wx);
            blossomWeights(kUniform, y, wy);
            return sum(int(i), 0, 4, wx, wy);
        }
        return {};  // pieces and caps cover a square
    }
    Recipe::Sum fromCap(int corner, const double* u, const double* v, double atU, double atV) const {
        const double cell = m_square.cells[corner];
        // The sector's own directions, with its own knots to the last bit: most control points are the cap's then.
        const auto own = [&](double x) {
            x /= cell;
            for (const double knot : LimitCap::knots())
                if (std::abs(x - knot) < 1e-9) return knot;
            return x;
        };
        const auto alongX = [&](double u, double v) {
            return own(corner == 0 ? u : corner == 1 ? v : corner == 2 ? 1 - u : 1 - v);
        };
        const auto alongY = [&](double u, double v) {
            return own(corner == 0 ? v : corner == 1 ? 1 - u : corner == 2 ? 1 - v : u);
        };
        const auto spanAt = [](double x) {
            int span = 0;
            while (LimitCap::knots()[span + 3] <= x) ++span;
            return span;
        };
        const int i = spanAt(alongX(atU, atV)), j = spanAt(alongY(atU, atV));
        double x[3], y[3], wx[4], wy[4];
        for (int k = 0; k < 3; ++k) x[k] = alongX(u[k], v[k]), y[k] = alongY(u[k], v[k]);
        blossomWeights(&LimitCap::knots()[i], x, wx);
        blossomWeights(&LimitCap::knots()[j], y, wy);
        return sum(-1 - corner, LimitCap::kSide * i + j, LimitCap::kSide, wx, wy);
    }
    static Recipe::Sum sum(int source, int first, int stride, const double* wx, const double* wy) {
        Recipe::Sum result{source, first, true, {}};
        for (int a = 0; a < 4; ++a)
            for (int b = 0; b < 4; ++b) {
                const double weight = wx[a] * wy[b];
                result.weights.set(a, b, weight);
                if (weight == 1) result.first = first + stride * a + b;
                // Far from its piece, a control point can have a 1 among other weights.
                result.isOne = result.isOne && (weight == 0 || weight == 1);
            }
        if (!result.isOne) result.first = first;
        return result;
    }

    const Square& m_square;
};

std::shared_ptr<const Recipe> recipeFor(const Square& square) {
    using Recipes = std::map<std::vector<double>, std::shared_ptr<const Recipe>>;
    static Recipes known;
    static std::mutex mutex;
    thread_local Recipes own;       // cores that wait for each other would take longer than all the rest
    constexpr size_t kMost = 2000;  // softer creases have very many
    if (own.size() > kMost) own.clear();
    const std::vector<double> layout = square.layout();
    std::shared_ptr<const Recipe>& mine = own[layout];
    if (mine) return mine;
    const std::lock_guard lock(mutex);
    if (known.size() > kMost) known.clear();
    std::shared_ptr<const Recipe>& recipe = known[layout];
    if (!recipe) recipe = std::make_shared<const Recipe>(RecipeMaker(square).recipe);
    return mine = recipe;
}

zqCompactSurface emptySurface(const std::vector<double>& knotsU, const std::vector<double>& knotsV) {
    zqCompactSurface surface;
    surface.degu = surface.degv = 3;
    surface.spanu = int(knotsU.size()) - 5;
    surface.spanv = int(knotsV.size()) - 5;
    surface.dim = 3;
    surface.formu = surface.formv = ZQ_FORM_OPEN;
    surface.knotsu = knotsU;
    surface.knotsv = knotsV;
    surface.cvs.resize(3 * (knotsU.size() - 2) * (knotsV.size() - 2));
    return surface;
}

/// Sixteen points of the cage, or of one of its refinements, as a Bézier patch. [4 * i + j] is i along u and j along v.
zqCompactSurface regularSurface(const std::array<Point, 16>& points) {
    static const std::vector<double> knots = {0, 0, 0, 1, 1, 1};
    constexpr double kBezier[4][4] = {{1 / 6.0, 4 / 6.0, 1 / 6.0, 0},
                                      {0, 4 / 6.0, 2 / 6.0, 0},
                                      {0, 2 / 6.0, 4 / 6.0, 0},
                                      {0, 1 / 6.0, 4 / 6.0, 1 / 6.0}};
    zqCompactSurface surface = emptySurface(knots, knots);
    double rows[4][4][3] = {};
    for (int i = 0; i < 4; ++i)
        for (int k = 0; k < 4; ++k)
            for (int j = 0; j < 4; ++j)
                for (int c = 0; c < 3; ++c) rows[i][j][c] += kBezier[i][k] * points[4 * k + j][c];
    for (int j = 0; j < 4; ++j)
        for (int i = 0; i < 4; ++i)
            for (int k = 0; k < 4; ++k)
                for (int c = 0; c < 3; ++c) surface.CV(i, j)[c] += kBezier[j][k] * rows[i][k][c];
    return surface;
}

/// How often the pieces of a face are halved at most. It depends on nothing but what lies around its corners.
int levelOf(const SubdivControlCage& cage, int32_t face) {
    bool isMixed = false;
    float softest = 0;
    const auto isSquare = [&](int32_t e) { return cage.next(cage.next(cage.next(cage.next(e)))) == e; };
    cage.eachSide(face, [&](int32_t side) {
        cage.eachFrom(cage.from(side), [&](int32_t e) {
            isMixed = isMixed || !isSquare(e);
            for (const float sharpness : {cage.edge(e).sharpness, cage.edge(cage.previous(e)).sharpness})
                if (sharpness < qxDGD::kSharp) softest = std::max(softest, sharpness);
        });
    });
    return std::max(CagePart::kFanLevel + isMixed, int(std::ceil(softest)));
}

/// Some faces and what lies around them, as they see it: a crease whose shape is given looks different from both sides, and from beyond
/// its ends.
class View {
 public:
    View(const SubdivControlCage& of, std::span<const int32_t> faces, std::span<const int32_t> creases,
         int level, const CageMirror* mirror, std::vector<LimitPiece> room = {})
        : cage(of), m_mirror(mirror), m_maker(of, faces), m_hasShapes(!creases.empty()) {
        m_maker.part.level = level;
        for (const int32_t crease : creases) m_maker.shapeCrease(crease);
        if (mirror) m_maker.reflect(*mirror);
        pieces.pieces = std::move(room);
        isSurface = limitPieces(m_maker.part, pieces);
        for (const int sides : m_maker.part.sides)
            m_squares.push_back(m_squares.back() + (sides == 4 ? 1 : sides));
    }
    int firstSquare(int32_t face) const { return m_squares[m_maker.place(face)]; }

    /// What the cap is made from: in each sector what its own face sees. So all around get the same cap.
    std::vector<Point> ringAround(const LimitFan& fan) const {
        std::vector<Point> ring;
        ring.reserve(fan.sectors.size() * LimitCap::kRing);
        for (const LimitSector& sector : fan.sectors)
            if (!addSeenByOther(sector, ring)) addToRing(pieces, sector, ring);
        return ring;
    }

    const SubdivControlCage& cage;
    LimitPieces pieces;
    bool isSurface;

 private:
    /// False where the face sees it in the same way.
    bool addSeenByOther(const LimitSector& sector, std::vector<Point>& ring) const {
        const auto place = size_t(std::ranges::upper_bound(m_squares, sector.square) - m_squares.begin() - 1);
        const size_t count = m_maker.faces().size();
        const int32_t face = m_maker.faces()[place % count];
        if (m_maker.part.isWanted[place % count]) return false;
        const std::vector<int32_t> creases = shapedCreasesAt(cage, face);
        if (creases.empty() && !m_hasShapes) return false;
        const View other(cage, std::array{face}, creases, levelOf(cage, face), m_mirror);
        const size_t there = other.m_maker.place(face) + (place < count ? 0 : other.m_maker.faces().size());
        const LimitSector same{other.m_squares[there] + sector.square - m_squares[place], sector.corner};
        if (!other.isSurface ||
            other.pieces.cells[same.square][same.corner] != pieces.cells[sector.square][sector.corner])
            return false;
        addToRing(other.pieces, same, ring);
        return true;
    }

    const CageMirror* const m_mirror;
    PartMaker m_maker;
    const bool m_hasShapes;
    std::vector<int> m_squares = {0};
};

/// Control points of the caps at each square's corners.
class CapNets {
 public:
    explicit CapNets(const View& view)
        : m_of(view.pieces.cells.size(), {nullptr, nullptr, nullptr, nullptr}) {
        m_nets.reserve(view.pieces.fans.size());
        for (const LimitFan& fan : view.pieces.fans) {
            m_nets.push_back(LimitCap::of(fan).fill(view.ringAround(fan)));
            for (size_t s = 0; s < fan.sectors.size(); ++s)
                m_of[fan.sectors[s].square][fan.sectors[s].corner] =
                    &m_nets.back()[s * LimitCap::kSide * LimitCap::kSide];
        }
    }
    const Point* at(int square, int corner) const { return m_of[square][corner]; }

 private:
    std::vector<std::vector<Point>> m_nets;
    std::vector<std::array<const Point*, 4>> m_of;
};

zqCompactSurface surfaceOf(const LimitPieces& pieces, const CapNets& caps, int number) {
    const Square square(pieces, number);
    if (square.isRegular()) return regularSurface(square.pieces[0]->points);
    const std::shared_ptr<const Recipe> recipe = recipeFor(square);
    zqCompactSurface surface = emptySurface(recipe->knotsU, recipe->knotsV);
    double* out = surface.cvs.data();
    for (const Recipe::Sum& sum : recipe->points) {
        const bool isCap = sum.source < 0;
        const Point* from =
            (isCap ? caps.at(number, -1 - sum.source) : square.pieces[sum.source]->points.data()) + sum.first;
        const int stride = isCap ? LimitCap::kSide : 4;
        const Point point = sum.isOne ? *from : sum.weights.sum(from, stride);
        out = std::copy_n(point.data(), 3, out);
    }
    return surface;
}

/// The row behind a border follows from the two before it, as the border's curve depends on its own vertices alone.
void mirrorRow(int side, std::array<Point, 16>& points) {
    // Of the rows behind each side: the first point, the step along it, and the step inward.
    static constexpr int kRows[4][3] = {{0, 4, 1}, {12, 1, -4}, {3, 4, -1}, {0, 1, 4}};
    const auto [first, along, inward] = kRows[side];
    for (int k = 0; k < 4; ++k) {
        const int at = first + k * along;
        const Point &on = points[at + inward], &inside = points[at + 2 * inward];
        for (int c = 0; c < 3; ++c) points[at][c] = 2 * on[c] - inside[c];
    }
}

/// The cage around a face where nothing is irregular, but for one border at most: such faces need no refinement, and most are like that.
/// False for others.
bool findPlainNet(const SubdivControlCage& cage, int32_t face, bool mayEnd, std::array<Point, 16>& points) {
    const auto isPlainEdge = [&](int32_t e) {
        const qxDGD::CageEdge& edge = cage.edge(e);
        return edge.sharpness == 0 && !edge.shape.isGiven && cage.twin(e) != kNone &&
               !cage.edge(cage.twin(e)).shape.isGiven;
    };
    const auto isSquare = [&](int32_t e) { return cage.next(cage.next(cage.next(cage.next(e)))) == e; };
    // From each corner on: itself, beside the side behind it, and across the corner. As (i, j) of the points.
    static constexpr int kPlaces[4][4] = {{5, 4, 8, 0}, {9, 13, 14, 12}, {10, 11, 7, 15}, {6, 2, 1, 3}};
    const int32_t first = cage.firstEdge(face);
    if (!isSquare(first)) return false;
    int border = -1;
    std::array<int32_t, 16> vertices;
    vertices.fill(cage.from(first));  // behind a border there is none
    int32_t side = first;
    for (int k = 0; k < 4; ++k, side = cage.next(side)) {
        const int* const places = kPlaces[k];
        vertices[places[0]] = cage.from(side);
        if (cage.twin(side) == kNone) {
            if (!mayEnd || border >= 0) return false;
            border = k;
            continue;
        }
        if (!isPlainEdge(side)) return false;
        const int32_t beside = cage.next(cage.twin(side));  // leads away from the corner
        if (!isSquare(beside)) return false;
        vertices[places[1]] = cage.to(beside);
        vertices[places[2]] = cage.to(cage.next(beside));
        const int32_t before = cage.previous(side);
        if (cage.twin(before) == kNone) {  // the border goes on there
            if (cage.twin(beside) != kNone) return false;
            continue;
        }
        if (!isPlainEdge(beside)) return false;
        const int32_t back = cage.twin(beside), other = cage.next(back);
        if (!isSquare(back) || !isPlainEdge(other)) return false;
        // The fourth face around the corner lies beside the side before.
        if (cage.faceOf(cage.twin(other)) != cage.faceOf(cage.twin(before))) return false;
        vertices[places[3]] = cage.to(cage.next(other));
    }
    if (border >= 0) {
        // At its start, too
        int32_t last = first;
        for (int k = 0; k < (border + 3) % 4; ++k) last = cage.next(last);
        if (cage.twin(cage.previous(cage.twin(last))) != kNone) return false;
    }
    for (int i = 0; i < 16; ++i) points[i] = cage.vertex(vertices[i]);
    if (border >= 0) mirrorRow(border, points);
    return true;
}

/// Faces that hang together and are halved equally often: places in the list that was asked for.
struct Group {
    int level;
    std::vector<int32_t> places;
    std::vector<int32_t> creases = {};  ///< that they see in shapes of their own; such faces stand alone

    /// So many at once cost little more for their neighbours, and keep all cores busy. Each further level can double the pieces, which
    /// are all in memory together.
    size_t most() const { return size_t(1500) >> std::max(0, level - 3); }
};

std::vector<Group> grouped(const SubdivControlCage& cage, std::span<const int32_t> faces) {
    constexpr int kAlone = -1;
    std::vector<int> levels(faces.size());
    std::vector<std::vector<int32_t>> creases(faces.size());
    qxUtil::parallelFor(faces.size(), 200, [&](size_t i) {
        levels[i] = levelOf(cage, faces[i]);
        creases[i] = shapedCreasesAt(cage, faces[i]);
    });
    std::vector<Group> groups;
    for (size_t i = 0; i < faces.size(); ++i)
        if (!creases[i].empty())
            groups.push_back({std::exchange(levels[i], kAlone), {int32_t(i)}, std::move(creases[i])});
    if (faces.size() <= Group{CagePart::kFanLevel, {}}.most()) {  // near each other, as after an edit
        std::map<int, Group> all;
        for (size_t i = 0; i < faces.size(); ++i) {
            if (levels[i] == kAlone) continue;
            Group& group = all.try_emplace(levels[i], Group{levels[i], {}}).first->second;
            group.places.push_back(int32_t(i));
            if (group.places.size() < group.most()) continue;
            groups.push_back(std::move(group));
            all.erase(levels[i]);
        }
        for (auto& [level, group] : all) groups.push_back(std::move(group));
        return groups;
    }
    std::vector<int32_t> places(size_t(cage.faceEnd()), kNone);
    for (size_t i = 0; i < faces.size(); ++i)
        if (levels[i] != kAlone) places[faces[i]] = int32_t(i);
    for (const int32_t seed : faces) {
        if (places[seed] == kNone) continue;
        Group group{levels[places[seed]], {std::exchange(places[seed], kNone)}};
        const size_t most = group.most();
        for (size_t next = 0; next < group.places.size() && group.places.size() < most; ++next)
            cage.eachSide(faces[group.places[next]], [&](int32_t e) {
                const int32_t other = cage.twin(e) == kNone ? kNone : places[cage.faceOf(cage.twin(e))];
                if (other == kNone || levels[other] != group.level) return;
                group.places.push_back(std::exchange(places[faces[other]], kNone));
            });
        // Crumbs between larger ones go together.
        if (!groups.empty() && groups.back().level == group.level && groups.back().creases.empty() &&
            groups.back().places.size() + group.places.size() <= most)
            groups.back().places.insert(groups.back().places.end(), group.places.begin(), group.places.end());
        else
            groups.push_back(std::move(group));
    }
    return groups;
}

}  // namespace

int limitSurfaceCount(const SubdivControlCage& cage, int32_t face) {
    const int sides = cage.sideCount(face);
    return sides == 4 ? 1 : sides;
}

std::vector<zqCompactSurface> limitSurfaces(const SubdivControlCage& cage, std::span<const int32_t> faces,
                                            const CageMirror* mirror) {
    std::vector<size_t> first(1, 0);
    for (const int32_t f : faces) first.push_back(first.back() + limitSurfaceCount(cage, f));
    std::vector<zqCompactSurface> surfaces(first.back());
    std::vector<char> isPlain(faces.size());
    qxUtil::parallelFor(faces.size(), 2000, [&](size_t i) {
        std::array<Point, 16> points;
        isPlain[i] = findPlainNet(cage, faces[i], !mirror, points);
        if (isPlain[i]) surfaces[first[i]] = regularSurface(points);
    });
    std::vector<int32_t> others;
    std::vector<size_t> places;
    for (size_t i = 0; i < faces.size(); ++i)
        if (!isPlain[i]) others.push_back(faces[i]), places.push_back(i);
    if (others.empty()) return surfaces;
    const auto groups = grouped(cage, others);
    std::atomic<bool> isWhole = true;
    qxUtil::parallelFor(groups.size(), 1, [&](size_t number) {
        const Group& group = groups[number];
        std::vector<int32_t> wanted;
        for (const int32_t place : group.places) wanted.push_back(others[place]);
        // The pieces of a few faces are megabytes: to ask for them each time would take as long as all the rest.
        thread_local std::vector<LimitPiece> room;
        constexpr size_t kMostKept = 20'000;
        View view(cage, wanted, group.creases, group.level, mirror, std::move(room));
        if (!view.isSurface) {
            isWhole = false;
            return;
        }
        const CapNets caps(view);
        for (const int32_t place : group.places) {
            const int square = view.firstSquare(others[place]);
            const size_t from = first[places[place]], to = first[places[place] + 1];
            for (size_t i = from; i < to; ++i)
                surfaces[i] = surfaceOf(view.pieces, caps, square + int(i - from));
        }
        if (view.pieces.pieces.capacity() <= kMostKept) room = std::move(view.pieces.pieces);
    });
    if (!isWhole) surfaces.clear();
    return surfaces;
}

std::vector<Point> limitPoints(const SubdivControlCage& cage, std::span<const int32_t> vertices,
                               const CageMirror* mirror) {
    std::vector<int32_t> faces;
    for (const int32_t v : vertices) {
        int32_t lowest = kNone;
        cage.eachFrom(v, [&](int32_t e) {
            if (lowest == kNone || cage.faceOf(e) < lowest) lowest = cage.faceOf(e);
        });
        faces.push_back(lowest);
    }
    std::vector<int32_t> asked = faces;
    std::sort(asked.begin(), asked.end());
    asked.erase(std::unique(asked.begin(), asked.end()), asked.end());
    std::erase(asked, kNone);
    std::vector<size_t> first(1, 0);
    for (const int32_t f : asked) first.push_back(first.back() + limitSurfaceCount(cage, f));
    const std::vector<zqCompactSurface> surfaces = limitSurfaces(cage, asked, mirror);

    std::vector<Point> points;
    for (size_t i = 0; i < vertices.size(); ++i) {
        const auto at = std::ranges::lower_bound(asked, faces[i]);
        if (faces[i] == kNone || surfaces.empty()) {
            points.push_back(cage.vertex(vertices[i]));
            continue;
        }
        const std::vector<int32_t> corners = cage.corners(faces[i]);
        const auto corner = int(std::ranges::find(corners, vertices[i]) - corners.begin());
        const zqCompactSurface& s = surfaces[first[at - asked.begin()] + (corners.size() == 4 ? 0 : corner)];
        const bool highU = corners.size() == 4 && (corner == 1 || corner == 2),
                   highV = corners.size() == 4 && corner > 1;
        points.emplace_back(s.CV(highU ? s.getNumUCVs() - 1 : 0, highV ? s.getNumVCVs() - 1 : 0));
    }
    return points;
}

namespace {

/// With x across the mirror.
qxLinear::AffineMatrix frameOf(const CageMirror* mirror) {
    qxLinear::AffineMatrix frame;
    if (!mirror) return frame;
    const qxLinear::Normal x = mirror->plane.normal();
    const qxLinear::Vector other = qxLinear::Vector::axis(std::abs(x[0]) < 0.9 ? 0 : 1);
    const qxLinear::Normal y(cross(x, other));
    frame.setFrame({}, x, y, cross(x, y));
    return frame;
}

bool reachPlaces(SubdivControlCage& cage, std::span<const int32_t> vertices, std::span<const Point> places,
                 const CageMirror* mirror) {
    // Limit points are linear in the vertices, so their steps follow from a system whose products the surfaces themselves tell. Each
    // coordinate is one by itself, along a mirror and across it. Stabilised bi-conjugate gradients: the system is small in condition, but
    // not symmetric.
    const qxLinear::AffineMatrix fromFrame = frameOf(mirror), toFrame = *fromFrame.inverse();
    using Steps = std::vector<qxLinear::Vector>;
    const size_t count = vertices.size();
    const SubdivControlCage start = cage;
    const auto reached = [&](const Steps& steps) {
        SubdivControlCage moved = start;
        for (size_t i = 0; i < count; ++i)
            moved.editVertex(vertices[i]) = start.vertex(vertices[i]) + steps[i] * fromFrame;
        return limitPoints(moved, vertices, mirror);
    };
    const std::vector<Point> before = limitPoints(start, vertices, mirror);
    const auto response = [&](const Steps& steps) {
        const std::vector<Point> after = reached(steps);
        Steps change(count);
        for (size_t i = 0; i < count; ++i) change[i] = (after[i] - before[i]) * toFrame;
        return change;
    };
    const auto dots = [&](const Steps& a, const Steps& b) {
        qxLinear::Vector sum;
        for (size_t i = 0; i < count; ++i)
            for (int c = 0; c < 3; ++c) sum[c] += a[i][c] * b[i][c];
        return sum;
    };
    Steps steps(count), rest(count);
    double size = 0, rounding = 0;
    for (size_t i = 0; i < count; ++i) {
        rest[i] = (places[i] - before[i]) * toFrame;
        size = std::max(size, rest[i].length());
        for (int c = 0; c < 3; ++c)
            rounding = std::max({rounding, 1e-14 * std::abs(places[i][c]), 1e-14 * std::abs(before[i][c])});
    }
    const auto isReached = [&](int c, double tolerance) {
        return std::ranges::all_of(rest, [&](const auto& r) { return std::abs(r[c]) <= tolerance; });
    };
    constexpr int kRounds = 4, kMost = 60;
    for (int round = 0; round < kRounds; ++round) {
        const Steps shadow = rest;
        Steps direction(count), along(count);
        qxLinear::Vector rho(1., 1., 1.), alpha = rho, omega = rho;
        for (int i = 0; i < kMost; ++i) {
            // A coordinate that is there has nothing but rounding left to say.
            bool isOpen[3];
            for (int c = 0; c < 3; ++c) isOpen[c] = !isReached(c, 1e-13 * size + rounding);
            if (!isOpen[0] && !isOpen[1] && !isOpen[2]) break;
            const auto share = [&](int c, double a, double b) { return isOpen[c] && b != 0 ? a / b : 0; };
            const qxLinear::Vector next = dots(shadow, rest);
            for (size_t k = 0; k < count; ++k)
                for (int c = 0; c < 3; ++c) {
                    const double beta = share(c, next[c], rho[c]) * share(c, alpha[c], omega[c]);
                    direction[k][c] = rest[k][c] + beta * (direction[k][c] - omega[c] * along[k][c]);
                }
            rho = next;
            along = response(direction);
            const qxLinear::Vector against = dots(shadow, along);
            for (int c = 0; c < 3; ++c) alpha[c] = share(c, rho[c], against[c]);
            for (size_t k = 0; k < count; ++k)
                for (int c = 0; c < 3; ++c) rest[k][c] -= alpha[c] * along[k][c];
            const Steps second = response(rest);
            const qxLinear::Vector both = dots(second, rest), own = dots(second, second);
            for (int c = 0; c < 3; ++c) omega[c] = share(c, both[c], own[c]);
            for (size_t k = 0; k < count; ++k)
                for (int c = 0; c < 3; ++c) {
                    steps[k][c] += alpha[c] * direction[k][c] + omega[c] * rest[k][c];
                    rest[k][c] -= omega[c] * second[k][c];
                }
        }
        // What is left in truth; another round begins there.
        const std::vector<Point> now = reached(steps);
        for (size_t i = 0; i < count; ++i) rest[i] = (places[i] - now[i]) * toFrame;
        const double tolerance = 1e-9 * size + 10 * rounding;
        if (!isReached(0, tolerance) || !isReached(1, tolerance) || !isReached(2, tolerance)) continue;
        for (size_t i = 0; i < count; ++i)
            cage.editVertex(vertices[i]) = start.vertex(vertices[i]) + steps[i] * fromFrame;
        return true;
    }
    return false;
}

}  // namespace

bool moveLimitPoints(SubdivControlCage& cage, std::span<const int32_t> vertices,
                     std::span<const Point> places, const CageMirror* mirror) {
    if (reachPlaces(cage, vertices, places, mirror)) return true;
    if (!mirror) return false;
    // What leaves the mirror ends there.
    SubdivControlCage alone = cage;
    if (!reachPlaces(alone, vertices, places, nullptr)) return false;
    const std::vector<Point> reached = limitPoints(alone, vertices, mirror);
    for (size_t i = 0; i < reached.size(); ++i)
        if (distance(reached[i], places[i]) > mirror->tolerance) return false;
    cage = std::move(alone);
    return true;
}

std::vector<int32_t> facesThatFollow(const SubdivControlCage& cage, std::span<const int32_t> changed) {
    // A cap passes what it hears on to all faces around it.
    const auto passesOn = [&](int32_t v) {
        int faces = 0;
        bool isRegular = true;
        cage.eachFrom(v, [&](int32_t e) {
            ++faces;
            isRegular =
                isRegular && cage.twin(e) != kNone && cage.edge(e) == 0 && cage.edge(cage.previous(e)) == 0;
        });
        return !isRegular || faces != 4;
    };
    Renumbering found(8 * changed.size());
    const auto addAround = [&](int32_t v) {
        cage.eachFrom(v, [&](int32_t e) { found.add(cage.faceOf(e)); });
    };
    for (const int32_t f : changed) found.add(f);
    for (const int32_t f : changed) cage.eachSide(f, [&](int32_t e) { addAround(cage.from(e)); });
    for (size_t i = 0, near = found.all().size(); i < near; ++i)
        cage.eachSide(found.all()[i], [&](int32_t e) {
            if (passesOn(cage.from(e))) addAround(cage.from(e));
        });
    found.sort();
    return found.all();
}

}  // namespace qxDGA
