// How curves and surfaces bend, and how surfaces are inclined to the direction in which a tool opens: readings that stay with them.
#pragma once
#include <array>

#include "display/measures/contact_measures.h"
#include "shapes/reading/curvature.h"

/// The line along which a surface's u or v is constant, as far as its trims leave it.
class DISP_ParameterLine final : public DISP_ContactMeasure {
 public:
    explicit DISP_ParameterLine(const MoContact& line) : DISP_ContactMeasure({line}) {}
    DISP_Kind kind() const override { return DISP_PARAMETER_LINE; }
    const char* kindName() const override { return "Const param locator on surface"; }
    void follow() override;

    double parameter() const { return contacts()[0].contact().value; }
    /// False, and no change, beyond the surface's range.
    bool setParameter(double parameter);
    /// In the world; of several pieces where trims cut it. Null where they leave nothing.
    const zq_curve* line() const;

 private:
    ZqOwned<zq_curve> m_line;
};
std::unique_ptr<DISP_ParameterLine> DISP_create_parameter_line(Dag_node* surface, MO_CmdContact::Type atUOrV,
                                                               double parameter);

/// Combs of curvature on curves.
class DISP_CurveCurvature final : public DISP_ContactMeasure {
 public:
    explicit DISP_CurveCurvature(std::vector<MoContact> curves) : DISP_ContactMeasure(std::move(curves)) {}
    DISP_Kind kind() const override { return DISP_CURVE_CURVATURE; }
    const char* kindName() const override { return "Curve curvature properties"; }
    void follow() override;

    struct Tooth {
        qxLinear::Point place;
        qxLinear::Vector bend;  ///< towards the centre, as long as the curvature
    };
    /// Evenly along each curve, in the order of the contacts.
    const std::vector<std::vector<Tooth>>& combs() const;
    void setSamples(int samples);  ///< held between 2 and 10000
    int samples() const { return m_samples; }

    double scale = 1;  ///< at which teeth are drawn

    template <class Io>
    void fields(Io& io) {
        io("scale", scale);
        io("samples", m_samples, Range(2, 10000));
    }

 private:
    int32_t m_samples = 50;
    std::vector<std::vector<Tooth>> m_combs;
};
std::unique_ptr<DISP_CurveCurvature> DISP_create_curve_curvature(std::vector<MoContact> curves);

/// What looks at whole surfaces.
class DISP_SurfaceReading : public VO_Displayable {
 public:
    bool position(double[3]) const override { return false; }
    void setSurfaces(const std::vector<Dag_node*>& surfaces);  ///< before it comes into the list
    std::vector<Dag_node*> surfaces() const;

    /// How many places across, in each direction: in all, or in each span. Held between 1 and 1000.
    struct Grid {
        int32_t u = 10, v = 10;
        bool isOfSpans = false;
        bool onLines = false;  ///< only along the lines that windows draw of a surface
        bool operator==(const Grid&) const = default;
    };
    const Grid& grid() const { return m_grid; }
    void setGrid(Grid grid);

 protected:
    struct Place {
        double u, v;
    };
    /// Those that trims leave.
    std::vector<Place> placesOn(const Dag_node* node, const zq_surface& surface) const;

    Grid m_grid;
};
template <class Io>
void fields(Io& io, DISP_SurfaceReading::Grid& grid) {
    io("u", grid.u, Range(1, 1000));
    io("v", grid.v, Range(1, 1000));
    io("isOfSpans", grid.isOfSpans);
    io("onLines", grid.onLines, Since(2));
}

class DISP_SurfaceCurvature final : public DISP_SurfaceReading {
 public:
    DISP_Kind kind() const override { return DISP_SURFACE_CURVATURE; }
    const char* kindName() const override { return "Surface curvature properties"; }
    void follow() override;

    struct Sample {
        qxLinear::Point place;
        double value;  ///< of least and most ones, the amount
    };
    struct Found {
        std::vector<Sample> samples;
        double least = 0, most = 0;
        double thresholds[2] = {};  ///< at a third and two thirds between both
        double scale = 1;           ///< at which the largest value is an eighth of the surfaces' size
    };
    const Found& found() const;
    CurvatureKind curvature() const { return m_curvature; }
    void setCurvature(CurvatureKind curvature);

    template <class Io>
    void fields(Io& io) {
        io("grid", m_grid);
        io("curvature", m_curvature, Range(CurvatureKind::Mean, CurvatureKind::Most));
    }

 private:
    CurvatureKind m_curvature = CurvatureKind::Mean;
    Found m_found;
};

/// Whether a tool lets go of the surfaces.
class DISP_Draft final : public DISP_SurfaceReading {
 public:
    DISP_Kind kind() const override { return DISP_DRAFT; }
    const char* kindName() const override { return "Surface draft properties"; }
    /// In which the tool opens.
    bool direction(qxLinear::Vector& direction) const override;
    void follow() override;

    struct Sample {
        qxLinear::Point place;
        double
            angle;  ///< of the side that is shown to the direction, from -90 to 90 degrees: negative ones face away
        bool isUndercut;  ///< something lies before it in the direction
    };
    const std::vector<Sample>& samples() const;
    /// Where the surface has just the draft angle, in its parameters.
    ZqOwned<zq_curve> partingLines(Dag_node* surface) const;

    const qxLinear::Vector& pull() const { return m_pull; }
    bool setPull(const qxLinear::Vector& pull);  ///< false for one that is hardly there
    // In degrees. Both together stay within 0 and 180.
    double draftAngle() const { return m_draftAngle; }
    double undercutAngle() const { return m_undercutAngle; }
    void setDraftAngle(double angle);
    void setUndercutAngle(double angle);

    template <class Io>
    void fields(Io& io) {
        io("grid", m_grid);
        io("pull", m_pull);
        io("draftAngle", m_draftAngle, Range(0, 180));
        io("undercutAngle", m_undercutAngle, Range(-180, 180));
    }

 private:
    qxLinear::Vector m_pull{0, 0, 1};
    double m_draftAngle = 0, m_undercutAngle = 0;
    std::vector<Sample> m_samples;
};

/// Null unless all have surfaces.
template <class Reading>
std::unique_ptr<Reading> DISP_create_reading(const std::vector<Dag_node*>& surfaces) {
    auto reading = std::make_unique<Reading>();
    reading->setSurfaces(surfaces);
    return !surfaces.empty() && reading->surfaces().size() == surfaces.size() ? std::move(reading) : nullptr;
}
