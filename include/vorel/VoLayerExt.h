// More that can be done with layers: a file for each, reflections made objects, and what names and identifiers tell.
#pragma once
#include "vorel/VoStatusCode.h"
#include "vorel/export.h"

class VoLayer;
struct MO_Layer;

class VOREL_API VoLayerExt {
 public:
    VoLayerExt() = delete;

    /// How a car's other half becomes real: reflections on the picked symmetric layers, groups too, become objects of their own, and
    /// the layers aren't symmetric any more. Instances have theirs as they were shown; the user hears where that isn't opposite to them.
    /// Answers how many there are. For one shape: VoDagNode::createSymmetricGeometry.
    static int createLayerSymmetryGeometry();

    // ---- Files

    enum saveFileCode : int {
        kFileExists = 0,
        kFileMissing = 1,
        kFileUnknown = 3,  ///< the file system doesn't say
        kFileKept = 6,     ///< it exists, and isn't written over
    };

    /// Writes what lies on each layer, hidden or not, to a file of its own: "directory/prefix_layer.suffix". Type 0 is the
    /// library's own and 1 is IGES; the others up to 9 have no writer. Files that exist stay, unless `overwrite` is set.
    ///
    /// `messages` gets a text for each layer that wasn't written; the program brings a buffer of 1024 characters for each
    /// layer. kFailure when there are any, kInvalidArgument without a directory or a prefix. What is on the last layer is
    /// picked afterwards.
    static VoStatusCode exportByLayer(const char* directory, const char* prefix, int fileType,
                                      const VoLayer* const* layers, int layerCount, char**& messages,
                                      int& messageCount, bool overwrite);
    static saveFileCode getFileStatus(const char* path);
    /// The same, and kFileKept for one that exists. The name has no effect.
    static saveFileCode verifyFileName(const char* path, const char* name);
    /// The name of a stage's file, without folder and suffix: up to 1023 characters. False, and empty, when it has none.
    static bool getBaseFileName(const char* stage, char* out);
    /// Always null.
    static const char* getDirectoryName();

    // ---- Layers by their numbers

    /// Four groups of eight hexadecimal digits, 36 characters with the end. kInvalidWrapper without such a layer.
    static VoStatusCode getLayerUuid(int number, char* out);
    /// Its four words, the layer's own; null without such a layer.
    static const unsigned int* getLayerUuid(int number);
    /// New objects go there.
    static bool isConstructionLayer(int number);
    /// With the folders around it.
    static void setLayerVisible(int number);

    // ---- Layers whose names end in "-jtmrg" are exported in one piece with their reflections.

    static bool isForceMergedSymmetry(const char* name);
    static void forceMergedSymmetry(MO_Layer* layer);
    static void forceMergedSymmetry(VoLayer* layer);
    static void removeForceMergedSymmetry(MO_Layer* layer);
    static void removeForceMergedSymmetry(VoLayer* layer);
};
