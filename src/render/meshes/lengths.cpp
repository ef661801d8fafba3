/*
 * Measures how far along a surface each parameter lies, so that textures can be placed by length
 * instead of by the surface's own parameters. The constructor lays a net of points over the
 * surface in the world and stores, for each of them, the share of its net line that lies behind
 * it, once along u and once along v. Lookups then only blend the four stored shares around a
 * place. Two further functions tell whether a texture, or one nested in it, needs this.
 */
#include "render/meshes/lengths.h"

#include <algorithm>
#include <cmath>

#include "nurbs/evaluate/evaluate.h"
#include "nurbs/records.h"
#include "shading/deep_walk.h"
#include "shading/render_info.h"
#include "shading/shaders.h"
#include "shading/textures/textures.h"

using qxLinear::AffineMatrix, qxLinear::Point;

AR_EvenParameters::AR_EvenParameters(const zq_surface& surface, const AffineMatrix& toWorld) {
    constexpr int kInSpan = 8, kMost = 1024;
    // Eight steps to a span: 3 spans give 25 points, 200 spans stop at 1025. The lower bound
    // leaves at least two points, so that dividing by the count less one works.
    m_countU = std::clamp(kInSpan * surface.u.spans, 1, kMost) + 1;
    m_countV = std::clamp(kInSpan * surface.v.spans, 1, kMost) + 1;
    std::vector<Point> points(size_t(m_countU) * size_t(m_countV));
    m_behind.resize(points.size());
    const auto numberOf = [&](int i, int j) { return size_t(j) * size_t(m_countU) + size_t(i); };
    for (int j = 0; j < m_countV; ++j)
        for (int i = 0; i < m_countU; ++i) {
            const double u = std::lerp(surface.u.start(), surface.u.end(), double(i) / (m_countU - 1));
            const double v = std::lerp(surface.v.start(), surface.v.end(), double(j) / (m_countV - 1));
            double point[3] = {};
            zq_eval2_0(u, v, &surface, point);
            points[numberOf(i, j)] = Point(point) * toWorld;
        }
    const auto measure = [&](size_t way, int lines, int count, const auto& placeOf) {
        double longest = 0;
        for (int line = 0; line < lines; ++line) {
            double length = 0;
            for (int k = 1; k < count; ++k) {
                length += distance(points[placeOf(line, k)], points[placeOf(line, k - 1)]);
                m_behind[placeOf(line, k)][way] = static_cast<float>(length);
            }
            longest = std::max(longest, length);
        }
        for (int line = 0; line < lines; ++line) {
            // Read back as the stored float, so that the last share of a line comes out as exactly
            // 1. A line without length gets even steps instead, for five points 0.25, 0.5, 0.75
            // and 1.
            const auto length = double{m_behind[placeOf(line, count - 1)][way]};
            constexpr double kPole = 1e-9;  // all lies in one point, but for rounding
            const bool hasLength = length > kPole * longest;
            for (int k = 1; k < count; ++k) {
                float& behind = m_behind[placeOf(line, k)][way];
                behind = static_cast<float>(hasLength ? double{behind} / length : double(k) / (count - 1));
            }
        }
    };
    measure(0, m_countV, m_countU, [&](int line, int k) { return numberOf(k, line); });
    measure(1, m_countU, m_countV, [&](int line, int k) { return numberOf(line, k); });
}

std::array<double, 2> AR_EvenParameters::at(double u, double v) const {
    // Parameters of surfaces that close go on beyond their ends.
    const double roundsU = u >= 0 && u <= 1 ? 0 : std::floor(u),
                 roundsV = v >= 0 && v <= 1 ? 0 : std::floor(v);
    // For u = 1.25 one round is taken off, 0.25 is looked up, and the round is added again at the
    // end. At u = 1 the cell is the last one, with x - i = 1, so that nothing beyond the net is
    // read.
    const double x = (u - roundsU) * (m_countU - 1), y = (v - roundsV) * (m_countV - 1);
    const int i = std::clamp(static_cast<int>(x), 0, m_countU - 2),
              j = std::clamp(static_cast<int>(y), 0, m_countV - 2);
    const auto* low = &m_behind[size_t(j) * size_t(m_countU) + size_t(i)];
    const auto* high = low + m_countU;
    std::array<double, 2> even{};
    for (size_t way = 0; way < 2; ++way)
        even[way] = std::lerp(std::lerp(double{low[0][way]}, double{low[1][way]}, x - i),
                              std::lerp(double{high[0][way]}, double{high[1][way]}, x - i), y - j);
    return {even[0] + roundsU, even[1] + roundsV};
}

namespace {

template <class Record>
bool hasTextureByLength(Record& record) {
    bool has = false;
    // Asks each texture about its own nested ones in turn; once one is found, the others aren't
    // asked.
    auto visit = [&](AR_OwnedTexture& texture) {
        has = has || (texture && AR_goes_by_length(*texture.get()));
    };
    AR_DeepWalk<decltype(visit)> walk(visit);
    qx::walkFields(walk, record);
    return has;
}

}  // namespace

bool AR_goes_by_length(AR_TextureInfo& texture) {
    return texture.chordLength || hasTextureByLength(texture);
}
bool AR_goes_by_length(const AR_ObjectInfo& object) {
    return std::ranges::any_of(object.shaders, [](const AR_ShaderSlot& slot) {
        return slot.shader() && hasTextureByLength(*slot.shader());
    });
}
