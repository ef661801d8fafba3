#include "tessellation/span_powers.h"

#include "nurbs/evaluate/evaluate.h"

using qxLinear::Point;

namespace qxTess {

SpanPowers::SpanPowers(const double* knots, int degree, int spans)
    : m_knots(knots), m_degree(degree), m_spans(spans) {
    if (degree > kMostDegree) return;
    const int order = degree + 1;
    m_tables.resize(static_cast<size_t>(spans) * order * order);
    std::array<double, (kMostDegree + 1) * (kMostDegree + 1)> derivatives;
    for (int span = 0; span < spans; ++span) {
        const double start = knots[degree - 1 + span], length = knots[degree + span] - start;
        if (!(length > 0)) continue;
        nurbs::basisDerivatives(knots, degree, span, start, degree, derivatives.data());
        double* table = &m_tables[static_cast<size_t>(span) * order * order];
        double scale = 1;  // powers count from 0 to 1 through the span
        for (int k = 0; k < order; ++k, scale *= length / k)
            for (int i = 0; i < order; ++i) table[k * order + i] = derivatives[k * order + i] * scale;
    }
}

template <class Put>
void SpanPowers::inSpan(const std::vector<Weighted>& cvs, int span, double from, double to,
                        const Put& put) const {
    if (m_degree > kMostDegree) {
        nurbs::SplineView view;
        view.knots = m_knots, view.cvs = cvs[0].data();
        view.degree = m_degree, view.spans = m_spans, view.dim = 3, view.stride = 4;
        const auto at = [&](double t) {
            double point[3] = {};
            nurbs::evaluate(view, t, 0, point, t == to ? nurbs::Side::Left : nurbs::Side::Right);
            return Point(point);
        };
        return put(at, from, to);
    }
    const int order = m_degree + 1;
    const Weighted* const own = &cvs[span];
    std::array<Weighted, kMostDegree + 1> powers{};
    const double* table = &m_tables[static_cast<size_t>(span) * order * order];
    bool isRational = false;
    for (int i = 0; i < order; ++i) {
        for (int k = 0; k < order; ++k)
            for (int c = 0; c < 4; ++c) powers[k][c] += table[k * order + i] * own[i][c];
        isRational = isRational || own[i][3] != 1;
    }
    const double start = m_knots[m_degree - 1 + span], length = m_knots[m_degree + span] - start;
    const double low = (from - start) / length, high = (to - start) / length;
    const auto value = [&](double s, int c) {
        double sum = powers[m_degree][c];
        for (int k = m_degree; k-- > 0;) sum = sum * s + powers[k][c];
        return sum;
    };
    const auto plain = [&](double s) { return Point(value(s, 0), value(s, 1), value(s, 2)); };
    const auto divided = [&](double s) {
        const double share = 1 / value(s, 3);
        return Point(value(s, 0) * share, value(s, 1) * share, value(s, 2) * share);
    };
    isRational ? put(divided, low, high) : put(plain, low, high);
}

void SpanPowers::draw(const std::vector<Weighted>& cvs, double from, double to, double tolerance,
                      int leastParts, std::vector<Point>& points) const {
    Follower follower(tolerance, points);
    bool isFirst = true;
    for (int span = nurbs::findSpan(m_knots, m_degree, m_spans, from); span < m_spans; ++span) {
        const double low = std::max(from, m_knots[m_degree - 1 + span]),
                     high = std::min(to, m_knots[m_degree + span]);
        if (!(high > low)) continue;
        inSpan(cvs, span, low, high, [&](const auto& at, double a, double b) {
            if (isFirst) points.push_back(at(a));
            follower.followIn(leastParts, at, a, b, m_degree);
        });
        isFirst = false;
    }
}

}  // namespace qxTess
