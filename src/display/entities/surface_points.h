// Points that a user puts onto a surface, to ask what it is like there.
#pragma once
#include <memory>
#include <optional>

#include "construction/contacts/contact.h"
#include "display/entities/displayables.h"

struct Dag_path;

/// At these parameters of the node's surface, which aren't looked at; of a shell, of the surface below the face with this number. Null
/// where there is none. With a path, it stands on the instance that this leads to, else on the first one.
std::unique_ptr<VO_Displayable> DISP_create_surface_point(Dag_node* node, double u, double v,
                                                          int faceNumber = 1, const Dag_path* path = nullptr);

// ---- What follows takes surface points only. All of it is in the world.

/// Of a shell, the face that it is on. 1 for others.
int DISP_surface_point_face_number(const VO_Displayable* point);
void DISP_surface_point_uv(const VO_Displayable* point, double* u, double* v);
void DISP_surface_point_set_uv(VO_Displayable* point, double u, double v);
/// Of the shell that it is on.
void DISP_surface_point_move_to_face(VO_Displayable* point, int faceNumber, double u, double v);

/// Directions are 1 long.
struct DISP_SurfaceFrame {
    double position[3], uTangent[3], vTangent[3], normal[3];
};
/// False where the surface has no such place.
bool DISP_surface_point_frame(const VO_Displayable* point, DISP_SurfaceFrame& frame);

/// One over the curvatures, in the user's unit: the mean one, Gauss's, and the principal ones with the smaller and the larger
/// amount. DBL_MAX where the surface is flat. Negative ones bend away from the normal.
struct DISP_SurfaceRadii {
    double mean, gaussian, principalMinimum, principalMaximum;
};
bool DISP_surface_point_radii(const VO_Displayable* point, DISP_SurfaceRadii& radii);

/// Of the whole line of constant u, or v, through the point. 0 where there is none.
double DISP_surface_point_iso_length(const VO_Displayable* point, bool v);

/// Moves it by a length along the line of constant v, and then along that of constant u, from where these lines start. It stays
/// where it is, and false is told, where it has no such lines.
bool DISP_surface_point_move_along(VO_Displayable* point, std::optional<double> lengthAlongU,
                                   std::optional<double> lengthAlongV);

/// The lines that are drawn of a surface: its sides, whatever a trim leaves of them, those at its knots, and those between.
enum class DISP_DrawnLine { None, StartOfU, EndOfU, StartOfV, EndOfV, KnotOfU, KnotOfV, BetweenU, BetweenV };
/// The first one, in this order, that is as near to the point where its other parameter is the same.
DISP_DrawnLine DISP_surface_point_near_line(const VO_Displayable* point, double distance);

/// The trim edge that it lies on, or the side of an untrimmed surface. Invalid for a place inside.
MoContact DISP_surface_point_edge(const VO_Displayable* point);
