// Scenes as STL files: plain triangles, for printers and slicers.
#pragma once
#include "vorel/VoStatusCode.h"
#include "vorel/export.h"

class VoDagNode;

class VOREL_API VoStlExt {
 public:
    VoStlExt() = delete;

    /// Writes the surfaces, flat faces, shells, meshes and polysets below a node, or all of the scene for null, each wherever it
    /// appears; invisible ones are left out, and so are point clouds and referenced scenes, which a message tells. Closed bodies
    /// stay closed, and their triangles face outwards, also where single surfaces enclose them; but a body that faces inwards
    /// within another one is a cavity. Other surfaces show the side that users see. Those that meet within the largest gap that the user
    /// allows share their points there, and show one side: what users see of most. No triangle lies further from its surface than the
    /// tolerance, which is in centimetres whatever the scale. Every coordinate is multiplied by the scale: the model has
    /// centimetres, so 10 gives a file in millimetres.
    ///
    /// `progress` is told the percentage done; an answer other than 0 stops the work. The file that was there stays unless
    /// the new one is complete: kInvalidWrapper, kInvalidArgument for a tolerance or scale that isn't above 0, kFailure when
    /// there is nothing to write, when a surface can't be tessellated or would take some millions of triangles, after a stop, and
    /// when the disk refuses. A message says why.
    static VoStatusCode store(const char* fileName, const VoDagNode* node = nullptr, double tolerance = 0.01,
                              bool text = false, double scale = 1, int (*progress)(int percent) = nullptr);
};
