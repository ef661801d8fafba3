// All curves that picked things show, one after the other, as they lie in the world: for those who draw or write them elsewhere.
#pragma once
#include "nurbs/build.h"

struct Dag_node;
struct Pick_item;
class DagNodeInstance;

/// What the following curves look like.
struct CurveStyle {
    float red = 0, green = 0, blue = 0;  ///< of the layer, where that has a colour
    bool isBoundary = false;             ///< of a surface or a face
};

/// Who takes the curves. A group begins, names its node, and ends behind all that lies in it.
class CurveSink {
 public:
    virtual ~CurveSink() = default;
    virtual void curve(ZqOwned<zq_spline> spline) = 0;
    virtual void style(const CurveStyle& style) = 0;
    virtual void begin() = 0;
    virtual void node(Dag_node* node) = 0;
    virtual void end() = 0;
};

struct CurveStreamOptions {
    bool onlyVisible = true;    ///< and what isn't a template, nor on a layer that can't be picked
    bool withMoreLines = true;  ///< those between edit points, as densely as the surface is drawn
    bool withCurvesOnSurface = true;
    bool withSiblings = false;  ///< of the first node
};

/// Free curves, curves on surfaces, boundaries, and the lines along which surfaces are drawn.
class CurveStream {
 public:
    explicit CurveStream(CurveSink& sink) : m_sink(sink) {}

    /// Nodes with all below them, and single curves of surfaces.
    void send(const Pick_item* items);
    void send(Dag_node* top, const CurveStreamOptions& options);

 private:
    void setBoundary(bool isBoundary);
    void sendNode(const DagNodeInstance& node, const CurveStreamOptions& options);
    void sendCurvesOnSurface(const DagNodeInstance& surface);
    void sendFaces(const DagNodeInstance& node);
    void sendLines(const DagNodeInstance& surface, const CurveStreamOptions& options);

    CurveSink& m_sink;
    CurveStyle m_style;
};
