// The base of construction points that lie on point clouds.
#pragma once
#include <memory>

#include "base/linear/matrix.h"
#include "construction/points/points.h"

struct CD_Cloud;

namespace qxDMD {

/// On a measured point, with which it moves. When the cloud goes, it stays.
class CloudPoint final : public PlacedPoint<qxLinear::Point> {
 public:
    /// On the nearest one.
    explicit CloudPoint(CD_Cloud* cloud, const qxLinear::Point& position, bool undoable = true);
    ~CloudPoint() override;

    bool isValid() const override { return cloud() != nullptr; }
    qxLinear::Point position() const override;
    void setPosition(const qxLinear::Point& position) { moveTo(nearest(position)); }
    /// Null once it has gone.
    CD_Cloud* cloud() const { return m_life.expired() ? nullptr : m_cloud; }

    static void listen();

 private:
    /// In the cloud's own space, in which points stay where they are.
    qxLinear::Point nearest(const qxLinear::Point& position) const;
    const qxLinear::AffineMatrix& toWorld() const;

    CD_Cloud* const m_cloud;
    const std::weak_ptr<const char> m_life;
    mutable qxLinear::AffineMatrix m_toWorld;  ///< as it was last
};

}  // namespace qxDMD
