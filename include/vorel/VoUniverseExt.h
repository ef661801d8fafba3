// More about whole scenes: reading and writing them by wide file names and through connections to other processes, finding
// nodes, and what surrounds them.
#pragma once
#include "vorel/VoFileType.h"
#include "vorel/VoStatusCode.h"
#include "vorel/export.h"

namespace qxTCP {
class Socket;
}

class VoDagNode;
class VoShader;
class VoSwitchShader;

/// A connection that a program has opened.
class VOREL_API VoSocketExt {
 public:
    /// Takes over the descriptor of a connected stream socket, and closes it in the end.
    explicit VoSocketExt(int descriptor);
    virtual ~VoSocketExt();
    VoSocketExt(const VoSocketExt&) = delete;
    VoSocketExt& operator=(const VoSocketExt&) = delete;

    virtual qxTCP::Socket* socket() const;

 private:
    qxTCP::Socket* const m_socket;
};

class VOREL_API VoUniverseExt {
 public:
    /// As those of VoUniverse.
    static VoStatusCode retrieve(const wchar_t* fileName);
    static VoStatusCode retrieve(const wchar_t* fileName, void (*progress)(int percent));

    /// Reads a scene that another process sends into the current one. kNotRetrieved, with the scene as it was, when it
    /// doesn't arrive whole.
    static VoStatusCode retrieve(const VoSocketExt* connection);
    static VoStatusCode retrieve(qxTCP::Socket* connection);

    /// Writes the scene, or what is picked in it. Of the file types native files and IGES files have a writer;
    /// kInvalidArgument for those that never had one.
    static VoStatusCode store(const char* fileName, bool activeOnly, VoFileType type = kNativeFile);
    /// The scope is one of those below.
    static VoStatusCode store(const VoSocketExt* connection, unsigned char scope = kStoreAll);
    static VoStatusCode store(qxTCP::Socket* connection, unsigned char scope = kStoreAll);
    static constexpr unsigned char kStoreAll = 1;
    static constexpr unsigned char kStoreActive = 2;

    /// Copies the files that came with the current scene, images above all, to a folder; the scene uses the copies from
    /// then on. Otherwise they go when the program ends. kFailure when none came.
    static VoStatusCode extractEmbeddedTextures(const char* folder);

    /// Takes over the units and construction tolerances that the program has set as options, by their names.
    static VoStatusCode VoUpdateConstructionOptions();

    /// Writes a shader with its textures to a native file of its own, which VoUniverse::retrieve brings into other scenes.
    static VoStatusCode storeShader(const VoShader* shader, const char* fileName);

    // ---- Finding nodes. Groups are searched, and never found themselves.

    enum SearchType : int {
        kByType = 0,    ///< the value is a VoObjectType
        kByShader = 1,  ///< a VoShader, on top of what the node wears
        kByLayer = 2,   ///< a VoLayer
    };

    /// A new array of new wrappers; the program deletes each of them, and the array with `delete[]`. kInvalidArgument when
    /// there is no such node.
    static VoStatusCode search(SearchType type, const void* value, VoDagNode**& nodes, int& count);
    /// Fills an array of the caller's as far as it goes.
    static VoStatusCode search(SearchType type, const void* value, int capacity, VoDagNode** nodes,
                               int& count);
    /// Those of the given nodes that it is true of, as a new array of new wrappers.
    static VoStatusCode refineSearch(SearchType type, const void* value, VoDagNode* const* nodes,
                                     int numNodes, VoDagNode**& found, int& count);

    // What a node wears on top, for the caller to delete; null for groups and curves.
    static VoShader* nodeFirstShader(const VoDagNode* node);
    static VoSwitchShader* nodeSwitchShader(const VoDagNode* node);

    // ---- The active environment

    static double getEnvGroundPlaneHeight();
    /// The image that lights the scene; null without one.
    static const char* getEnvIBLFileName();
    /// How it is turned, in degrees, and how bright it is shown. kFailure without an image.
    static VoStatusCode getEnvIBLParameters(float& rotation, float& gamma, float& exposure,
                                            float& saturation);
};
