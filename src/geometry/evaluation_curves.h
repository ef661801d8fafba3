// The lines by which designers read a surface, kept as curves on it. They are drawn on the surface as it stands in the world,
// and belong to the key's owner. All of these answer false when there are none. Nothing is recorded for undo.
#pragma once
#include <vector>

#include "shapes/reading/curvature.h"
#include "shapes/reading/reading_lines.h"

struct Dag_node;

bool MO_eval_contour_curves(Dag_node* surface, void* owner, const double* direction, double value);
bool MO_eval_horizon_curves(Dag_node* surface, void* owner, const double* direction, double value);
bool MO_eval_curvature_curves(Dag_node* surface, void* owner, CurvatureKind kind, double value, int depth,
                              qxUtil::Progress* progress = nullptr);
/// A single lamp leaves the borders of a band of this width.
bool MO_eval_section_curves(Dag_node* surface, void* owner, const LightLines& lamps, double width, int depth,
                            qxUtil::Progress* progress = nullptr);

// The next ones go by the normals that the node shows.

/// Bands of equal inclination: so many in a quarter turn's cosines. With an odd number of halves they begin half a band off.
struct EvaluationBands {
    bool areMany =
        true;  ///< else both borders of one band, `angle` degrees wide, at right angles to the direction
    int count = 1, halves = 2;
    double angle = 0;

    /// The cosines at which they change.
    std::vector<double> cosines() const;
};
bool MO_eval_banded_curves(Dag_node* surface, void* owner, const double* direction,
                           const EvaluationBands& bands, int depth, qxUtil::Progress* progress = nullptr);
bool MO_eval_angle_curves(Dag_node* surface, void* owner, const double* direction, double angle, int depth,
                          qxUtil::Progress* progress = nullptr);
