#include "construction/points/points_on_clouds.h"

#include "clouds/clouds.h"
#include "events/events.h"
#include "events/followers.h"

namespace qxDMD {

/// Never freed: whoever holds a point may live to the end of the process.
static Followers<CloudPoint>& followers() {
    static auto& all = *new Followers<CloudPoint>;
    return all;
}

CloudPoint::CloudPoint(CD_Cloud* cloud, const qxLinear::Point& position, bool undoable)
    : PlacedPoint(position, undoable),
      m_cloud(cloud),
      m_life(cloud ? std::weak_ptr<const char>(cloud->life) : std::weak_ptr<const char>()) {
    startAt(nearest(position));
    followers().add(m_cloud, this);
}
CloudPoint::~CloudPoint() {
    followers().remove(m_cloud, this);
}

const qxLinear::AffineMatrix& CloudPoint::toWorld() const {
    if (const CD_Cloud* there = cloud()) m_toWorld = CD_matrix(*there);
    return m_toWorld;
}

qxLinear::Point CloudPoint::position() const {
    return place() * toWorld();
}

qxLinear::Point CloudPoint::nearest(const qxLinear::Point& position) const {
    const auto measured = cloud() ? CD_nearest_point(*m_cloud, position) : std::nullopt;
    const auto toCloud = toWorld().inverse();
    return toCloud ? measured.value_or(position) * *toCloud : place();
}

void CloudPoint::listen() {
    const auto tell = [](int, CD_Cloud* cloud) {
        followers().forEach(cloud, [](CloudPoint* each) {
            const qx::Reference<CloudPoint> stay(each);
            each->toWorld();
            each->notifyClients();
        });
    };
    MSG_connect_cloud_modified(tell);
    MSG_connect_cloud_deleted(tell);
}

}  // namespace qxDMD
