// The doors of the native file: one call reads a file into a universe, or writes one, with progress, and tells the user
// what became of it.
#pragma once
#include <cstdint>
#include <string>

struct VO_Universe;
namespace qxTCP {
class Socket;
}

/// Null reads standard input. The scene joins the universe; one that can't be read whole changes nothing.
bool HPF_retrieve(const char* fileName, VO_Universe* universe);
bool hpf_retrieveSocket(qxTCP::Socket* socket, VO_Universe* universe);

/// Stores the current universe, or its active objects. The file that was there stays unless the new one is good.
bool hpf_store(const std::string& fileName, bool activeOnly, bool noBake);
/// The mode tells what becomes of files that the scene refers to.
bool hpf_storeSocket(qxTCP::Socket* socket, bool activeOnly, int embeddingMode);

/// Whether retrieves of files, and stores of active objects, report progress. Answers the previous setting.
bool HPF_setEnabledProgress(bool enabled);

/// One of `hpfFileKind`, from the beginning of the file; -1 for anything but a native file.
int32_t HPF_queryFileType(const char* fileName);
/// Asked first; an answer above 0 counts. Null takes it away.
void HPF_queryFileType_set_callback(int32_t (*callback)(const char* fileName));
/// What messages call a kind.
const char* nativeKindName(int32_t kind);
