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
struct AR_RenderOptions;
struct DataTransfer_opt;

/// What the last retrieve had to leave out, or the last trim: holes without an area.
enum VoDTInfoWarnings : int {
    kNothingLeftOut = 0,
    kShapesLeftOut = 1,  ///< of an IGES file: what is damaged, or of a kind that isn't read
    kEmptyHolesLeftOut = 7,
};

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
    /// The scope is one of those below. kFailure when the other side doesn't take it all.
    static VoStatusCode store(const VoSocketExt* connection, unsigned char scope = kStoreAll);
    static VoStatusCode store(qxTCP::Socket* connection, unsigned char scope = kStoreAll);
    static constexpr unsigned char kStoreAll = 1;
    static constexpr unsigned char kStoreActive = 2;

    /// For programs that call it: the file is chosen in a user interface, and without one nothing is written.
    static VoStatusCode exportBakedOrientationToWire();

    /// Copies the files that came with the current scene, images above all, to a folder; the scene uses the copies from
    /// then on. Otherwise they go when the program ends. kFailure when none came, and when some couldn't be copied.
    static VoStatusCode extractEmbeddedTextures(const char* folder);

    /// "identifier,path,identifier,path" for the data files of the scenes that this one shows. The text stays until the next call.
    static const char* getReferencePaths();
    /// Stores the scene so that it looks for the data files with these identifiers at other places. Answers which of them it has, as
    /// above; null for null and when the scene can't be stored.
    static const char* updateReferencePaths(const char* fileName, const char* const* identifiers,
                                            const char* const* paths, int count);

    /// Takes over the units and construction tolerances that the program has set as options, by their names.
    static VoStatusCode VoUpdateConstructionOptions();

    /// Writes a shader with its textures to a native file of its own, which VoUniverse::retrieve brings into other scenes.
    /// kFailure when the file can't be written. Other parts of a scene: see hpfStore.h.
    static VoStatusCode storeShader(const VoShader* shader, const char* fileName);

    // ---- Finding nodes. Groups are searched, and never found themselves. What several instances show is found once, and picked for
    // all of them; to pick one instance, pick its group.

    enum SearchType : int {
        kByType = 0,    ///< the value is a VoObjectType, such as that of a node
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

    /// Called for a node, whose wrapper ends with the call, and with what the program wants to be told. 0 takes the node.
    using TraverseFunction = int (*)(VoDagNode* node, void* first, void* second);

    /// The node with all that lies below it and behind it, groups before what lies in them, until `limit` nodes are taken: it is
    /// counted down. A function may be null. Always kSuccess.
    static VoStatusCode traverseDag(VoDagNode* start, void* first, void* second, int& limit,
                                    TraverseFunction group, TraverseFunction leaf);
    static VoStatusCode traverseDag(VoDagNode* start, void* first, void* second, TraverseFunction group,
                                    TraverseFunction leaf);

    /// Sorts an array of wrappers by the names of their objects, with std::qsort. Invalid ones come last.
    static int compareVoObjectNames(const void* first, const void* second);

    /// By the first number of its VoPersistentID: the node, or one below it or behind it. Null searches the whole scene.
    static VoDagNode* findDagNodeWithPersistenID(const VoDagNode* start, int id);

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

    /// What a rendering plug-in keeps with the scene under a name: 0 and null when there is nothing, with kFailure. The bytes
    /// stay the scene's.
    static VoStatusCode getRenderSceneData(const char* name, unsigned long long& size, const char*& data);

    // ---- Making a model ready for other programs

    /// Cleans up what lies at and below a node and behind it, or in the whole scene for null. Each argument but the first asks for
    /// something unless it is 0. Answers how many nodes were changed or deleted: 0 the second time.
    ///
    /// It can't be undone and ends the history. What the nodes were made from lets go of them where their geometry is cut.
    ///
    /// @param faces             face nodes become trimmed surfaces
    /// @param breaks            surfaces are cut where they aren't smooth inside, by the tolerances of the options called "mo_tol_"
    /// @param closed            surfaces that close are cut in the middle, also those of shells
    /// @param shellPoles        with `closed` and `doublePoles`: the parts of a shell's face get surfaces of their own there, too
    /// @param identifiers       nodes and their trim regions get a VoPersistentID. This doesn't count as a change.
    /// @param doublePoles       surfaces between two poles are cut between them
    /// @param parameters        they run from 0 to 1, and nothing is periodic
    /// @param pickedOnly        only what is picked, or lies in a picked group
    /// @param multipleKnots     surfaces are cut along them, and `breaks` has no effect
    /// @param emptyNodes        empty groups go, unless something needs them
    /// @param degenerate        curves and surfaces without spans go
    static int cleanupGeometryModel(VoDagNode* start, int faces, int breaks, int closed, int shellPoles,
                                    int identifiers, int doublePoles, int parameters, int pickedOnly,
                                    int multipleKnots, int emptyNodes, int degenerate);

    /// Frees the whole scene of transforms, as VoDagNodeExt::zeroTransformDagNode does for single branches. Always kSuccess.
    static VoStatusCode zeroTransformTopLevel();

    // ---- How files are read and written

    /// The records themselves, for programs that know them.
    static DataTransfer_opt* vorelDtOptions();
    static AR_RenderOptions* vorelRenderOptions();

    /// Whether native files bring the settings of the renderer along, and whether they take textures with them.
    static VoStatusCode setDTRenderGlobalFlag(bool on);
    static VoStatusCode setEmbeddedTexturesFlag(bool on);
    /// ".igs", ".iges" or ".ige", or the same in capitals; null stands for the usual one. kFailure for others.
    static VoStatusCode setDTIgesFileExtensionName(const char* extension);
    /// The folder of the program that converts scene files of the old format.
    static VoStatusCode setLegacyTranslatorPath(const char* folder);
    static VoDTInfoWarnings getDTWarningInfo();

    /// Reads which of 256 layers has which colour, from 1 to 125; a layer that the file doesn't name has 1. A name without a folder
    /// is looked for among the user's colours, then among those of the product; null is "CATINSTD.dcls". The caller deletes the
    /// array with `delete[]`. kFailure when there is no such file.
    static VoStatusCode readCATIAdclsFile(const char* fileName, int*& colours);

    /// Calls the function for each line of a text that is broken into lines of a width, `maxLines` at most; below 0 there is no
    /// limit. The format and the two pointers are passed on. kFailure when there is more text.
    static VoStatusCode formatText(const char* text, const char* format, int width, int maxLines, void* first,
                                   void* second,
                                   void (*use)(void* first, void* second, const char* format,
                                               const char* line));

    /// Shows the first modelling window. kFailure when there is none.
    static VoStatusCode setTopWindowVisibleAndOpened();
};
