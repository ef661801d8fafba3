/*
 * Finds balls that touch two or three sides at once by Newton's method, and takes them from one
 * cross plane to the next. `settle` chooses the search: `touch` for a given radius, `touchApart`,
 * which repeats that with other radii until a width fits, or `touchAll` for three sides. `place`
 * settles a ball and then changes faces where a foot has left its own. A search starts from the
 * faces and parameters that the contact brings along and overwrites them, so it needs a ball
 * nearby to start from, and after a failure the contact may no longer hold that.
 */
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

/// P + r n is the same place for both feet, and their middle lies in the plane: four equations for four parameters. Fitted surfaces may have
/// a crease of a hundredth of a degree at their seam, which the search passes to and fro: then the nearest place counts.
bool touch(const BallTask& task, const CrossPlane& plane, double radius, BallContact& contact) {
    constexpr int kMostSteps = 30;
    // With a radius of 10 the centres may be 1e-8 apart, or 1e-6 where a step gains next to
    // nothing any more, or 2e-3 for the nearest place when all steps are used up.
    constexpr double kExact = 1e-9, kNearly = 1e-7, kOfCrease = 2e-4;  // of the radius
    constexpr double kLongestStep = 0.25, kLost = 0.5;                 // of the domain
    double last = HUGE_VAL, least = kOfCrease;
    double nearest[4] = {};
    for (int step = 0; step <= kMostSteps; ++step) {
        const bool isLast = step == kMostSteps;
        // `least` still has its first value if no step came nearer than `kOfCrease`: then there is
        // nothing to fall back on. Otherwise the nearest parameters come back, and the rest of
        // this round works out feet and slopes for them.
        if (isLast && least == kOfCrease) return false;
        if (isLast) std::copy_n(nearest, 4, contact.uv[0]);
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
                // The columns are u and v of the first foot, then of the second, whose centre is
                // subtracted and hence has the minus. In the last row each foot counts by half,
                // since the middle moves by half of what one foot does.
                slopes.col(2 * i + c).head<3>() = (i ? -1 : 1) * eigen(ways[c] + radius * turns[c]);
                slopes(3, 2 * i + c) = dot(ways[c], plane.normal) / 2;
            }
        }
        const Eigen::PartialPivLU<Eigen::Matrix4d> solver(slopes);
        const double away = off.norm() / radius;
        // Near the solution a Newton step about squares the error. If below `kNearly` it shrinks
        // by less than about three times, rounding is what is left: 2e-8 after 3e-8 is accepted.
        if (away < kExact || (away < kNearly && away > 0.3 * last) || isLast) {
            // How the parameters change when the plane moves on by 1 and both centres stay
            // together. The sum over both feet is twice the way of the middle, which doesn't
            // matter once it is normalized, and it points to the side of the plane's normal.
            const Eigen::Vector4d way = solver.solve(Eigen::Vector4d(0, 0, 0, 1));
            contact.middle = middle;
            contact.ahead = way[0] * a.du + way[1] * a.dv + way[2] * b.du + way[3] * b.dv;
            contact.radius = radius;
            // As a cosine: a direction more than about 84 degrees off the normal fails.
            constexpr double kLeast = 0.1;  // it has to cross the plane rather than to run along it
            return contact.ahead.normalize() && dot(contact.ahead, plane.normal) > kLeast;
        }
        if (away < least) least = away, std::copy_n(contact.uv[0], 4, nearest);
        last = away;
        const Eigen::Vector4d move = solver.solve(-off);
        if (!move.allFinite()) return false;
        // One share for all four parameters keeps the direction of the step. On a domain from 0 to
        // 1 a move by 0.5 is halved, so that it goes 0.25 far.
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
            // With a domain from 0 to 2 and no running on, a foot is lost below -1 or above 3. A
            // closed direction has no such bounds, the foot may go round there.
            if (!side.isClosed(face, k % 2) && (t < start - lost || t > end + lost)) return false;
        }
    }
    return false;
}

