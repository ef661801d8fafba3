#include "shapes/networks/carried_sections.h"

#include <Eigen/Dense>
#include <algorithm>
#include <cmath>
#include <optional>
#include <vector>

#include "nurbs/numbers/span_search.h"
#include "shapes/networks/web.h"

using Eigen::Vector3d;
using qxLinear::Vector;

namespace curvenet {

CarriedSections::CarriedSections(const Eigen::MatrixXd& crossings, StandsBy by, double size)
    : CarriedSections(crossings, by, size, size / crossings.col(crossings.cols() - 1).head<3>().norm()) {}

CarriedSections::CarriedSections(const Eigen::MatrixXd& crossings, StandsBy by, double size, double ofNormals)
    : m_by(by), m_size(size), m_ofNormals(ofNormals) {
    for (Eigen::Index line = 0; line < crossings.rows(); line += 3) {
        const Eigen::MatrixXd its = waysOf(crossings.middleRows<3>(line));
        if (line == 0) m_ways.resize(crossings.rows(), its.cols());
        m_ways.middleRows<3>(line) = its;
    }
    constexpr double kAgree = 0.02;  // what lines hardly tell stays as ribs have it
    Eigen::JacobiSVD<Eigen::MatrixXd> solver(m_ways, Eigen::ComputeThinU | Eigen::ComputeThinV);
    solver.setThreshold(kAgree);
    m_byOff = solver.solve(Eigen::MatrixXd::Identity(m_ways.rows(), m_ways.rows())).transpose();
}

Eigen::MatrixXd CarriedSections::lead(Eigen::MatrixXd& off) const {
    Eigen::MatrixXd led = off * m_byOff;
    off -= led * m_ways.transpose();
    return led;
}

Eigen::MatrixXd CarriedSections::waysOf(const Eigen::Matrix3Xd& places) const {
    const Eigen::Index across = places.cols() - 2;
    Eigen::MatrixXd ways(3, across + (m_by == StandsBy::Normals ? 1 : m_by == StandsBy::Space ? 3 : 0));
    ways.leftCols(across) = places.middleCols(1, across).colwise() - places.col(0);
    if (m_by == StandsBy::Normals) ways.col(across) = m_ofNormals * places.col(across + 1);
    if (m_by == StandsBy::Space) ways.rightCols<3>() = m_size * Eigen::Matrix3d::Identity();
    return ways;
}

namespace {

/// Places of all lines that lie beside each other.
struct Pairs {
    std::vector<std::vector<double>> ways;  ///< of each line
    double apart = 0;                       ///< by so much they leave their section at most
};

/// How a line is seen along the ribs. That shows the section as it is where a mitre cuts it aslant, though between a straight side and a round
/// one it is bowed: each place goes round with the ribs. But nothing goes round a corner that is sharp farther inwards.
class View {
 public:
    View() = default;  ///< as it stands in space
    View(const Strands& ribs, size_t line) {
        const auto bendOf = [&](const Strand& rib) { return rib.bendOn(rib.ways[line]); };
        const Strand& most = *std::ranges::max_element(
            ribs.all(), {}, [&](const Strand& rib) { return bendOf(rib).length2(); });
        most.placeAt(most.ways[line], m_start.data());
        m_along = Vector3d(most.directionOn(most.ways[line]).data()), m_bend = Vector3d(bendOf(most).data());
        const auto isBeyondMiddle = [&](const Strand& rib) {
            Vector3d place;
            rib.placeAt(rib.ways[line], place.data());
            constexpr double kNearly = 0.99;
            return m_bend.dot(place - m_start) > kNearly;
        };
        if (std::ranges::any_of(ribs.all(), isBeyondMiddle)) m_bend.setZero();
    }
    Vector3d placeOf(const Vector3d& place) const {
        const Vector3d off = place - m_start;
        const double along = m_along.dot(off), bend = m_bend.norm(), inwards = m_bend.dot(off),
                     farther = std::hypot(1 - inwards, bend * along);
        return place - along * m_along - along * along / (1 - inwards + farther) * m_bend;
    }
    Vector3d wayOf(const Vector3d& way) const { return way - m_along.dot(way) * m_along; }
    Vector3d normalOver(const Vector3d& across) const { return m_along.cross(across).normalized(); }

