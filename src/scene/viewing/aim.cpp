/*
 * Reads a camera's position and direction from its three nodes, moves those nodes undoably, and
 * keeps the record's copy in step. Reading goes through placeOf, which prefers a node's world
 * matrix to the stored floats, and Frame turns the three points into right, up, ahead and twist.
 * Setting and rolling both end in moveTo, which checks the numbers and puts the node moves between
 * two FollowCommands, so that CAM_update_from_nodes recomputes the record after an undo as well as
 * after a move.
 */
#include "scene/viewing/aim.h"

#include <algorithm>
#include <cmath>

#include "application/undo.h"
#include "base/linear/matrix.h"
#include "display/views/windows.h"
#include "events/events.h"
#include "scene/places/transform.h"
#include "scene/places/world_matrices.h"
#include "scene/viewing/cameras.h"

using qxLinear::AffineMatrix;
using qxLinear::Point;
using qxLinear::Vector;

namespace {

/// Three directions at right angles: what a picture has to the right, upwards and ahead.
struct Frame {
    explicit Frame(const CameraPlaces& places);
    Vector right, up, ahead;
    double twist;  ///< radians
};

Frame::Frame(const CameraPlaces& places) : ahead(places.view - places.eye) {
    if (!ahead.normalize()) ahead = Vector(1, 0, 0);
    Vector above = places.up - places.eye;
    if (!above.normalize()) above = Vector(0, 1, 0);

    // Looking straight up or down, x counts as level
    constexpr double kStraight = 1e-4;
    // This is the cross product of ahead and the z axis: the right of an unrolled picture. Its
    // length is the sine of the angle between ahead and the vertical, so near zero it no longer
    // gives a usable direction.
    Vector level(ahead[1], -ahead[0], 0);
    if (level.length() < kStraight || !level.normalize()) level = Vector(1, 0, 0);
    right = cross(ahead, above);
    // With the up point on the line of sight the cross product vanishes, and the picture counts as
    // unrolled.
    if (!right.normalize()) right = level;
    up = cross(right, ahead);
    // Measures right against level, counting towards the unrolled up. Looking along x, level is
    // (0, -1, 0); an up point towards +y makes right (0, 0, 1), and atan2(1, 0) gives 90 degrees.
    twist = std::atan2(dot(right, cross(level, ahead)), dot(right, level));
}

Point placeOf(const Dag_node* node, const float (&kept)[3]) {
    return node ? Point() * MO_true_global_affine(node, true) : Point(kept);
}

void place(Dag_node* node, const Point& there) {
    if (!node) return;
    // Measured when this node's turn comes, so a node that an earlier move carried along still
    // lands on its place.
    const Vector way = there - Point() * MO_true_global_affine(node, true);
    if (way == Vector()) return;
    const Vector step = way * MO_true_inverse_global_affine(node, false);
    DagTransform transform = DAG_transform_get(node);
    for (int i = 0; i < 3; ++i) transform.translation[i] += step[i];
    DAG_transform_set(node, transform);
}

/// Stands on one side of the commands that move the nodes, so that the record follows them: behind them when they are done, in
/// front when they are undone.
class FollowCommand final : public qxHearthBase::ModelCommand<FollowCommand> {
 public:
    enum Side { InFront, Behind };
    FollowCommand(qxUndo::Group* group, AR_camera_info* camera, Side side)
        : ModelCommand(group), m_camera(this, camera), m_side(side) {}
    bool apply() override { return m_side == Behind ? follow() : true; }
    bool undo() override { return m_side == InFront ? follow() : true; }

 private:
    bool follow() {
        CAM_update_from_nodes(m_camera);
        announceChange(m_camera);
        return true;
    }
    qxHearthBase::Touched<AR_camera_info> m_camera;
    Side m_side;
};

}  // namespace

CameraPlaces CAM_get_positions(const AR_camera_info* camera) {
    if (!camera) return {};
    return {placeOf(camera->eyeNode, camera->eye), placeOf(camera->viewNode, camera->view),
            placeOf(camera->upNode, camera->up)};
}

