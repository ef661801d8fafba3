#include "shapes/fillets/ball_contacts.h"

#include <Eigen/Dense>
#include <algorithm>
#include <cmath>

using qxLinear::Point;
using qxLinear::Vector;

namespace {

constexpr double kInside = 1e-7;

Eigen::Vector3d eigen(const Vector& v) {
    return {v[0], v[1], v[2]};
}

/// P + r n is the same place for both feet, and their middle lies in the plane: four equations for four parameters.
bool touch(const BallTask& task, const CrossPlane& plane, double radius, BallContact& contact) {
    constexpr int kMostSteps = 30;
    constexpr double kExact = 1e-9, kNearly = 1e-7;     // of the radius
    constexpr double kLongestStep = 0.25, kLost = 0.5;  // of the domain
    double last = HUGE_VAL;
    for (int step = 0; step < kMostSteps; ++step) {
        for (const int i : {0, 1})
            if (!task.side(i).footAt(contact.faces[i], contact.uv[i], contact.feet[i])) return false;
        const Foot &a = contact.feet[0], &b = contact.feet[1];
        const Point middle = a.at + (b.at - a.at) / 2;
        Eigen::Vector4d off;
        off.head<3>() = eigen((a.at + radius * a.normal) - (b.at + radius * b.normal));
        off[3] = dot(middle - plane.at, plane.normal);

        Eigen::Matrix4d slopes;
        for (const int i : {0, 1}) {
            const Foot& foot = contact.feet[i];
            const Vector ways[] = {foot.du, foot.dv}, turns[] = {foot.normalU, foot.normalV};
            for (const int c : {0, 1}) {
                slopes.col(2 * i + c).head<3>() = (i ? -1 : 1) * eigen(ways[c] + radius * turns[c]);
                slopes(3, 2 * i + c) = dot(ways[c], plane.normal) / 2;
            }
        }
        const Eigen::PartialPivLU<Eigen::Matrix4d> solver(slopes);
        const double away = off.norm() / radius;
        if (away < kExact || (away < kNearly && away > 0.3 * last)) {
            const Eigen::Vector4d way = solver.solve(Eigen::Vector4d(0, 0, 0, 1));
            contact.middle = middle;
            contact.ahead = way[0] * a.du + way[1] * a.dv + way[2] * b.du + way[3] * b.dv;
            contact.radius = radius;
            constexpr double kLeast = 0.1;  // it has to cross the plane rather than to run along it
            return contact.ahead.normalize() && dot(contact.ahead, plane.normal) > kLeast;
        }
        last = away;
        const Eigen::Vector4d move = solver.solve(-off);
        if (!move.allFinite()) return false;
        double share = 1;
        for (int k = 0; k < 4; ++k) {
            const FaceSide& side = task.side(k / 2);
            const int face = contact.faces[k / 2];
            const double size = side.domainEnd(face)[k % 2] - side.domainStart(face)[k % 2];
            if (std::abs(move[k]) > 0) share = std::min(share, kLongestStep * size / std::abs(move[k]));
        }
        for (int k = 0; k < 4; ++k) {
            const FaceSide& side = task.side(k / 2);
            const int face = contact.faces[k / 2];
            double& t = contact.uv[k / 2][k % 2];
            t += share * move[k];
            const double start = side.domainStart(face)[k % 2], end = side.domainEnd(face)[k % 2];
            const Foot& foot = contact.feet[k / 2];
            // A narrow face is left by more than its width where the ball is to go on beyond it.
            const double lost =
                std::max(kLost * (end - start), 1.5 * task.runsOn / (k % 2 ? foot.dv : foot.du).length());
            if (!side.isClosed(face, k % 2) && (t < start - lost || t > end + lost)) return false;
        }
    }
    return false;
}

}  // namespace

CrossPlane planeBetween(const CrossPlane& from, const CrossPlane& to, double way, double share) {
    const double x = share, y = 1 - x;
    const Vector between = to.at - from.at;
    const Point at =
        from.at + x * x * (1 + 2 * y) * between + way * x * y * (y * from.normal - x * to.normal);
    Vector normal = 6 * x * y * between / way + y * (y - 2 * x) * from.normal + x * (x - 2 * y) * to.normal;
    normal.normalize();
    return {at, normal};
}

double BallTask::sizeAt(double share) const {
    return law ? law(std::clamp(share, 0., 1.)) : 1;
}

BallTask BallTask::ofSize(double itsRadius, double itsWidth) const {
    return {first, second, itsRadius, itsWidth, {}, leastRadius, reach, runsOn};
}

double BallTask::beyond(const BallContact& contact, int which) const {
    return side(which).beyond(contact.faces[which], contact.uv[which], contact.feet[which], contact.ahead);
}

bool BallTask::isInside(const BallContact& contact) const {
    return beyond(contact, 0) < kInside && beyond(contact, 1) < kInside;
}

bool BallTask::settle(const CrossPlane& plane, double share, BallContact& contact) const {
    const double factor = sizeAt(share);
    if (!(factor > 0)) return false;
    if (!(width > 0)) return touch(*this, plane, factor * radius, contact);
    const double wanted = factor * width;
    double tried = contact.radius > 0 ? contact.radius : radius;
    constexpr int kMostTries = 30;  // a width takes a few radii
    for (int i = 0; i < kMostTries; ++i) {
        if (!touch(*this, plane, tried, contact)) return false;
        const double found = contact.width();
        if (std::abs(found - wanted) < 1e-9 * wanted) return true;
        if (!(found > 0)) return false;
        const double next = std::max(leastRadius, tried * std::clamp(wanted / found, 0.5, 2.));
        if (next == tried) return true;
        tried = next;
    }
    return false;
}

BallStep BallTask::place(const CrossPlane& plane, double share, BallContact& contact) const {
    const auto hasRoom = [&] {
        return contact.feet[0].hasRoomFor(contact.radius) && contact.feet[1].hasRoomFor(contact.radius);
    };
    if (!settle(plane, share, contact) || !hasRoom()) return BallStep::End;
    bool isOver = false;
    constexpr int kMostFaces = 4;  // on one step
    for (int k = 0; k < kMostFaces; ++k) {
        const double away[] = {beyond(contact, 0), beyond(contact, 1)};
        if (away[0] < kInside && away[1] < kInside) return isOver ? BallStep::Over : BallStep::On;
        const int i = away[0] >= away[1] ? 0 : 1;
        const auto next = side(i).nearest(contact.feet[i].onFace, reach + 0.2 * away[i], contact.faces[i]);
        if (!next) return away[i] < runsOn ? (isOver ? BallStep::Over : BallStep::On) : BallStep::End;
        BallContact there = contact;
        there.faces[i] = next->face, there.uv[i][0] = next->uv[0], there.uv[i][1] = next->uv[1];
        if (!settle(plane, share, there)) return BallStep::End;
        contact = there, isOver = true;
        const double now = beyond(contact, i);
        if (now > kInside && now < reach) return BallStep::Over;  // in the crack between both
    }
    return isOver ? BallStep::Over : BallStep::End;
}
