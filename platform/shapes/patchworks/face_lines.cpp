#include "shapes/patchworks/face_lines.h"

#include <algorithm>
#include <cmath>

#include "base/linear/points.h"
#include "nurbs/evaluate/evaluate.h"
#include "nurbs/fitting/function_fit.h"

namespace {

/// How fast places run with each parameter: so these are held to the tolerance in space.
std::array<double, 2> speedsAt(const zq_surface& surface, const double* uv) {
    double P[3];
    qxLinear::Vector du, dv;
    zq_eval2_1(uv[0], uv[1], &surface, P, du.data(), dv.data());
    return {du.length(), dv.length()};
}

}  // namespace

std::vector<FaceLine> MS_lines_on_faces(const std::function<std::optional<FacePlace>(double t)>& at,
                                        double from, double to,
                                        const std::function<const zq_surface*(int face)>& surface,
                                        double tolerance, const std::vector<double>& joints) {
    constexpr int kLooks = 64, kHalvings = 40;
    const auto faceAt = [&](double t) {
        const auto place = at(t);
        return place ? place->face : -1;
    };
    std::vector<FaceLine> lines;
    double start = from;
    int face = faceAt(from);
    for (int k = 1; k <= kLooks; ++k) {
        double last = std::lerp(from, to, double(k - 1) / kLooks),
               next = std::lerp(from, to, double(k) / kLooks);
        const int there = faceAt(next);
        if (there == face && k < kLooks) continue;
        if (there == face) last = next;
        for (int i = 0; i < kHalvings && there != face; ++i) {  // as far as it is this one
            const double middle = (last + next) / 2;
            (faceAt(middle) == face ? last : next) = middle;
        }
        const auto middle = at((start + last) / 2);
        if (face < 0 || !middle) return {};
        if (last - start > 1e-9 * (to - from) && middle->face == face) {
            const auto speeds = speedsAt(*surface(face), middle->uv);
            nurbs::FittedFunction function;
            function.value = [&](double t, double* out) {
                const auto place = at(t);
                if (!place || place->face != face) return false;
                for (const int c : {0, 1}) out[c] = speeds[c] * place->uv[c];
                return true;
            };
            function.from = start, function.to = last, function.size = function.dim = 2;
            std::ranges::copy_if(joints, std::back_inserter(function.joints),
                                 [&](double t) { return t > start && t < last; });
            auto polygon = nurbs::fitFunction(function, tolerance);
            if (!polygon) return {};
            FaceLine line{face, ZqOwned<zq_spline>(nurbs::asSpline(std::move(*polygon))), {}};
            for (int i = 0; i < line.line->cvCount(); ++i)
                for (const int c : {0, 1}) line.line->cv(i)[c] /= speeds[c];
            lines.push_back(std::move(line));
        }
        start = next, face = there;
    }
    return lines;
}