// All nine numbers are checked before the first command runs, so a refusal leaves nothing to undo.
static bool moveTo(AR_camera_info* camera, const CameraPlaces& places) {
    for (const Point* point : {&places.eye, &places.view, &places.up})
        for (int i = 0; i < 3; ++i)
            if (!std::isfinite((*point)[i])) return false;
    const qxHearthBase::RecordsStay stay;
    qxHearthBase::runCommand<FollowCommand>(camera, FollowCommand::InFront);
    place(camera->eyeNode, places.eye);
    place(camera->viewNode, places.view);
    place(camera->upNode, places.up);
    qxHearthBase::runCommand<FollowCommand>(camera, FollowCommand::Behind);
    return true;
}

bool CAM_set_positions(AR_camera_info* camera, const CameraPlaces& places) {
    const qxHearthBase::RecordsStay stay;
    if (!camera || !moveTo(camera, places)) return false;
    const VO_Window* const window = getVorelCurrentWindow();
    if (window && window->kind != WIN_SUBDIV) MSG_send_camera_set_clip(camera);
    return true;
}

AffineMatrix CAM_get_frame(const AR_camera_info* camera) {
    AffineMatrix result;
    if (!camera) return result;
    const CameraPlaces places = CAM_get_positions(camera);
    const Frame frame(places);
    // Right, up and backwards form a right-handed set, hence the minus.
    result.setFrame(places.eye, frame.right, frame.up, -frame.ahead);
    return result;
}

double CAM_get_twist(const AR_camera_info* camera) {
    return camera ? qxLinear::toDegrees(Frame(CAM_get_positions(camera)).twist) : 0;
}

// A roll leaves what is seen between the clipping planes.

void CAM_rotate_twist(AR_camera_info* camera, double degrees) {
    if (!camera || !std::isfinite(degrees)) return;
    CameraPlaces places = CAM_get_positions(camera);
    const Frame frame(places);
    const Vector above = places.up - places.eye;
    // The part of above that lies along ahead is kept, and the rest, size long, turns. Looking
    // along x from the origin with the up point at (2, 0, 5), size is 5, and 90 degrees bring the
    // point to (2, 5, 0). With the up point in the eye, size is 0 and nothing moves.
    const double angle = qxLinear::toRadians(degrees), size = dot(above, frame.up);
    places.up = places.eye + dot(above, frame.ahead) * frame.ahead +
                size * (std::cos(angle) * frame.up - std::sin(angle) * frame.right);
    moveTo(camera, places);
}

void CAM_rotate_twist(AR_camera_info* camera, double degrees, const Point& pivot) {
    if (!camera || !std::isfinite(degrees)) return;
    CameraPlaces places = CAM_get_positions(camera);
    const bool isPerspective = camera->kind == AR_camera_info::Perspective;
    // All rays of perspective meet in the eye, the others run side by side
    const qxLinear::Normal axis(isPerspective ? pivot - places.eye : Frame(places).ahead);
    // A pivot in the eye gives no axis, so the plain roll takes over.
    if (axis == Vector()) return CAM_rotate_twist(camera, degrees);
    const Point centre = isPerspective ? places.eye : pivot;
    for (Point* point : {&places.eye, &places.view, &places.up})
        *point = centre + rotate(*point - centre, axis, -qxLinear::toRadians(degrees));
    moveTo(camera, places);
}

void CAM_update_from_nodes(AR_camera_info* camera) {
    if (!camera) return;
    // Read in full before the first write, because the place of a missing node comes from the
    // fields written below.
    const CameraPlaces places = CAM_get_positions(camera);
    const Frame frame(places);
    const auto keep = [](const auto& from, float(&to)[3]) { std::copy_n(from.data(), 3, to); };
    keep(places.eye, camera->eye);
    keep(places.view, camera->view);
    keep(places.up, camera->up);
    keep(frame.up, camera->upDirection);
    keep(frame.right, camera->rightDirection);
    keep(frame.ahead, camera->viewDirection);
    camera->upDistance = static_cast<float>(dot(places.up - places.eye, frame.up));
    camera->twist = static_cast<float>(qxLinear::toDegrees(frame.twist));
}
