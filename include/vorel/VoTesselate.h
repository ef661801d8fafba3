// Nodes with surfaces, shells and faces become polygons, on new nodes at the top level that stand where the others are. A group becomes a
// group of those below it, in which instances are instances still. The new wrapper in `outdag` is the caller's to delete; null when
// there is none.
//
// All answer kInvalidArgument for an invalid wrapper, for arguments out of range and for nodes without a surface, and
// kFailure when nothing could be made. What fails in a group is left out, and the user told its name.
//
// Faces of one shell share the corners on their edges. Loose surfaces get their triangles each for itself, and may leave hairline slits
// next to each other: VoStlExt closes them.
#pragma once
#include "vorel/VoObject.h"

enum VoTesselateTypes : int {
    kTriangles = 0,
    kQuads = 1,  ///< and triangles where two don't make a good one
};

class VOREL_API VoTesselate {
 public:
    VoTesselate() = delete;

    // The first four show what a renderer would: while VoRender has textures on, maps of heights and lights that warp move the points.
    // kFailure where these have no end.

    /// So many steps for each span, along u and v. Trimmed surfaces keep to the lines of the whole ones.
    static VoStatusCode uniform(VoDagNode*& outdag, const VoDagNode* dagNode, VoTesselateTypes type,
                                int alongU, int alongV);
    /// Between `min` and `max` steps for each span, both rounded up to powers of two. The threshold, from 0 to 1, is the cosine of how
    /// far the surface may turn along an edge: with 1 there are as many as `max` allows. The last argument has no effect.
    static VoStatusCode adaptive(VoDagNode*& outdag, const VoDagNode* dagNode, VoTesselateTypes type, int min,
                                 int max, double threshold, int unused = 0);
    /// As many polygons as come near `total`, and no more but for `count_tol`. They are where the surface bends: flat ones have as few
    /// as they need. The last argument has no effect.
    static VoStatusCode number(VoDagNode*& outdag, const VoDagNode* dagNode, VoTesselateTypes type, int total,
                               int count_tol, double curve_tol);
    /// As each object has it for the renderer, or as VoRender has it for all.
    static VoStatusCode rendererSettings(VoDagNode*& outdag, const VoDagNode* dagNode, VoTesselateTypes type);

    // The others are for surfaces and shells alone.

    /// No triangle lies further from the surface than this in the world, but for the rounding of points to single precision. kFailure
    /// where that would take some millions of triangles. The last two make a mesh instead of a polyset.
    static VoStatusCode chordHeightDeviation(VoDagNode*& outdag, const VoDagNode* dagNode, double tolerance);
    static VoStatusCode chordHeightDeviationAccurate(VoDagNode*& outdag, const VoDagNode* dagNode,
                                                     double tolerance);
    static VoStatusCode chordHeightDeviationFast(VoDagNode*& outdag, const VoDagNode* dagNode,
                                                 double tolerance);
};
