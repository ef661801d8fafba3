// Checks that stay with two curves and tell how well they run on into each other. Whoever checks a model makes them.
#pragma once
#include "display/measures/contact_measures.h"
#include "display/measures/joint_limits.h"

class DISP_CurveContinuity final : public DISP_ContactMeasure {
 public:
    DISP_CurveContinuity(const MoContact& first, const MoContact& second);

    DISP_Kind kind() const override { return DISP_CURVE_CONTINUITY; }
    const char* kindName() const override { return "Curve Continuity"; }
    bool position(double point[3]) const override;  ///< the end of the first curve
    void follow() override;

    /// Where the ends lie that are nearest to each other; or the two others, where these meet as well, and worse. Without curves, nothing
    /// was measured.
    struct Joint {
        qxLinear::Point ends[2];
        double gap = -1, angle = -1;  ///< by which they turn, in radians
        double curvature =
            -1;  ///< how much they differ: see `MO_G2_deviation`. Bent to other sides, they differ more
    };
    const Joint& joint() const;
    uint32_t faults() const;  ///< bits of DISP_JointFault

    DISP_JointLimits limits;
    double tangentScale = 1, curvatureScale = 1;  ///< at which both are drawn

    template <class Io>
    void fields(Io& io) {
        io("limits", limits);
        io("tangentScale", tangentScale);
        io("curvatureScale", curvatureScale);
    }

 private:
    Joint m_nearest, m_other;
};

/// Not in the list yet. Null unless both are curves that there are.
std::unique_ptr<DISP_CurveContinuity> DISP_create_curve_continuity(const MoContact& first,
                                                                   const MoContact& second);
