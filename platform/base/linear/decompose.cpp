// Splitting a matrix into translation, rotation angles, scale and shear.
#include <algorithm>

#include "base/finite.h"
#include "base/linear/matrix.h"

namespace qxLinear {

namespace {

/// An axis this much shorter than the longest one is a point, and its direction nothing but rounding.
constexpr double kPoint = 1e-14;
/// What has to be left of an axis after its parts along the axes before it are taken off.
constexpr double kDependent = 1e-12;

/// `axes[i] = scale[i] * (frame[i] + shear[i][0] * frame[0] + shear[i][1] * frame[1])`
struct Split {
    Vector frame[3];
    double scale[3] = {};
    double shear[3][3] = {};
};

bool splitAxes(const AffineMatrix& m, Split& split) {
    const double longest = std::max({m.axis(0).length(), m.axis(1).length(), m.axis(2).length()});
    for (int i = 0; i < 3; ++i) {
        Vector rest = m.axis(i);
        const double length = rest.length();
        if (length <= kPoint * longest) continue;
        // The second round takes off what the rounding of the first one left.
        for (int round = 0; round < 2; ++round)
            for (int j = 0; j < i; ++j) {
                const double along = dot(rest, split.frame[j]);
                split.shear[i][j] += along;
                rest -= split.frame[j] * along;
            }
        split.scale[i] = rest.length();
        if (split.scale[i] <= kDependent * length || !rest.normalize()) return false;
        split.frame[i] = rest;
        for (int j = 0; j < i; ++j) split.shear[i][j] /= split.scale[i];
    }
    return true;
}

/// Gives axes without length a direction, as near to an unturned frame as the others allow.
void completeFrame(Split& split) {
    const auto missing = [&split](int i) { return split.scale[i] == 0.0; };
    const int count = missing(0) + missing(1) + missing(2);
    if (count == 0) return;
    int first = 0;
    if (count == 1) {
        while (!missing(first)) ++first;
        split.frame[first] = cross(split.frame[(first + 1) % 3], split.frame[(first + 2) % 3]);
        return;
    }
    while (first < 2 && missing(first)) ++first;
    if (missing(first)) split.frame[first] = Vector::axis(first);
    const Normal given(split.frame[first]);
    Vector next = Vector::axis((first + 1) % 3);
    next -= project(next, given);
    if (next.length() < 0.5) next = given.orthogonalVector();
    next.normalize();
    split.frame[(first + 1) % 3] = next;
    split.frame[(first + 2) % 3] = cross(given, next);
}

void flip(Split& split, int i) {
    split.frame[i] = -split.frame[i];
    split.scale[i] = -split.scale[i];
    for (int j = 0; j < 3; ++j) {
        split.shear[i][j] = -split.shear[i][j];
        split.shear[j][i] = -split.shear[j][i];
    }
}

/// A left-handed frame becomes a rotation by flipping one axis or all three: whichever turns least.
void makeRightHanded(Split& split) {
    const Vector* frame = split.frame;
    if (dot(frame[0], cross(frame[1], frame[2])) > 0.0) return;
    const double x = frame[0][0], y = frame[1][1], z = frame[2][2];
    const double traces[] = {-x + y + z, x - y + z, x + y - z, -x - y - z};
    const int best = static_cast<int>(std::max_element(traces, traces + 4) - traces);
    for (int i = 0; i < 3; ++i)
        if (best == i || best == 3) flip(split, i);
}

/// Angles about x, then y, then z. z is measured against what the x angle leaves over instead of by itself,
/// so that both fit together however close y is to a right angle, where only their sum or difference is
/// determined.
Vector rotationAngles(const Vector (&frame)[3]) {
    const double cosY = std::hypot(frame[1][2], frame[2][2]);
    const double x = cosY > 1e-12 ? std::atan2(frame[1][2], frame[2][2]) : 0.0;
    const double y = std::atan2(-frame[0][2], cosY);
    const double sinX = std::sin(x), cosX = std::cos(x);
    const double z =
        std::atan2(sinX * frame[2][0] - cosX * frame[1][0], cosX * frame[1][1] - sinX * frame[2][1]);
    return {toDegrees(x), toDegrees(y), toDegrees(z)};
}

}  // namespace

bool hearthDecompose(const AffineMatrix& m, Point& translation, Vector& scale, Vector& rotation,
                     Vector& shear) {
    if (!qx::areFinite(m.data(), 12)) return false;
    Split split;
    if (!splitAxes(m, split)) return false;
    completeFrame(split);
    makeRightHanded(split);
    translation = m.translation();
    scale.set(split.scale);
    rotation = rotationAngles(split.frame);
    shear.set(split.shear[1][0], split.shear[2][0], split.shear[2][1]);
    return true;
}

}  // namespace qxLinear
