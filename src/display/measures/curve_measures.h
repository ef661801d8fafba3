// Measures at a place of a curve: how it bends there, or how far it is from another one. The place keeps to its curve.
#pragma once
#include "display/entities/shape_points.h"
#include "display/measures/contact_measures.h"

class DISP_CurveMeasure : public DISP_ContactMeasure {
 public:
    void prepareReplacement(bool sameRange) override { m_held.prepareReplacement(sameRange); }
    bool followGeometry() override;
    void follow() override;

    double parameter() const;
    /// What lies beyond the curve's ends becomes the nearer one. Tells of the change. False for no number.
    bool setParameter(double t);

 protected:
    DISP_CurveMeasure(std::vector<MoContact> contacts, double t);
    /// At the parameter, on curves as they are now.
    virtual void measure() = 0;

 private:
    double inDomain(double t) const;
    void holdAt(double t);

    DISP_HeldPlace m_held;        ///< of curves and curves on surfaces
    MoContact::Range m_domain{};  ///< of others, when the place was taken
    double m_at = 0;              ///< theirs
};

/// The circle that lies closest to the curve there.
class DISP_Radius final : public DISP_CurveMeasure {
 public:
    DISP_Radius(const MoContact& contact, double t, bool isDiameter = false);

    DISP_Kind kind() const override { return DISP_RADIUS; }
    const char* kindName() const override { return "Radial Measure"; }
    bool position(double point[3]) const override;  ///< the centre, where that is asked for
    bool followGeometry() override;
    void groundMoved() override;
    void addTo(qxLinear::Range3d& box) const override;

    static constexpr double kStraight = 999999999;
    double radius() const;  ///< `kStraight` for a straight line
    qxLinear::Point centre() const;
    /// Only circles have one: other curves show their radius, until they are circles again.
    bool showsDiameter() const;

    double offset = 0;  ///< of the text from the curve
    bool isLeftJustified = false;
    bool standsAtCentre = false;

    template <class Io>
    void fields(Io& io) {
        io("isDiameter", m_isDiameter);
        io("offset", offset);
        io("isLeftJustified", isLeftJustified);
        io("standsAtCentre", standsAtCentre);
    }

 private:
    friend std::unique_ptr<DISP_Radius> DISP_create_radius(const MoContact& contact, double t,
                                                           bool isDiameter);
    void measure() override;
    /// Users hear when it is a circle no more.
    void findForm();

    bool m_isDiameter;
    bool m_isCircle = false;
    double m_radius = kStraight;
    qxLinear::Point m_centre, m_place;
};
/// Null where the curve doesn't bend.
std::unique_ptr<DISP_Radius> DISP_create_radius(const MoContact& contact, double t, bool isDiameter = false);

/// From the place on the first curve to the nearest one on the second.
class DISP_Deviation final : public DISP_CurveMeasure {
 public:
    DISP_Deviation(const MoContact& first, const MoContact& second, double t)
        : DISP_CurveMeasure({first, second}, t) {}

    DISP_Kind kind() const override { return DISP_DEVIATION; }
    const char* kindName() const override { return "Deviation"; }
    bool position(double point[3]) const override;

    /// 0 where a curve is missing.
    double distance() const { return way().length(); }
    const qxLinear::Vector& way() const;
    double targetParameter() const;

    qxLinear::Vector offset;  ///< of the label
    double length = 20;       ///< of the leader
    bool isLeftJustified = true;

    template <class Io>
    void fields(Io& io) {
        io("offset", offset);
        io("length", length);
        io("isLeftJustified", isLeftJustified);
    }

 private:
    void measure() override;

    qxLinear::Point m_place;
    qxLinear::Vector m_way;
    double m_target = 0;
    bool m_isKnown = false;
};
/// Null unless both are curves that there are.
std::unique_ptr<DISP_Deviation> DISP_create_deviation(const MoContact& first, const MoContact& second,
                                                      double t);
