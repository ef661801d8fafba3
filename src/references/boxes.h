// How much room referenced scenes take. Ranges that hold nothing are empty. In the world, or in the thing's own space: that of a file for
// what is in it.
#pragma once
#include "base/linear/shapes.h"
#include "references/contents.h"

namespace qxDMD {

class RefFile;
class RefFileset;
class RefLayer;
class RefObject;
class RefUniverse;

qxLinear::Range3d REF_object_range(const RefObject& object, bool world);  ///< of a group: all that lies in it
qxLinear::Range3d REF_layer_range(const RefLayer& layer, bool world);     ///< with the layers in it
qxLinear::Range3d REF_file_range(const RefFile& file, bool world);        ///< with the files that it shows
qxLinear::Range3d REF_fileset_range(const RefFileset& fileset, bool world);
qxLinear::Range3d REF_all_range(const RefUniverse& universe);
/// What users see of it.
qxLinear::Range3d REF_shown_range(const RefUniverse& universe);

/// What data have for all who show them.
struct RefBoxes {
    explicit RefBoxes(const RefContents& contents);
    std::vector<qxLinear::Range3d> layers;  ///< of what lies on each, as it lies there
    qxLinear::Range3d all, shown;           ///< of all layers, as the scene has them
};

}  // namespace qxDMD
