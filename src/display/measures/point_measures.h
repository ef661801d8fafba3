// Measures between points: distances, angles and texts that point at something. They follow their points.
#pragma once
#include "display/measures/labels.h"

/// From the first point to the second.
class DISP_Distance final : public VO_Displayable {
 public:
    DISP_Kind kind() const override { return DISP_DISTANCE; }
    const char* kindName() const override { return "Linear Measure"; }
    bool position(double[3]) const override { return false; }
    bool isSupported() const override;

    bool way(qxLinear::Vector& way) const;
    qxLinear::Point labelledAt() const;

    DISP_LabelOffset offset;
    bool isTrue = false;  ///< shown as long as it is, not as it looks in the window
    bool hasPrefix = true;
    int32_t mode = 1;  ///< the display's

    template <class Io>
    void fields(Io& io) {
        io("offset", offset);
        io("isTrue", isTrue);
        io("hasPrefix", hasPrefix);
        io("mode", mode);
    }
};

/// At the second of three points.
class DISP_Angle final : public VO_Displayable {
 public:
    DISP_Kind kind() const override { return DISP_ANGLE; }
    const char* kindName() const override { return "Angular Measure"; }
    bool position(double[3]) const override { return false; }
    bool isSupported() const override;

    /// Between 0 and pi. False where two points lie in the same place.
    bool angle(double& angle) const;
    /// Held between 0 and 100000.
    void setOffset(const DISP_LabelOffset& offset);
    const DISP_LabelOffset& offset() const { return m_offset; }

    bool isTrue = false;
    bool hasPrefix = true;

    template <class Io>
    void fields(Io& io) {
        io("offset", m_offset);
        io("isTrue", isTrue);
        io("hasPrefix", hasPrefix);
    }

 private:
    DISP_LabelOffset m_offset;
};

/// Where its point is.
class DISP_Annotation final : public VO_Displayable {
 public:
    DISP_Kind kind() const override { return DISP_ANNOTATION; }
    const char* kindName() const override { return "Annotation"; }
    bool position(double point[3]) const override;
    bool isSupported() const override;
    void addTo(qxLinear::Range3d& box) const override;

    std::string text;
    qxLinear::Vector offset;  ///< from the point to the text
    double length = 0;        ///< of the leader
    bool isLeftJustified = true, hasArrow = true;

    template <class Io>
    void fields(Io& io) {
        io("text", text);
        io("offset", offset);
        io("length", length);
        io("isLeftJustified", isLeftJustified);
        io("hasArrow", hasArrow);
    }
};

// Not in the list yet. Null, and users are told, for points that are nowhere.
std::unique_ptr<DISP_Distance> DISP_create_distance(VO_Displayable* from, VO_Displayable* to, bool isTrue);
std::unique_ptr<DISP_Angle> DISP_create_angle(VO_Displayable* from, VO_Displayable* middle,
                                              VO_Displayable* to, bool isTrue);
/// Null without a point. With `isOwn` the point goes with it.
std::unique_ptr<DISP_Annotation> DISP_create_annotation(VO_Displayable* point, bool isOwn, std::string text,
                                                        const qxLinear::Vector& offset);