 private:
    Vector3d m_start = Vector3d::Zero(), m_along = Vector3d::Zero(), m_bend = Vector3d::Zero();
};
using Views = std::vector<View>;
Views viewsOf(const Strands& ribs, size_t lineCount) {
    Views views(lineCount);
    for (size_t i = 0; i < lineCount && !ribs.isClosed(); ++i) views[i] = View(ribs, i);
    return views;
}
/// Crossings with the normals that the surface between ribs has there as it is seen: at a bowed mitre these don't run alike.
Matrix seenFrom(const Views& views, const Strands& ribs, Matrix crossings) {
    const Eigen::Index last = crossings.cols() - 2;
    for (Eigen::Index i = 0; i < std::ssize(views) && !ribs.isClosed(); ++i) {
        auto its = crossings.middleRows<3>(3 * i);
        for (Eigen::Index rib = 0; rib <= last; ++rib) its.col(rib) = views[i].placeOf(its.col(rib));
        its.col(last + 1) = ribs.normalLength() * views[i].normalOver(its.col(last) - its.col(0));
    }
    return crossings;
}

/// By how much places of all lines leave the section that these have in common.
Eigen::MatrixXd apartAt(const std::vector<Strand>& lines, const Views& views, const CarriedSections& sections,
                        const Eigen::VectorXd& ways) {
    Eigen::MatrixXd off(1, 3 * ways.size());
    for (Eigen::Index i = 0; i < ways.size(); ++i) {
        Eigen::Vector3d place, start;
        lines[i].placeAt(ways[i], place.data()), lines[i].placeAt(0, start.data());
        off.middleCols<3>(3 * i) = (views[i].placeOf(place) - views[i].placeOf(start)).transpose();
    }
    sections.lead(off);
    return off;
}

/// Sections that lean are longer on one side than on the other. So each place goes along its line to where the section has it.
Pairs pairLines(const std::vector<Strand>& lines, const Views& views, const CarriedSections& sections) {
    constexpr int kPlaces = 24, kRounds = 8;
    constexpr double kLeast = 0.2;  // of an even step
    const auto count = static_cast<Eigen::Index>(lines.size());
    Pairs pairs;
    pairs.ways.assign(lines.size(), {0});
    for (size_t piece = 0; piece + 1 < lines[0].ways.size(); ++piece) {
        Eigen::MatrixXd at(count, kPlaces + 1);
        for (Eigen::Index i = 0; i < count; ++i)
            for (int k = 0; k <= kPlaces; ++k)
                at(i, k) = std::lerp(lines[i].ways[piece], lines[i].ways[piece + 1], double(k) / kPlaces);
        for (int round = 0; round < kRounds; ++round)
            for (int k = 1; k < kPlaces; ++k) {
                const Eigen::MatrixXd apart = apartAt(lines, views, sections, at.col(k));
                for (Eigen::Index i = 0; i < count; ++i) {
                    const Vector3d way = views[i].wayOf(Vector3d(lines[i].directionOn(at(i, k)).data()));
                    const double off = (apart.middleCols<3>(3 * i) * way).value(), before = at(i, k - 1),
                                 step = (at(i, kPlaces) - before) / (kPlaces + 1 - k);
                    at(i, k) =
                        std::clamp(at(i, k) - off, before + kLeast * step, at(i, kPlaces) - kLeast * step);
                }
            }
        for (int k = 1; k <= kPlaces; ++k) {
            pairs.apart = std::max(pairs.apart, longestOf(apartAt(lines, views, sections, at.col(k))));
            for (Eigen::Index i = 0; i < count; ++i) pairs.ways[i].push_back(at(i, k));
        }
    }
    return pairs;
}

/// A single section, or those of a piece between mitres, tell enough of a moulding only. There nobody contradicts them.
bool isMoulding(const Strands& lines, const Strands& ribs) {
    return lines.all().size() == 1 || !ribs.isClosed();
}

/// Whether all outlines run alike at both of its ends. Else a fold fades out between them, as up a wall of a duct, or from the sharp corner of a
/// frame to a round one: no way along them shows the section there.
bool endAlike(const Strands& lines, const Strands& ribs) {
    // Round ones run otherwise farther out on a mitre, but not where they lie beside each other. A round corner does all along.
    const auto runAlike = [&](size_t line) {
        constexpr double kAlike = 0.9;
        const size_t piece = line == 0 ? 0 : line - 1;
        const double inwards = line == 0 ? 1 : -1;
        const auto placeOf = [&](const Strand& rib) {
            Vector place;
            rib.placeAt(rib.ways[line], place.data());
            return place;
        };
        const auto wayBeside = [&](const Strand& rib, const Vector& place) {
            const double start = rib.ways[line],
                         on = std::max(0., inwards * (rib.wayTo(place, start) - start));
            const bool isPastCorner = std::ranges::any_of(
                rib.arcEnds(piece), [&](double end) { return inwards * (end - start) < on; });
            return rib.directionOn(isPastCorner ? start : start + inwards * on);
        };
        const Strand& first = ribs.all()[0];
        return std::ranges::all_of(ribs.all(), [&](const Strand& rib) {
            return dot(wayBeside(rib, placeOf(first)), wayBeside(first, placeOf(rib))) > kAlike;
        });
    };
    return runAlike(0) && runAlike(lines.all().size() - 1);
}

/// Whether it ends in mitres, which cut it aslant: those of a frame's sides open towards the same outline, but for one of them at the inner
/// corner of an L. What has nothing behind its ends may also be a panel that gets narrower, or a slanted one.
bool isMitred(const Strands& lines, const Strands& ribs, bool isBetweenCreases) {
    const double aslant = isBetweenCreases ? 0.15 : 0.4;
    const auto leansAlong = [&](size_t line, double sign) {
        const Strand& its = lines.all()[line];
        Vector from, to;
        its.placeAt(0, from.data()), its.placeAt(its.ways.back(), to.data());
        const Vector across = to - from;
        return std::ranges::all_of(ribs.all(), [&](const Strand& rib) {
            const Vector along = rib.directionOn(rib.ways[line]);
            return sign * dot(across, along) > aslant * across.length() * along.length();
        });
    };
    const size_t last = lines.all().size() - 1;
    const auto leans = [&](size_t line) { return leansAlong(line, 1) || leansAlong(line, -1); };
    return last > 0 && endAlike(lines, ribs) &&
           ((leansAlong(0, 1) && leansAlong(last, -1)) || (leansAlong(0, -1) && leansAlong(last, 1)) ||
            (isBetweenCreases && leans(0) && leans(last)));
}

/// How far the plane of each line leans along the ribs, away from the surface's normal: a mitre shows the section aslant. Nothing where
/// all stand in parallel planes over a steep roof: there they keep their way in space.
std::optional<std::vector<double>> leansOf(const Strands& lines, const Strands& ribs) {
    constexpr int kPlaces = 16;
    constexpr double kHardly = 1e-6;  // a straight line has no plane
    constexpr double kSteep = 0.5, kParallel = 0.99;
    bool isSteep = false, areParallel = true;
    Eigen::Vector3d first = Eigen::Vector3d::Zero();
    std::vector<double> leans(lines.all().size());
    for (size_t i = 0; i < leans.size() && !ribs.isClosed(); ++i) {
        const Strand& line = lines.all()[i];
        const auto placeAt = [&](double share) {
            Eigen::Vector3d place;
            line.placeAt(share * line.ways.back(), place.data());
            return place;
        };
        std::vector<double> ways;
        for (const Strand& rib : ribs.all()) ways.push_back(rib.ways[i]);
        const Eigen::Vector3d start = placeAt(0), across = placeAt(1) - start,
                              along(ribs.directionOn(ways).data()), normal = along.cross(across).normalized();
        const Eigen::Matrix3d inFrame = (Eigen::Matrix3d() << across, normal, along).finished().inverse();
        double sum = 0, weight = kHardly * across.squaredNorm();
        for (int k = 1; k < kPlaces; ++k) {
            const Eigen::Vector3d its = inFrame * (placeAt(double(k) / kPlaces) - start);
            sum += its[1] * its[2], weight += its[1] * its[1];
        }
        leans[i] = sum / weight;
        const Eigen::Vector3d plane = across.cross(normal + leans[i] * along).normalized();
        if (i == 0) first = plane;
        isSteep |= std::abs(leans[i]) > kSteep, areParallel &= std::abs(plane.dot(first)) > kParallel;
    }
    if (isSteep && areParallel) return std::nullopt;
    return leans;
}

/// How far apart the outer ribs are.
struct Width {
    double least = HUGE_VAL, most = 0;

