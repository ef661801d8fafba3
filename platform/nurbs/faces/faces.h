// Faces, boundaries, trim edges and shells: building them, asking where their material is, turning, dividing and
// joining them.
//
// Builders link what they make into the ring between `prev` and `next`, or at the end of the owner's ring when both
// are null, and answer null for input that makes no sense. A face takes a share of its surface; the maker keeps his.
// Status results are 0, or -1 for null or unusable input, which then stays as it was.
#pragma once
#include <memory>

#include "nurbs/records.h"

zq_shell* zq_bld_sh(int closed = 0, zq_face* faces = nullptr);  ///< takes the ring of faces over
zq_face* zq_bld_face(zq_face* next, zq_face* prev, zq_shell* shell, const zq_surface* surface, int flipNormal,
                     int type, zq_boundary* outer = nullptr);
zq_boundary* zq_bld_bnd(zq_boundary* next, zq_boundary* prev, zq_face* face, int type,
                        zq_tedge* first = nullptr);
/// Takes both curves over. Twins know each other afterwards.
zq_tedge* zq_bld_te(zq_tedge* next, zq_tedge* prev, zq_boundary* boundary, zq_curve* edge, double tol3d,
                    int reversed, int continuity, int monotone, zq_curve* pedge, double tol2d,
                    zq_tedge* twin = nullptr);

zq_face* zq_face_srf(const zq_surface* surface);  ///< the whole surface
/// The four sides of a surface's domain as a boundary without a face. With `twins`, sides that meet in a seam are
/// twins.
zq_boundary* zq_bld_srf_bnd(const zq_surface* surface, int twins);
/// A face bounded by closed curves in the parameter plane, which it takes over: the one around the largest area is its
/// outer boundary, and all are turned so that the material lies to their left. `error`: 1 for a face that has no space
/// curves yet, -1 for a curve that doesn't close or encloses nothing; the curves are the caller's then.
zq_face* zq_face_crv_uv_arr_t(const zq_surface* surface, int count, zq_curve** curves, double tolerance,
                              int* error);
zq_shell* zq_sh_face(zq_face* face);  ///< takes the face's ring over
zq_shell* zq_sh_srf(const zq_surface* surface);
void zq_db_face_l(zq_face** faces);  ///< frees the whole ring
/// A ring of faces that goes when its owner does.
struct ZqDeleteFaces {
    void operator()(zq_face* faces) const { zq_db_face_l(&faces); }
};
using ZqOwnedFaces = std::unique_ptr<zq_face, ZqDeleteFaces>;

zq_curve* zq_edge_of_te(const zq_tedge* edge);  ///< the space curve, also where only the twin carries it
bool zq_te_runs_back(const zq_tedge* edge);     ///< against that curve
zq_curve* zq_pedge_of_te(const zq_tedge* edge);

/// 1 when the parameters lie in the face or on its boundary, within `ZQ_tol_knot`; 0 when not. Reads the trim curves
/// themselves. `nurbs::Region` answers the same for many points.
int zq_q_f_uv_act(const zq_face* face, double u, double v, int* error = nullptr);
int ZQI_isParameterValueActive(const zq_face* faces, double u, double v);  ///< in any face of the ring
int zq_bnd_active(const zq_boundary* boundaries, const double* uv);  ///< the same for a ring of boundaries
/// A point well inside the face, at least the tolerance away from its boundary. 0 when there is none.
int zq_uv_f_act(const zq_face* face, double* u, double* v, double tolerance, int* error = nullptr);

/// The parts of the line of constant u (v) that lie in the face, in space, each with its own stretch of parameters. Null
/// when none does.
zq_curve* zq_crv_uface(double u, const zq_face* face);
zq_curve* zq_crv_vface(double v, const zq_face* face);

int zq_get_bnd_dir(const zq_boundary* boundary);  ///< 1 counter-clockwise, -1 clockwise, 0 without an area
int zq_bnd_rev_dir(zq_boundary* boundary);        ///< turns the ring and its curves round
/// The face's boundary pieces as one chain, copied.
zq_curve* zq_crv_bnd_uv(const zq_boundary* boundary);
/// Notes on every edge whether its curve runs without turning back: 1 in u, 2 in v, 3 in both.
int zq_set_bnd_mono(zq_boundary* boundary, int* error = nullptr);

/// The side of the surface's domain that an edge lies on: 0 lowest v, 1 highest u, 2 highest v, 3 lowest u, -1 none.
int zq_te_on_srf_e(const zq_tedge* edge);
int zq_q_te_sing(const zq_tedge* edge);         ///< 1 for a pole: the whole edge is one point in space
int zq_q_bnd_nat(const zq_boundary* boundary);  ///< 1: the boundary runs round the whole domain

/// Cuts an edge at a parameter of its curve, and its twin at the same place. The edge keeps the part before t, the new
/// one behind it is returned. Null, and no change, at the ends.
zq_tedge* zq_te_divide(zq_tedge* edge, double t);

/// Edges without a twin. With `skipPoles`, those that are one point in space don't count.
int zq_n_sh_null_twin(const zq_shell* shell, int skipPoles = 0);
/// Exchanges u and v: the same place in space, the normal on the other side.
int zq_face_trns(zq_face* face);
int zq_sh_flipnrm(zq_shell* shell);     ///< turns every normal round
int zq_sh_no_flipnrm(zq_shell* shell);  ///< the same normals, out of the surfaces themselves
/// The boundary around the largest area, and the same put first in every face.
zq_boundary* zq_outermost(const zq_face* face);
int zq_sh_set_outer(zq_shell* shell);

/// Edges of one face that run against each other within the tolerance, as on both sides of a seam, become twins. Answers how many
/// pairs there were.
int zq_face_join_seams(zq_face* face, double tolerance);
/// Joins a face to a shell along edges that run together within the tolerance. Edges that cover each other in part are divided.
/// The answer is the number of edges joined; the shell owns the face when it is positive. The face's normal is turned to the
/// shell's side.
int zq_sh_join_face_e(zq_shell* shell, zq_face* face, double tolerance);
