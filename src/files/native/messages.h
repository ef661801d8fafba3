// What a store or a retrieve has to tell when it is over: each step files its message, and the end reports them, newest
// first, and clears the list.
#pragma once
#include <cstdint>
#include <string>

struct Dag_node;

/// Also the bits of what a report shows.
enum StoreRetrieveClass : uint8_t { SR_NOTE = 1, SR_WARNING = 2, SR_ERROR = 4 };

enum StoreRetrieveCode : int32_t {
    SR_HEADER_NOT_WRITTEN = 3,
    SR_DATA_NOT_WRITTEN = 4,
    SR_UNKNOWN_NODE = 8,
    SR_NO_MEMORY = 11,
    SR_PACKET_MISSING = 15,
    SR_PACKET_UNKNOWN = 16,
    SR_MERGE_FAILED = 17,
    SR_NO_READER = 20,
    SR_SHADERS_FAILED = 30,
    SR_WINDOWS_FAILED = 31,
    SR_CAMERAS_FAILED = 32,
    SR_MODEL_FAILED = 33,
    SR_LIGHTS_FAILED = 34,
    SR_SETS_FAILED = 35,
    SR_IMAGE_PLANES_FAILED = 36,
    SR_ANIMATION_FAILED = 37,
    SR_TEXTURE_LEFT_OUT = 39,
    SR_SHADER_LEFT_OUT = 40,
    SR_LIGHT_LEFT_OUT = 41,
    SR_IMAGE_PLANE_MISSING = 44,  ///< with the file's name
    SR_CAMERA_IDS_CHANGED = 45,
    SR_NO_ANIMATION = 55,
    SR_NO_UNCOMPRESS = 59,
    SR_NO_COMPRESS = 60,
    SR_PACKET_FAILED = 61,
    SR_CLUSTER_INCOMPLETE = 65,  ///< with the cluster's name
    SR_TOO_MANY_LAYERS = 71,
    SR_ENVIRONMENT_FAILED = 75,
    SR_REFERENCE_MISSING = 76,  ///< these three with the file's name
    SR_REFERENCE_UNREADABLE = 77,
    SR_REFERENCE_CHANGED = 78,
    SR_REFERENCES_SKIPPED = 79,  ///< with their number
    SR_REFERENCES_CORRUPTED = 80,
    SR_NO_ROOM_FOR_LAYERS = 1071,
};

/// The same message with the same text and details counts once. Details are further lines, each with its line feed.
void postStoreRetrieveMessage(int32_t code, StoreRetrieveClass messageClass, std::string text = {},
                              const std::string& details = {});
/// Prints the messages of the classes in the mask. Those of a single class are done with then; others stay until the list
/// is cleared.
void reportStoreRetrieveMessages(int mask);
void clearStoreRetrieveMessages();
/// The code posted last, 0 when there is none.
int32_t lastStoreRetrieveMessage();

// ---- Details, for whoever looks into a damaged file

/// Of SR_PACKET_MISSING, SR_PACKET_UNKNOWN, SR_NO_READER and SR_PACKET_FAILED.
struct PacketHeaderDump {
    int32_t id = 0;
    int32_t size = 0;
};
std::string dumpPacketHeader(const PacketHeaderDump& header);

/// Of SR_HEADER_NOT_WRITTEN, and with the bytes of SR_DATA_NOT_WRITTEN.
struct PacketWriteFailure {
    int error = 0;                ///< as errno had it
    PacketHeaderDump header;      ///< the last one written
    int32_t bytes = 0;            ///< that were to be written ...
    const void* start = nullptr;  ///< ... from here
};
std::string dumpWriteFailure(const PacketWriteFailure& failure);
