#include "display/entities/cloud_points.h"

#include <algorithm>

#include "base/finite.h"
#include "clouds/clouds.h"

DISP_CloudPoint::DISP_CloudPoint(const qx::Reference<qxDMD::CloudPoint>& place)
    : m_place(place), m_point(new qxDMD::Point(place)) {
    m_point->changed.connect(&m_client, [this](qxDMD::Point*) { DISP_changed(this); });
}

bool DISP_CloudPoint::position(double point[3]) const {
    std::copy_n(m_place->position().data(), 3, point);
    return true;
}

std::unique_ptr<VO_Displayable> DISP_create_cloud_point(CD_Cloud* cloud, const qxLinear::Point& at) {
    if (!cloud || cloud->points.empty() || !qx::areFinite(at.data(), 3)) return nullptr;
    return std::make_unique<DISP_CloudPoint>(new qxDMD::CloudPoint(cloud, at, false));
}
