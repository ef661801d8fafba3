// How far a cloud of points lies from a curve or surface: for places all over the shape, the nearest point of the cloud.
#pragma once
#include "display/measures/readings.h"

struct CD_Cloud;

class DISP_CloudMinMax final : public DISP_SurfaceReading {
 public:
    DISP_CloudMinMax(CD_Cloud* cloud, Dag_node* shape);
    DISP_Kind kind() const override { return DISP_CLOUD_MINMAX; }
    const char* kindName() const override { return "Cloud MinMax"; }
    bool isSupported() const override { return m_cloud && node; }
    void follow() override;

    CD_Cloud* cloud() const { return m_cloud; }

    struct Tooth {
        qxLinear::Point place;  ///< on the shape
        qxLinear::Vector way;   ///< to the nearest point
        double distance() const { return way.length(); }
    };
    /// None where nothing is left to measure. The extremes are those of the teeth.
    const std::vector<Tooth>& teeth() const;
    double least() const;
    double most() const;

    /// How many places in each span, across and along. Held between 1 and 100.
    void setDensity(int density);
    int density() const { return m_grid.u; }

    double scale = 1;  ///< at which teeth are drawn

    template <class Io>
    void fields(Io& io) {
        io("grid", m_grid);
        io("scale", scale);
    }

 private:
    CD_Cloud* m_cloud;
    std::vector<Tooth> m_teeth;
};
/// Not in the list yet. Null without a cloud, and for what is neither a curve nor a surface.
std::unique_ptr<DISP_CloudMinMax> DISP_create_cloud_minmax(CD_Cloud* cloud, Dag_node* shape);