    explicit Width(const Strands& ribs) {
        const auto last = static_cast<Eigen::Index>(ribs.all().size()) - 1;
        for (size_t row = 0; row + 1 < ribs.crossings().size(); ++row) {
            constexpr int kSteps = 16;
            const nurbs::Polygon part = ribs.between(row);
            Eigen::Matrix3Xd here(3, part.size / 3), next = here;
            for (int k = 0; k <= kSteps; ++k) {
                nurbs::evaluatePolygon(part, std::lerp(part.start(), part.end(), double(k) / kSteps),
                                       next.data());
                if (k > 0) {
                    const Eigen::Vector3d way = (next - here).leftCols(last + 1).rowwise().sum().normalized();
                    const double its = (here.col(last) - here.col(0)).cross(way).norm();
                    least = std::min(least, its), most = std::max(most, its);
                }
                std::swap(here, next);
            }
        }
    }
    /// As on a panel, however that is bent. Elsewhere the surface leans otherwise from place to place, and sections don't stand on it.
    bool isEven() const {
        constexpr double kEven = 1.5;
        return most <= kEven * least;
    }
    /// What is wider may bend along its lines, too. An outline that comes back to its only corner has no width at all.
    bool isSlender(double length) const {
        constexpr double kSlender = 4.5, kNothing = 1e-5;
        return kSlender * most < length && most > kNothing * length;
    }
};

struct Stand {
    CarriedSections sections, seen;
    Pairs pairs;
};
/// The plainest way on which lines agree, unless they do so much better on another one. Nothing without any.
std::optional<Stand> standOf(const Strands& lines, const Strands& ribs, const Views& views,
                             const Width& width, double size, double gap) {
    const bool isSure = isMoulding(lines, ribs);
    std::vector<StandsBy> ways{StandsBy::Ribs};
    if (width.isEven()) ways.push_back(StandsBy::Normals);
    if (!isSure) ways.insert(ribs.areLevel(gap) ? ways.begin() + 1 : ways.end(), StandsBy::Space);
    const Matrix crossings = crossingsOf(ribs, lines.all().size());
    const Matrix seen = seenFrom(views, ribs, crossings);
    std::optional<Stand> best;
    for (const StandsBy by : ways) {
        constexpr double kAgree = 0.006, kSame = 1e-4, kBetter = 0.3;
        const CarriedSections sections(crossings, by, size), asSeen = sections.seenAs(seen);
        Pairs pairs = pairLines(lines.all(), views, asSeen);
        if (!(isSure && by == StandsBy::Normals) && pairs.apart > kAgree * size) continue;
        if (!best || pairs.apart + kSame * size < kBetter * best->pairs.apart)
            best.emplace(sections, asSeen, std::move(pairs));
    }
    return best;
}

/// What lines tell of the section as they are seen, and what is left of them where they stand.
Lead leadOf(const Stand& stand, const Views& views, const Web& web, bool isOpen) {
    std::vector<Eigen::MatrixXd> seen =
        web.offAs([&](size_t line, const Vector3d& place) { return views[line].placeOf(place); });
    const auto waysOf = [sections = stand.sections](const auto& places) { return sections.waysOf(places); };
    Lead lead{waysOf, {}, web.off(), isOpen};
    for (size_t i = 0; i < seen.size(); ++i) {
        lead.asOne.push_back(stand.seen.lead(seen[i]));
        lead.alone[i] -= stand.sections.movedBy(lead.asOne[i]);
    }
    return lead;
}

}  // namespace

bool carrySections(Graph& graph, const Grid& grid, double gap) {
    if (grid.isClosed[0]) return false;
    Strands lines(graph, grid, false), ribs(graph, grid, true);
    if (!lines.isUsable() || !ribs.isUsable() || lines.hasTip() || ribs.hasTip()) return false;
    if (lines.tellSharesAlone(ribs)) return false;
    const double size = std::min(lines.shortest(), ribs.shortest()), tolerance = exactGap(gap, size) / 10;
    const std::optional<std::vector<double>> leans = leansOf(lines, ribs);
    if (!leans || !ribs.fitWithNormals(tolerance, *leans)) return false;
    const Width width(ribs);
    const bool isCutAslant = isMitred(lines, ribs, grid.isBetweenCreases(graph));
    // Between flat outlines that end unlike, what is woven knows more.
    const bool isWoven = !ribs.isClosed() && ribs.areFlat(gap) && !endAlike(lines, ribs),
               isLong = !isWoven && width.isSlender(ribs.shortest());
    if (isMoulding(lines, ribs) && !(width.isEven() && (isCutAslant || isLong))) return false;
    const Views views = viewsOf(ribs, lines.all().size());
    const std::optional<Stand> stand = standOf(lines, ribs, views, width, size, gap);
    if (!stand || !lines.fitOver(stand->pairs.ways, tolerance)) return false;
    const Web web(graph, grid, lines, ribs);
    const Lead lead = leadOf(*stand, views, web, !ribs.isClosed());
    std::vector<Web::Woven> surfaces = web.surfacesBetween(lead);
    if (surfaces.empty()) return false;
    giveWoven(graph, grid, std::move(surfaces), !web.isTold(graph, grid, ribs, lead, size, gap));
    for (const std::vector<Cell>& row : grid.rows)
        for (const Cell& cell : row) graph.faces[cell.face].isDrawnOut = isCutAslant;
    return true;
}

}  // namespace curvenet
