// One read or one write of a native scene file. Whoever starts it makes a hearthPacketFile, calls one of its
// operations and tells the user what became of it.
#pragma once
#include <functional>
#include <string>

#include "files/native/header.h"

class ioBufferedStreamInput;
class ioBufferedStreamOutput;
struct IR_ShaderEntry;
struct VO_Universe;
struct hpfStoreOptions;
namespace qxTCP {
class Socket;
}

enum hpfStatus : int32_t {
    hpfGood = 0,
    hpfNothingToStore = 1,  ///< also a mistake of this library
    hpfNotOpened = 2,       ///< or not written to its end
    hpfUnreadable = 4,
    hpfNoRoom = 5,  ///< on the disk or in memory
    hpfHalted = 6,
    hpfBadHeader = 7,
    hpfNotRenamed = 8,
    hpfNameTooLong = 9,
    hpfCorrupted = 11,  ///< bytes have changed since they were written
    hpfNotVerified = 12,
    hpfNotMerged = 13,
    hpfNoUniverse = 14,
    hpfNoSocket = 15,
    hpfSocketFailed = 16
};

/// What headers say of the window. Programs may change it.
struct hpfWindowSize {
    int32_t x = 1279;
    int32_t y = 1022;
};
inline constinit hpfWindowSize hpf_windowSize;

class hearthPacketFile {
 public:
    /// The mode tells what becomes of files that the scene refers to.
    explicit hearthPacketFile(int embeddingMode = 0);

    hpfFileHeader header;
    /// Some of those files couldn't be stored, or taken out again. The scene is whole.
    bool embeddedProblems = false;

    int32_t getStatus() const { return m_status; }
    bool isOk() const { return m_status == hpfGood; }
    void setStatus(int32_t status) { m_status = status; }

    /// `mark` hears how many bytes have passed since it was last called, `drain` is called behind every packet.
    void setProgress(std::function<void(int)> mark, std::function<void()> drain);

    // Writing. With `checksum` every later change of the packets is noticed, and
    // the file is read back once. The file that was there stays as it is unless everything went well.

    /// The current universe.
    bool storeAllModel(const std::string& fileName, bool checksum);
    bool storeActiveModel(const std::string& fileName, bool checksum, bool noBake);
    bool storeAllModelToSocket(qxTCP::Socket& socket, bool checksum);
    bool storeActiveModelToSocket(qxTCP::Socket& socket, bool checksum);
    /// A universe that was put together from parts of the current one: a command, bookmarks; or with an entry, that one and
    /// what it needs of the universe. Null fails as "nothing to store".
    bool storeParts(VO_Universe* parts, hpfFileKind kind, const std::string& fileName, bool checksum,
                    const IR_ShaderEntry* entry = nullptr);
    /// The shaders and environments of a universe, with their textures, as a part of another file. The stream is left open.
    bool storeLooks(VO_Universe& universe, ioBufferedStreamOutput& stream);

    // Reading. The scene is the caller's and stands in no list. Null, and nothing left behind, unless all of it came.

    /// Null reads standard input.
    VO_Universe* readSceneStream(const char* fileName);
    VO_Universe* readSocketStream(qxTCP::Socket& socket);
    /// From where the stream stands up to its end.
    VO_Universe* readOpenStream(ioBufferedStreamInput& stream);

 private:
    bool storeSceneFile(VO_Universe* universe, const std::string& fileName, bool checksum,
                        hpfStoreOptions options);
    bool writeSocketStream(qxTCP::Socket& socket, bool checksum, bool activeOnly);
    void writeHearthStream(VO_Universe& universe, ioBufferedStreamOutput& stream, bool checksum,
                           const hpfStoreOptions& options, bool async);
    void setHeader(VO_Universe& universe, bool checksum);
    VO_Universe* readHearthPackets(ioBufferedStreamInput& stream, const char* fileName, bool async);
    void setStatusFromContext(int status);

    int32_t m_status = hpfGood;
    int m_embeddingMode;
    std::function<void(int)> m_mark;
    std::function<void()> m_drain;
};