/// With whatever radius lets its feet lie so far apart.
bool touchApart(const BallTask& task, const CrossPlane& plane, double width, BallContact& contact) {
    // A ball that brings its radius along is most likely near the wanted one, so that the search
    // takes fewer tries than from the task's radius.
    double radius = contact.radius > 0 ? contact.radius : task.radius, power = 1, last = 0, lastFound = 0;
    constexpr int kMostTries = 30;  // a width takes a few radii
    for (int i = 0; i < kMostTries; ++i) {
        if (!touch(task, plane, radius, contact)) return false;
        const double found = contact.width();
        // The flatter the sides meet, the less exactly a ball tells where its feet are.
        if (std::abs(found - width) < 1e-9 * std::max(width, 2 * radius * radius / width)) return true;
        if (!(found > 0)) return false;
        // Between sides that bend towards each other widths grow faster than radii.
        constexpr double kApart = 1e-6;
        // Takes the width as a power of the radius, from the last two tries. If it were the square
        // and 9 were wanted, radius 1 finds 1, and the factor 9 is cut to 2. Radius 2 finds 4,
        // hence the power is 2, the factor (9 / 4)^(1 / 2) = 1.5, and radius 3 fits. Two radii
        // that are almost equal would divide by a logarithm near 0, so the old power stays.
        if (last > 0 && std::abs(radius - last) > kApart * radius)
            power = std::max(1., std::log(found / lastFound) / std::log(radius / last));
        last = radius, lastFound = found;
        radius = std::max(task.leastRadius, radius * std::clamp(std::pow(width / found, 1 / power), 0.5, 2.));
        // The radius can't move any more, as when it is held at `leastRadius`. That ball counts,
        // though its feet may lie further apart than asked.
        if (radius == last) return true;
    }
    return false;
}

/// P + r n is the same centre for all feet, and that lies in the plane: ten equations for as many numbers.
bool touchAll(const BallTask& task, const CrossPlane& plane, BallContact& contact) {
    using Matrix = Eigen::Matrix<double, 10, 10>;
    using Column = Eigen::Matrix<double, 10, 1>;
    constexpr int kMostSteps = 40;
    constexpr double kExact = 1e-10, kNearly = 1e-7;  // of the radius
    // The ten unknowns are u and v of each foot (0 to 5), the centre (6 to 8) and the radius (9).
    // Unlike in `touch`, the contact's middle and radius are part of the start: both have to be
    // filled in before, the radius with more than 0.
    double last = HUGE_VAL;
    for (int step = 0; step < kMostSteps; ++step) {
        Matrix slopes = Matrix::Zero();
        Column off = Column::Zero();
        for (int i = 0; i < 3; ++i) {
            Foot& foot = contact.feet[i];
            if (!task.side(i).footAt(contact.faces[i], contact.uv[i], foot)) return false;
            const Vector apart = foot.at + contact.radius * foot.normal - contact.middle;
            const Vector ways[] = {foot.du + contact.radius * foot.normalU,
                                   foot.dv + contact.radius * foot.normalV};
            for (int c = 0; c < 3; ++c) {
                off[3 * i + c] = apart[c];
                slopes(3 * i + c, 2 * i) = ways[0][c], slopes(3 * i + c, 2 * i + 1) = ways[1][c];
                slopes(3 * i + c, 6 + c) = -1, slopes(3 * i + c, 9) = foot.normal[c];
            }
        }
        off[9] = dot(contact.middle - plane.at, plane.normal);
        for (int c = 0; c < 3; ++c) slopes(9, 6 + c) = plane.normal[c];
        const Eigen::PartialPivLU<Matrix> solver(slopes);
        const double away = off.norm() / contact.radius;
        if (away < kExact || (away < kNearly && away > 0.3 * last)) {
            const Column way = solver.solve(Column::Unit(9));
            contact.ahead = Vector(way[6], way[7], way[8]);
            return contact.ahead.normalize();
        }
        last = away;
        const Column move = solver.solve(-off);
        if (!move.allFinite()) return false;
        // The radius changes by half of itself at most, from 4 down to no less than 2, so that a
        // long step can't turn it negative.
        double share = std::min(1., 0.5 * contact.radius / std::abs(move[9]));
        for (int k = 0; k < 6; ++k) {
            const FaceSide& side = task.side(k / 2);
            const int face = contact.faces[k / 2];
            const double size = side.domainEnd(face)[k % 2] - side.domainStart(face)[k % 2];
            if (move[k] != 0) share = std::min(share, 0.25 * size / std::abs(move[k]));
        }
        for (int k = 0; k < 6; ++k) contact.uv[k / 2][k % 2] += share * move[k];
        for (int c = 0; c < 3; ++c) contact.middle[c] += share * move[6 + c];
        contact.radius += share * move[9];
        if (!(contact.radius > 0)) return false;
    }
    return false;
}

}  // namespace

