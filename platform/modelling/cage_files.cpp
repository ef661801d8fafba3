/*
 * Turns polygon texts into subdivision cages, and writes and reads whole cages in a line format of
 * its own. Both readers pull words and numbers from one Words cursor, line by line. The OBJ path
 * first gathers places and face corners as plain numbers, drops doubled faces, parts bodies along
 * crowded edges, and only then fills the cage face by face, mending what the cage won't take. The
 * reader of our own format mends nothing: it builds the cages directly and hands them over once
 * the closing line has been seen.
 */
#include "modelling/cage_files.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <map>
#include <optional>
#include <set>
#include <type_traits>
#include <utility>

#include "base/finite.h"
#include "base/groups.h"

namespace qxDGD {

namespace {

/// Each side of a face becomes a surface of its own where there aren't four.
constexpr size_t kMostSides = 256;

/// The words of a text, line by line. A backslash at the end of a line joins the next one.
class Words {
 public:
    explicit Words(std::string_view text) : m_rest(text) {}

    // Drops what is left of the line, then the line break itself. False at the end of the text,
    // also right after a last line break, so that one doesn't give a further empty line.
    bool nextLine() {
        while (!next().empty()) {
        }
        if (m_rest.empty()) return false;
        m_rest.remove_prefix(1);
        return !m_rest.empty();
    }
    /// Empty at the end of the line.
    std::string_view next() {
        // Goes round once for each joined line, as several may follow each other. The backslash
        // counts only where a word would begin, with nothing but \r between it and the line break.
        for (;;) {
            const size_t start = std::min(m_rest.find_first_not_of(" \t\r"), m_rest.size());
            m_rest.remove_prefix(start);
            const size_t end = m_rest.find_first_not_of("\r", 1);
            const bool goesOn =
                !m_rest.empty() && m_rest[0] == '\\' && end < m_rest.size() && m_rest[end] == '\n';
            if (!goesOn) break;
            m_rest.remove_prefix(end + 1);
        }
        // The line break stays where it is, so further calls keep giving empty words until
        // nextLine() passes it.
        const std::string_view word = m_rest.substr(0, m_rest.find_first_of(" \t\r\n"));
        m_rest.remove_prefix(word.size());
        return word;
    }
    // Takes a whole word, number or not, but reads only as far as the number goes: "7/1/3" gives 7
    // and the rest is gone. Nothing comes back at the end of the line, for a word that doesn't
    // begin with a number, and for a value outside the type's range.
    template <class Number>
    std::optional<Number> number() {
        std::string word(next());
        // from_chars takes a minus, but no plus.
        if (word.starts_with('+')) word.erase(0, 1);
        // In some countries decimals stand behind a comma, and programs write files so.
        if (std::is_floating_point_v<Number>) std::ranges::replace(word, ',', '.');
        Number value{};
        const auto [end, error] = std::from_chars(word.data(), word.data() + word.size(), value);
        if (error != std::errc() || end == word.data()) return {};
        return value;
    }

 private:
    std::string_view m_rest;
};

std::optional<qxLinear::Point> readPlace(Words& words) {
    qxLinear::Point place;
    for (int k = 0; k < 3; ++k) {
        const std::optional<double> value = words.number<double>();
        // from_chars also reads "inf" and "nan", which would spread into all that is reckoned from
        // the place.
        if (!value || !std::isfinite(*value)) return {};
        place[k] = *value;
    }
    return place;
}

/// The corners of all faces, one behind the other.
struct Faces {
    std::vector<int32_t> corners;
    // Starts with one entry, so there is always one more than there are faces. A face is closed by
    // pushing the new size of corners; one without corners gives two equal entries.
    std::vector<size_t> starts = {0};  ///< of each face, and where the last one ends

