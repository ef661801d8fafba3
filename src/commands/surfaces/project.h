// Curves that are thrown onto a surface and stay there while it or they change.
#pragma once
#include <vector>

#include "commands/command.h"

/// Along a fixed direction.
struct Project final : CommandOf<Project> {
    static constexpr int kNumber = 3;

    std::vector<Input<MoContact>> curves;
    Input<Dag_node*> surface;
    std::vector<Output<MO_Curve_on_Surface*>> results;
    double direction[3] = {0, 0, -1};
    double tolerance = 0.01;

    template <class Io>
    void fields(Io& io) {
        io("curves", curves);
        io("surface", surface);
        io("results", results);
        io("direction", direction);
        io("tolerance", tolerance, AtLeast(1e-6));
    }
    int validate() const override;
    int run() override;
};

/// Along the surface's normals.
struct ProjectNormal final : CommandOf<ProjectNormal> {
    static constexpr int kNumber = 5;

    std::vector<Input<MoContact>> curves;
    Input<Dag_node*> surface;
    std::vector<Output<MO_Curve_on_Surface*>> results;
    double tolerance = 0.01;

    template <class Io>
    void fields(Io& io) {
        io("curves", curves);
        io("surface", surface);
        io("results", results);
        io("tolerance", tolerance, AtLeast(1e-6));
    }
    int validate() const override;
    int run() override;
};

/// Whether tools may tell of their projections on the status line; at first they may. Answers what was set before.
bool mo_set_project_status_info(bool show);
bool mo_project_status_info();
