// Taking a scene that was read into another one. The steps belong to the rooms that know their data;
// src/answers/retrieve.cpp names their functions.
#pragma once
#include <cstdint>
#include <functional>
#include <span>

#include "base/question.h"

class hearthPacketFile;
class hpfFileHeader;
struct VO_Universe;
struct hpfRetrieveOptions;
namespace qxTCP {
class Socket;
}

/// One retrieve, as its steps see it.
struct SR_WireFileAttributes {
    const hpfFileHeader& header;
    const hpfRetrieveOptions& options;
    VO_Universe* read;    ///< null before the file is read, and where it couldn't be
    VO_Universe* target;  ///< stays as it is up to `Merge`
    bool succeeded = false;
};

enum class hpfRetrieveStep : uint8_t {
    Begin,

    // With the scene that was read as the current one. `Prune...` runs where the options leave the data out.
    PruneWindows,
    PruneCameras,
    PruneAnimation,
    PruneLights,
    PruneShaders,
    PruneEnvironment,  ///< never of texture files
    PruneLayers,
    PruneBookmarks,

    // Makes of what was read a scene that the library can work with. The first step that fails ends that, and the
    // target stays as it is. Names are as they were stored: they are taken while the scenes merge.
    PrepareShaders,
    PrepareWindows,
    PrepareCameras,
    PrepareEnvironment,
    PrepareNodes,
    PrepareBlendNetwork,
    PrepareCommands,
    PrepareLights,
    PrepareSets,
    PrepareImagePlanes,
    PrepareCanvases,
    PrepareAnimation,
    PrepareHistory,
    PrepareDisplayables,
    PrepareBookmarks,
    ReplaceOldGeometry,

    // With the scene that was current before
    Merge,      ///< empties the scene that was read; false when that failed
    Rendering,  ///< takes over shading options and plug-in data
    End,        ///< whatever became of the file

    // After every retrieve
    ValidateShading  ///< of models and visual states
};

/// Several rooms can have a share in one step.
struct hpfRetrieveRow {
    hpfRetrieveStep step;
    /// Answers whether the retrieve can go on.
    Question<bool(SR_WireFileAttributes& file)> run;
};
extern const std::span<const hpfRetrieveRow> hpfRetrieveRows;

/// How exact a model is that was read, up to the last step of its retrieve. -1 where it doesn't tell.
struct SR_TolerancesRead {
    double curves = -1;
    double surfaces = -1;  ///< how far neighbours may gape
};
SR_TolerancesRead SR_tolerancesRead();

/// Whether a scene is on its way in: no other one can be read meanwhile.
bool SR_isReading();

/// A scene for the library's own use, whole and ready to be worked with. It stands in no list, and nobody hears of it.
class SR_OwnScene {
 public:
    SR_OwnScene() = default;
    /// One that is whole already.
    explicit SR_OwnScene(VO_Universe* whole) : universe(whole) {}
    /// The outcome is the file's status.
    SR_OwnScene(hearthPacketFile& file, const std::function<VO_Universe*()>& read);
    ~SR_OwnScene();
    SR_OwnScene(const SR_OwnScene&) = delete;
    SR_OwnScene& operator=(const SR_OwnScene&) = delete;

    VO_Universe* universe = nullptr;  ///< null when the file couldn't be read
    SR_TolerancesRead tolerances;
};

/// Reads a file, or standard input for null, into the target. The outcome is the file's status. `keepShading` leaves
/// out the last step.
void retrieveAndMerge(hearthPacketFile& file, const char* fileName, VO_Universe* target, bool keepShading);
void retrieveSocketAndMerge(hearthPacketFile& file, qxTCP::Socket& socket, VO_Universe* target,
                            bool keepShading);
