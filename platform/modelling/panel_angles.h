// How a panel that lies flat, or nearly, turns at its corners, and where it has to be cut.
#pragma once
#include <algorithm>
#include <cmath>
#include <numbers>
#include <optional>
#include <utility>
#include <vector>

#include "base/linear/shapes.h"
#include "modelling/face_layout.h"
#include "modelling/panel_layout.h"

namespace qxDGA {

/// What turns by more is no corner for a single square, which would fold there.
inline constexpr double kInwards = std::numbers::pi + kSlightly;

/// The angles of a panel that lies flat, or nearly, seen from the side that it shows.
class PanelAngles {
 public:
    PanelAngles(const PanelLayout& layout, const PanelLayout::Panel& panel) {
        const size_t count = panel.nodes.size();
        for (size_t k = 0; k < count; ++k) {
            m_at.push_back(layout.places[panel.nodes[k]]);
            m_ahead.push_back(layout.directionFrom(panel.nodes[k], panel.lines[k]));
            m_behind.push_back(layout.directionFrom(panel.nodes[k], panel.lines[(k + count - 1) % count]));
        }
        qxLinear::Vector area;
        for (size_t k = 1; k + 1 < m_at.size(); ++k) area += cross(m_at[k] - m_at[0], m_at[k + 1] - m_at[0]);
        m_up = qxLinear::Normal(area);
    }
    /// At node k, from the next one on to another.
    double between(size_t k, size_t to) const { return angleFrom(way(k, k + 1), way(k, to)); }
    /// As its sides run there: that of a ring is round.
    double at(size_t k) const { return angleFrom(m_ahead[k], m_behind[k]); }

    bool turnsInwards() const {
        for (size_t k = 0; k < m_at.size(); ++k)
            if (at(k) >= kInwards) return true;
        return false;
    }
    /// Into a square of size 1 about that place, as it is.
    qxLinear::AffineMatrix toFlat(const qxGeom::FlatPoint& middle) const {
        qxLinear::Range3d box;
        for (const qxLinear::Point& place : m_at) box.include(place);
        const double scale = 1 / (box.max() - box.min()).length();
        const qxLinear::Vector x = qxLinear::Normal(way(0, 1)), y = cross(m_up, x),
                               from(box.min() + (box.max() - box.min()) / 2);
        qxLinear::AffineMatrix matrix;
        for (int i = 0; i < 3; ++i)
            matrix[i][0] = scale * x[i], matrix[i][1] = scale * y[i], matrix[i][2] = scale * m_up[i];
        matrix.setTranslation(
            {middle[0] - scale * dot(from, x), middle[1] - scale * dot(from, y), -scale * dot(from, m_up)});
        return matrix;
    }

    /// Where to cut where the panel turns inwards by most, so that corners there are as far from straight, and from narrow, as can be. None
    /// where it doesn't.
    std::optional<std::pair<size_t, size_t>> bestCut() const {
        size_t from = 0;
        for (size_t k = 1; k < m_at.size(); ++k)
            if (at(k) > at(from)) from = k;
        if (at(from) < kInwards) return {};
        double most = std::numbers::pi - at(from);
        std::optional<std::pair<size_t, size_t>> best;
        for (size_t step = 2; step + 1 < m_at.size(); ++step) {
            const size_t to = (from + step) % m_at.size();
            const double part = between(from, to), other = at(from) - part, there = between(to, from);
            const double its =
                std::min({part, other, there, at(to) - there, std::numbers::pi - std::max(part, other)});
            const bool isInside = other > 0 && there < at(to) && !isCrossed(from, to);
            if (isInside && its > most) most = its, best = std::minmax(from, to);
        }
        return best;
    }

 private:
    qxLinear::Vector way(size_t from, size_t to) const {
        return m_at[to % m_at.size()] - m_at[from % m_at.size()];
    }
    double angleFrom(const qxLinear::Vector& next, const qxLinear::Vector& its) const {
        const double angle = std::atan2(dot(cross(next, its), m_up), dot(next, its));
        return angle < 0 ? angle + 2 * std::numbers::pi : angle;
    }
    bool isCrossed(size_t from, size_t to) const {
        const auto parts = [&](size_t a, size_t b, size_t one, size_t other) {
            return dot(cross(way(a, b), way(a, one)), m_up) * dot(cross(way(a, b), way(a, other)), m_up) <= 0;
        };
        for (size_t k = 0; k < m_at.size(); ++k) {
            const size_t next = (k + 1) % m_at.size();
            const bool meets = k == from || next == from || k == to || next == to;
            if (!meets && parts(from, to, k, next) && parts(k, next, from, to)) return true;
        }
        return false;
    }

    std::vector<qxLinear::Point> m_at;
    std::vector<qxLinear::Vector> m_ahead, m_behind;  ///< along the sides that start and end there
    qxLinear::Normal m_up;
};

}  // namespace qxDGA
