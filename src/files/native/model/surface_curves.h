// What lies on surfaces and is cut out of them: curves on surface and trims, in packets before that of the surface.
#pragma once

class hpfReadInterface;
class hpfWriteInterface;
struct Dag_node;
struct Spline_surface;

void writeSurfaceCurves(hpfWriteInterface& out, const Spline_surface& surface);

// Behind the packets, at the same place of the surface's fields on both ways
void writeSurfaceCurveReferences(hpfWriteInterface& out, const Spline_surface& surface);
void takeSurfaceCurves(hpfReadInterface& read, Spline_surface& surface);
