#include "vorel/VoSpacePoint.h"

#include "api/core/guards.h"
#include "display/entities/space_points.h"

VoSpacePoint::VoSpacePoint() = default;
VoSpacePoint::~VoSpacePoint() = default;

VoObjectType VoSpacePoint::type() const {
    return kSpacePointType;
}
VoObject* VoSpacePoint::copyWrapper() const {
    return VoFriend::constructSpacePoint(recordOf<VO_Displayable>(this));
}

VoStatusCode VoSpacePoint::create(double x, double y, double z) {
    if (isValid()) return kAlreadyCreated;
    std::unique_ptr<VO_Displayable> made = DISP_create_point({x, y, z});
    if (!made) return kInvalidArgument;
    VO_Displayable* point = DISP_add_to_list(std::move(made));
    return point && setData(point) ? kSuccess : kFailure;
}

VoStatusCode VoSpacePoint::worldPosition(double& x, double& y, double& z) const {
    const auto* point = recordOf<VO_Displayable>(this);
    double place[3];
    if (!point || !point->position(place)) return kInvalidWrapper;
    x = place[0], y = place[1], z = place[2];
    return kSuccess;
}
VoStatusCode VoSpacePoint::setWorldPosition(double x, double y, double z) {
    auto* point = recordOf<VO_Displayable>(this);
    if (!point) return kInvalidWrapper;
    return DISP_point_set_position(point, {x, y, z}) ? kSuccess : kInvalidArgument;
}
