// Points that users put onto point clouds. They follow their cloud, and stay when it goes.
#pragma once
#include <memory>

#include "construction/points/points_on_clouds.h"
#include "display/entities/displayables.h"

class DISP_CloudPoint final : public VO_Displayable {
 public:
    explicit DISP_CloudPoint(const qx::Reference<qxDMD::CloudPoint>& place);

    DISP_Kind kind() const override { return DISP_CLOUD_POINT; }
    const char* kindName() const override { return "Locator on cloud"; }
    bool position(double point[3]) const override;

    const qxDMD::CloudPoint& place() const { return *m_place; }

 private:
    const qx::Reference<qxDMD::CloudPoint> m_place;
    const qx::Reference<qxDMD::Point> m_point;  ///< hears of changes
    qxRTB::SignalClient m_client;
};

/// On the nearest point of the cloud. Null without a cloud that has points, and for what is no number.
std::unique_ptr<VO_Displayable> DISP_create_cloud_point(CD_Cloud* cloud, const qxLinear::Point& at);