CrossPlane planeBetween(const CrossPlane& from, const CrossPlane& to, double way, double share) {
    // A Hermite cubic whose slopes at the ends are `way` times the normals; `way` must not be 0,
    // as the normal below is divided by it. Halfway the place is the mean of both ends plus `way`
    // / 8 times the difference of the normals.
    const double x = share, y = 1 - x;
    const Vector between = to.at - from.at;
    const Point at =
        from.at + x * x * (1 + 2 * y) * between + way * x * y * (y * from.normal - x * to.normal);
    // The derivative of that cubic by length. Halfway along a straight line, where `between` is
    // `way` times the common normal, it gives 1.5 - 0.25 - 0.25 = 1 times that normal.
    Vector normal = 6 * x * y * between / way + y * (y - 2 * x) * from.normal + x * (x - 2 * y) * to.normal;
    normal.normalize();
    return {at, normal};
}

double BallTask::sizeAt(double share) const {
    if (!law) return 1;
    const double end = std::clamp(share, 0., 1.), size = law(end);
    if (share == end) return size;
    // The slope comes from a small step back inside. If the law is 2 at share 1 and 1.9999 just
    // before, share 1.5 gets 2 + 0.5 / 1e-4 * 0.0001 = 2.5.
    constexpr double kStep = 1e-4;  // beyond its ends it goes on as it is there
    return size + std::abs(share - end) / kStep * (size - law(std::abs(end - kStep)));
}

// Law and third side are left out. The new task refers to the same two sides, which have to
// outlive it.
BallTask BallTask::ofSize(double itsRadius, double itsWidth) const {
    return {first, second, itsRadius, itsWidth, {}, leastRadius, reach, runsOn};
}

double BallTask::beyond(const BallContact& contact, int which) const {
    return side(which).beyond(contact.faces[which], contact.uv[which], contact.feet[which], contact.ahead);
}

bool BallTask::isThere(const BallContact& contact, int which, const Vector& step) const {
    const Foot& foot = contact.feet[which];
    const int face = contact.faces[which];
    // The part of the step along the normal is taken off first, so that the rest can be told in u
    // and v of the face. The contact itself stays as it is.
    const auto by = foot.along(step - dot(step, foot.normal) * foot.normal);
    const double uv[] = {contact.uv[which][0] + by[0], contact.uv[which][1] + by[1]};
    Foot there;
    return side(which).footAt(face, uv, there) &&
           side(which).beyond(face, uv, there, contact.ahead) < kInside;
}

// Asked as "not less than", so that a distance that is no number counts as outside.
bool BallTask::isInside(const BallContact& contact) const {
    for (int i = 0; i < sides(); ++i)
        if (!(beyond(contact, i) < kInside)) return false;
    return true;
}

bool BallTask::isOnSurfaces(const BallContact& contact) const {
    for (int i = 0; i < sides(); ++i)
        for (const int c : {0, 1}) {
            const int face = contact.faces[i];
            const double t = contact.uv[i][c];
            if (!side(i).isClosed(face, c) &&
                (t < side(i).domainStart(face)[c] || t > side(i).domainEnd(face)[c]))
                return false;
        }
    return true;
}