    size_t count() const { return starts.size() - 1; }
    // The span points into corners and holds only until they grow.
    std::span<int32_t> cornersOf(size_t face) {
        return std::span(corners).subspan(starts[face], starts[face + 1] - starts[face]);
    }
};

/// Of those with the same sides the first one stays, whichever way they run round. False where there are none.
bool dropDoubles(Faces& faces) {
    std::set<std::vector<int32_t>> known;
    Faces kept;
    for (size_t face = 0; face < faces.count(); ++face) {
        const std::span<const int32_t> corners = faces.cornersOf(face);
        std::vector<int32_t> ring(corners.begin(), corners.end());
        // Brings equal rings to one form: the smallest number first, then on towards the smaller
        // of its two neighbours. 5 2 7 becomes 2 7 5 and, as 5 < 7, then 2 5 7; the other way
        // round, 7 2 5 becomes 2 5 7 at once. Only the key is changed, the face that is kept has
        // its corners as they came.
        std::ranges::rotate(ring, std::ranges::min_element(ring));
        if (ring.size() > 2 && ring.back() < ring[1]) std::reverse(ring.begin() + 1, ring.end());
        if (!known.insert(std::move(ring)).second) continue;
        kept.corners.insert(kept.corners.end(), corners.begin(), corners.end());
        kept.starts.push_back(kept.corners.size());
    }
    // After the swap kept holds the faces as they came, so fewer in faces means that some were
    // dropped.
    std::swap(faces, kept);
    return faces.count() < kept.count();
}

/// Along some edges more than two faces meet, as where bodies touch. Those that hang together elsewhere get vertices of their own
/// there. False where there are no such edges.
bool partBodies(Faces& faces, std::vector<std::optional<qxLinear::Point>>& places) {
    struct Side {
        int32_t low, high;
        size_t face;
    };
    std::vector<Side> sides;
    for (size_t face = 0; face < faces.count(); ++face) {
        const std::span<const int32_t> corners = faces.cornersOf(face);
        for (size_t i = 0; i < corners.size(); ++i) {
            const auto [low, high] = std::minmax(corners[i], corners[(i + 1) % corners.size()]);
            // Below 0 stands for a vertex that doesn't exist, and the same vertex twice is no
            // edge. Neither may tie faces together.
            if (low >= 0 && low < high) sides.push_back({low, high, face});
        }
    }
    const auto edgeOf = [](const Side& side) { return std::pair(side.low, side.high); };
    std::ranges::stable_sort(sides, {}, edgeOf);

    // Only an edge with exactly two faces joins them. Where two boxes touch along an edge, four
    // faces meet there and none are joined by it, but each box hangs together by its other edges
    // and ends up as one body.
    qx::Groups<size_t> bodies(faces.count());
    std::vector<int32_t> crowded;
    for (auto first = sides.begin(); first != sides.end();) {
        const auto last = std::find_if(first, sides.end(),
                                       [&](const Side& side) { return edgeOf(side) != edgeOf(*first); });
        if (last - first == 2) bodies.join(first[0].face, first[1].face);
        if (last - first > 2) crowded.insert(crowded.end(), {first->low, first->high});
        first = last;
    }
    if (crowded.empty()) return false;
    std::ranges::sort(crowded);
    // The first body that comes to a crowded vertex keeps its number, each further one gets a copy
    // of the place at the end of the list. So numbers in use keep their meaning, and all faces of
    // a body find the same copy.
    std::map<std::pair<int32_t, size_t>, int32_t> ofBody;
    std::set<int32_t> taken;
    for (size_t face = 0; face < faces.count(); ++face)
        for (int32_t& corner : faces.cornersOf(face)) {
            if (!std::ranges::binary_search(crowded, corner)) continue;
            const auto [own, isNew] = ofBody.try_emplace({corner, bodies.of(face)}, corner);
            if (isNew && !taken.insert(corner).second) {
                own->second = int32_t(places.size());
                places.push_back(places[corner]);
            }
            corner = own->second;
        }
    return true;
}

/// As the file has it; else turned round; else beside its neighbours, with vertices of its own.
bool addFace(SubdivControlCage& cage, std::vector<int32_t>& corners, bool& isRepaired) {
    // The same vertex several times in a row, also across the end, makes no side: 4 4 7 9 4
    // becomes 4 7 9.
    const size_t count = corners.size();
    corners.erase(std::unique(corners.begin(), corners.end()), corners.end());
    while (corners.size() > 1 && corners.front() == corners.back()) corners.pop_back();
    isRepaired |= corners.size() != count;
    if (corners.size() < 3 || corners.size() > kMostSides) return false;
    if (cage.addFace(corners) >= 0) return true;
    isRepaired = true;
    // Turning needs no new vertices and keeps the face tied to its neighbours, so it is tried
    // before copies.
    std::vector<int32_t> turned(corners.rbegin(), corners.rend());
    if (cage.addFace(turned) >= 0) return true;
    std::ranges::sort(turned);
    if (std::ranges::adjacent_find(turned) != turned.end()) return false;  // it meets itself
    // This overwrites the caller's corners. The face then shares no vertex with others.
    for (int32_t& corner : corners) corner = cage.addVertex(cage.vertex(corner));
    return cage.addFace(corners) >= 0;
}

}  // namespace

ObjRead readObj(std::string_view text, double scale) {
    ObjRead read;
    std::vector<std::optional<qxLinear::Point>> places;
    Faces faces;
    if (text.starts_with("\xEF\xBB\xBF")) text.remove_prefix(3);  // a mark of texts in UTF-8
    Words words(text);
    do {
        const std::string_view kind = words.next();
        if (kind == "v") {
            // A place that can't be read still takes its number, or all later ones would shift.
            places.push_back(readPlace(words));
        } else if (kind == "f") {
            // "7", "7/1", "7/1/3" or "7//3": the vertex comes first. Below 0 it counts back from the last one.
            while (const std::optional<int64_t> number = words.number<int64_t>()) {
                // With four places so far, 1 gives 0, -1 gives 3 and -4 gives 0. What names
                // nothing is kept as -1, so that the whole face is left out later instead of
                // losing a corner unnoticed.
                const int64_t vertex = *number > 0   ? *number - 1
                                       : *number < 0 ? int64_t(places.size()) + *number
                                                     : -1;
                faces.corners.push_back(vertex >= 0 && vertex < INT32_MAX ? int32_t(vertex) : -1);
            }
            faces.starts.push_back(faces.corners.size());
        }
    } while (words.nextLine());

    // Only now, as a face may name vertices that stand further down.
    for (int32_t& corner : faces.corners)
        if (corner >= int32_t(places.size())) corner = -1;
    // Doubles go first, as they would count as the third and fourth face along their edges.
    // partBodies adds places, so it has to run before the cage gets its vertices.
    read.hadDoubles = dropDoubles(faces);
    read.isRepaired = partBodies(faces, places);
    // Places that can't be read become vertices too, so that corners serve as the cage's vertex
    // numbers. Faces that name them are left out below.
    for (const auto& place : places) {
        qxLinear::Vector at(place.value_or(qxLinear::Point()));
        read.cage.addVertex(qxLinear::Point(at * scale));
    }
    for (size_t i = 0; i < faces.count(); ++i) {
        const std::span<const int32_t> corners = faces.cornersOf(i);
        std::vector<int32_t> face(corners.begin(), corners.end());
        const bool isSound =
            std::ranges::all_of(face, [&](int32_t corner) { return corner >= 0 && places[corner]; });
        if (!isSound || !addFace(read.cage, face, read.isRepaired)) read.isRepaired = true;
    }
    return read;
}

// ---- Our own

namespace {

constexpr std::string_view kCage = "cage", kEnd = "behavior-version";

// to_chars gives the shortest digits that read back as the same double, whatever the locale. 32
// characters hold any of them.
void write(std::string& text, double value) {
    char digits[32];
    const auto [end, error] = std::to_chars(digits, digits + sizeof digits, value);
    text += ' ';
    text.append(digits, end);
}

}  // namespace

std::string writeCages(std::span<const SubdivControlCage> cages, std::string_view version) {
    std::string text;
    // A copy, as compact() changes it. "v" lines carry no number; their order gives the numbers
    // that "f" and "e" lines use.
    for (SubdivControlCage cage : cages) {
        cage.compact();
        text += kCage;
        text += '\n';
        cage.eachVertex([&](int32_t v) {
            text += 'v';
            for (int k = 0; k < 3; ++k) write(text, cage.vertex(v)[k]);
            text += '\n';
        });
        cage.eachFace([&](int32_t f) {
            text += 'f';
            for (const int32_t corner : cage.corners(f)) text += ' ' + std::to_string(corner);
            text += '\n';
        });
        // Edges come after all faces, because the reader looks each one up in the cage built so
        // far. One that is as by default gets no line.
        cage.eachFace([&](int32_t f) {
            cage.eachSide(f, [&](int32_t e) {
                const CageEdge& edge = cage.edge(e);
                if (edge == CageEdge()) return;
                text += "e " + std::to_string(cage.from(e)) + ' ' + std::to_string(cage.to(e));
                write(text, edge.sharpness);
                if (edge.shape.isGiven) write(text, edge.shape.second), write(text, edge.shape.first);
                text += '\n';
            });
        });
    }
    text += kEnd;
    text += ' ';
    text += version;
    return text;
}

bool readCages(std::string_view text, std::vector<SubdivControlCage>& cages) {
    // Gathered aside, so that cages stays untouched where the result is false.
    std::vector<SubdivControlCage> found;
    std::vector<char> isSound;
    bool isWhole = false;
    Words words(text);
    do {
        const std::string_view kind = words.next();
        // In this loop continue leads to nextLine(), so blank lines are passed over.
        if (kind.empty()) continue;
        if (kind == kEnd) {
            // The version behind it isn't read. Without this line the text was cut off, and
            // nothing is handed over.
            isWhole = true;
            break;
        }
        if (kind == kCage) {
            found.emplace_back();
            isSound.push_back(1);
            continue;
        }
        if (found.empty()) return false;
        SubdivControlCage& cage = found.back();
        const auto readVertex = [&] {
            const int32_t vertex = words.number<int32_t>().value_or(-1);
            return cage.hasVertex(vertex) ? vertex : -1;
        };
        bool isRead = false;
        if (kind == "v") {
            const std::optional<qxLinear::Point> place = readPlace(words);
            isRead = place && cage.addVertex(*place) >= 0;
        } else if (kind == "f") {
            std::vector<int32_t> corners;
            while (const std::optional<int32_t> corner = words.number<int32_t>()) corners.push_back(*corner);
            isRead = corners.size() <= kMostSides && cage.addFace(corners) >= 0;
        } else if (kind == "e") {
            // Declarations behind a comma run in order, so from is read before to.
            const int32_t from = readVertex(), to = readVertex();
            const int32_t edge = from < 0 || to < 0 ? -1 : cage.find(from, to);
            const std::optional<float> sharpness = words.number<float>();
            isRead = edge >= 0 && sharpness && std::isfinite(*sharpness);
            if (isRead) {
                // Changed only once both ends and the sharpness are known to be good. Without two
                // finite numbers behind, the shape stays as it was, and that doesn't count against
                // the cage.
                CageEdge& its = cage.editEdge(edge);
                its.sharpness = *sharpness;
                const std::optional<float> second = words.number<float>(), first = words.number<float>();
                if (second && first && std::isfinite(*second) && std::isfinite(*first))
                    its.shape = {true, *second, *first};
            }
        }
        // A line that can't be read, or begins with an unknown word, spoils its own cage but no
        // other.
        if (!isRead) isSound.back() = 0;
    } while (words.nextLine());
    if (!isWhole) return false;
    // Good ones are added behind what is already in cages; those without faces are dropped as
    // well.
    for (size_t i = 0; i < found.size(); ++i)
        if (isSound[i] && found[i].faceCount() > 0) cages.push_back(std::move(found[i]));
    return true;
}

}  // namespace qxDGD
