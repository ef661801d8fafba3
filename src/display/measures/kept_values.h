// What tools keep with the scene while they work: the least distance between two things, and a direction that users turn.
#pragma once
#include "display/entities/displayables.h"
#include "geometry/frames.h"

/// Between two points, or the shapes of two nodes.
class DISP_LeastDistance final : public VO_Displayable {
 public:
    DISP_Kind kind() const override { return DISP_LEAST_DISTANCE; }
    const char* kindName() const override { return "Minimum Distance"; }
    bool position(double point[3]) const override;  ///< on the first one
    void follow() override;
    bool isSupported() const override;

    /// 0 as long as there are no two things that have one.
    double distance() const;
    bool setDirections(const std::array<qxLinear::Vector, 3>& directions);  ///< false for one that is 0
    const std::array<qxLinear::Vector, 3>& directions() const { return m_directions; }

    int32_t measureType = 0;  ///< the tool's

    template <class Io>
    void fields(Io& io) {
        io("measureType", measureType);
        io("first", m_directions[0]);
        io("second", m_directions[1]);
        io("third", m_directions[2]);
    }

 private:
    std::array<qxLinear::Vector, 3> m_directions = {qxLinear::Vector(0, 0, 1), {}, {}};
    double m_distance = 0;
    qxLinear::Point m_at;
    bool m_isKnown = false;
};
std::unique_ptr<DISP_LeastDistance> DISP_create_least_distance(Dag_node* a, Dag_node* b, int32_t type = 0);
std::unique_ptr<DISP_LeastDistance> DISP_create_least_distance(VO_Displayable* a, VO_Displayable* b,
                                                               int32_t type = 0);

class DISP_Manipulator final : public VO_Displayable {
 public:
    explicit DISP_Manipulator(VO_Displayable* on = nullptr);
    DISP_Kind kind() const override { return DISP_MANIPULATOR; }
    const char* kindName() const override { return "Manipulate Vector"; }
    bool position(double point[3]) const override;
    bool direction(qxLinear::Vector& direction) const override;
    void follow() override;
    bool canDoWithout(const VO_Displayable&) const override { return true; }
    void doWithout(VO_Displayable& support) override;

    enum class Frame : int32_t { World, OfTarget };
    Frame frameMode() const { return m_mode; }
    /// The vector stays as it is in the world.
    void setFrameMode(Frame mode);
    /// In the frame.
    const qxLinear::Vector& vector() const { return m_vector; }
    void setVector(const qxLinear::Vector& vector);
    /// What it turns: the kind of its point, or the usual one.
    int32_t targetType() const;

    int32_t usualTargetType = 0;
    double scale[3] = {1, 1, 1};

    template <class Io>
    void fields(Io& io) {
        io("mode", m_mode, Range(Frame::World, Frame::OfTarget));
        io("vector", m_vector);
        io("usualTargetType", usualTargetType);
        io("scale", scale);
    }

 private:
    MO_Frame frameOf(Frame mode) const;
    Frame m_mode = Frame::World;
    MO_Frame m_frame;
    qxLinear::Vector m_vector;
};