// A foot that was beyond its face before may stay there; what fails is one that has left it since.
bool BallTask::staysInside(const BallContact& contact, const BallContact& before) const {
    for (int i = 0; i < sides(); ++i)
        if (!(beyond(contact, i) < kInside) && beyond(before, i) < kInside) return false;
    return true;
}

bool BallTask::hasRoom(const BallContact& contact) const {
    return std::all_of(contact.feet, contact.feet + sides(),
                       [&](const Foot& foot) { return foot.hasRoomFor(contact.radius); });
}

std::vector<double> BallTask::leapsBetween(const BallContact& from, const BallContact& to, int which,
                                           int direction) const {
    constexpr double kLeast = 0.01;  // of the ball's own bend
    // The mean direction of both balls. Where they head in opposite ways it vanishes, and there is
    // no answer, just as for feet on different faces.
    Vector ahead = from.ahead + to.ahead;
    if (from.faces[which] != to.faces[which] || !ahead.normalize()) return {};
    return side(which).leapsBetween(from.faces[which], from.uv[which], to.uv[which], direction, ahead,
                                    kLeast / from.radius);
}

bool BallTask::settle(const CrossPlane& plane, double share, BallContact& contact) const {
    if (third) return touchAll(*this, plane, contact);
    const double factor = sizeAt(share);
    // Beyond its ends a law may run down to 0 or less, where no ball is left.
    if (!(factor > 0)) return false;
    return width > 0 ? touchApart(*this, plane, factor * width, contact)
                     : touch(*this, plane, factor * radius, contact);
}

BallStep BallTask::place(const CrossPlane& plane, double share, BallContact& contact) const {
    // Its feet and direction are used below to tell who is on the way back, so the contact has to
    // come in as a settled ball, not just as a guess.
    const BallContact from = contact;
    if (!settle(plane, share, contact) || !hasRoom(contact)) return BallStep::End;
    bool isOver = false;
    // Asked again after a change of faces, since the ball was settled anew and its feet bend
    // otherwise there.
    const auto over = [&] { return hasRoom(contact) ? BallStep::Over : BallStep::End; };
    bool hasEnded[3] = {};         // a side without further faces, beyond which it runs on
    constexpr int kMostFaces = 6;  // on one step
    for (int tried = 0; tried < kMostFaces; ++tried) {
        int i = 0;
        double away = 0;
        // Looks for the foot that is furthest out. With a `reach` of 0.05, one that is 0.03 beyond
        // the face it came on, and was 0.04 beyond it before, is left alone: it is coming in.
        for (int k = 0; k < sides(); ++k)
            if (const double its = beyond(contact, k);
                !hasEnded[k] && its > away &&
                !(its < reach && contact.faces[k] == from.faces[k] && its < beyond(from, k)))
                away = its, i = k;  // who is on the way out of a crack doesn't turn back
        if (away < kInside) return isOver ? over() : BallStep::On;
        const auto next = side(i).neighbour(contact.faces[i], contact.feet[i].onFace, reach + 0.2 * away);
        if (!next) {
            // Without a neighbour the foot may still run on beyond the end for less than `runsOn`.
            // Its side is then passed over, and the other feet get their turn.
            if (!(away < runsOn)) return BallStep::End;
            hasEnded[i] = true;
            continue;
        }
        BallContact there = contact;
        there.faces[i] = next->face, there.uv[i][0] = next->uv[0], there.uv[i][1] = next->uv[1];
        // Both feet may shift when the ball is settled on the new face, so the next round asks all
        // sides afresh. `contact` takes the new ball only if there is one.
        if (!settle(plane, share, there)) return BallStep::End;
        contact = there, isOver = true;
        const double now = beyond(contact, i);
        if (now > kInside && now < reach) return over();  // in the crack between both
    }
    // Before a bend that is narrower than the ball each of both faces leads back to the other.
    return BallStep::End;
}
