// The doors of the native file: one call reads a file into a universe, or writes one, with progress, and tells the user
// what became of it.
#pragma once
#include <cstdint>
#include <string>
#include <vector>

#include "vorel/hpfStore.h"

struct IR_ShaderEntry;
struct MO_Command;
struct VO_Universe;
class ViewBookMark;
namespace qxTCP {
class Socket;
}

/// Null reads standard input. The scene joins the universe; one that can't be read whole changes nothing, and the user is
/// told why.
bool HPF_retrieve(const char* fileName, VO_Universe* universe);
/// Tells the user that a file isn't read: an `hpfStatus` says why.
void hpf_reportUnread(const std::string& fileName, int32_t status);
/// That one isn't written, of whatever format.
void hpf_reportUnstored(const std::string& fileName, int32_t status);
bool hpf_retrieveSocket(qxTCP::Socket* socket, VO_Universe* universe);

/// Stores the current universe, or its active objects. The file that was there stays unless the new one is good.
bool hpf_store(const std::string& fileName, bool activeOnly, bool noBake);
/// The mode tells what becomes of files that the scene refers to.
bool hpf_storeSocket(qxTCP::Socket* socket, bool activeOnly, int embeddingMode);

// Files that hold a part of the current universe. Nothing to store is a failure.

/// In a file of the entry's kind: one of the next six.
bool Ir_shader_store(IR_ShaderEntry* entry, const std::string& fileName);
bool hpf_storeShader(IR_ShaderEntry* entry, const std::string& fileName);
bool hpf_storeTexture(IR_ShaderEntry* entry, const std::string& fileName);
bool hpf_storeLight(IR_ShaderEntry* entry, const std::string& fileName);
bool hpf_storeEnvironment(IR_ShaderEntry* entry, const std::string& fileName);
/// These two bring the whole list, since their members are in it.
bool hpf_storeLayeredShader(IR_ShaderEntry* entry, const std::string& fileName);
bool hpf_storeSwitchShader(IR_ShaderEntry* entry, const std::string& fileName);
bool HPF_storeVisualState(IR_ShaderEntry* entry, const std::string& fileName);
/// The command's settings, without what it was applied to.
bool HPF_storePreset(MO_Command* command, const std::string& fileName);
bool HPF_storeVariants(const std::vector<ViewBookMark*>& bookmarks, const std::string& fileName);

/// What messages call a kind.
const char* nativeKindName(int32_t kind);
