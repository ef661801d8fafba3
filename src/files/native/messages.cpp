/*
 * Collects what goes wrong or is worth telling during a store or retrieve, and shows it later in
 * one go. postStoreRetrieveMessage adds to a single list shared by the whole program;
 * reportStoreRetrieveMessages walks it from the newest back, looks up the wording in kTexts by
 * code, fills in the blanks and passes the result to a listener, the error report or a dialog. The
 * dump functions stand apart from the list: they only build strings that can be posted as details.
 */
#include "files/native/messages.h"

#include <algorithm>
#include <cstdio>
#include <cstring>
#include <vector>

#include "base/report.h"
#include "scene/node.h"
#include "system/user_messages.h"

namespace {

// One posted message. Its wording isn't kept here but found by code at report time; text is what
// fills "%2", and details are the lines printed below.
struct Message {
    int32_t code;
    StoreRetrieveClass messageClass;
    std::string text;
    std::string details;
};

std::vector<Message>& messages() {
    // Made on the first call, so a message can be posted even while static objects of other files
    // are still being set up.
    static std::vector<Message> list;
    return list;
}

// "%1" is the class word, "%2" the message's own text. Codes that aren't here are told to nobody.
struct {
    // Rows are searched by code from the top, so gaps in the numbers do no harm, but of two rows
    // with the same code only the first would be used.
    int32_t code;
    const char* text;
    bool confirmed = false;  // the user answers, and may spare himself the others of that kind
} constexpr kTexts[] = {
    {1, "%1 Wire file %2 could not be opened."},
    {2, "%1 Wire file could not be closed."},
    {SR_HEADER_NOT_WRITTEN, "%1 Wire file write error (Packet Header)."},
    {SR_DATA_NOT_WRITTEN, "%1 Wire file write error (Packet Data)."},
    {5, "%1 There is no data to save/retrieve."},
    {6, "%1 There is no model to save/retrieve."},
    {7, "%1 Null node has geometry; node not stored."},
    {SR_UNKNOWN_NODE, "Unknown element encountered in DAG."},
    {9, "%1 Surface node has no geometry; node not stored."},
    {10, "%1 An attempt was made to create a Virtual Wire File when one already exists."},
    {SR_NO_MEMORY, "%1 Memory allocation error."},
    {12, "%1 Wire file read error (Packet Header)."},
    {13, "%1 Wire file read error (Packet Data)."},
    {14, "%1 Wire file read error (Packet Data)."},
    {SR_PACKET_MISSING, "%1 Reference to non-existent data found."},
    {SR_PACKET_UNKNOWN, "%1 Unknown data packet encountered."},
    {SR_MERGE_FAILED, "%1 Attempt to merge in retrieved data failed."},
    {19, "%1 Attempt to delete Virtual Wire File failed."},
    {SR_NO_READER, "%1 Function to load requested data does not exist."},
    {21, "%1 End of file reached before end of data. Wire file is corrupted."},
    {22, "%1 Attempt to convert old picklists failed."},
    {23, "%1 Attempt to skip background dataor validate TEXTURE file failed."},
    {24, "%1 Attempt to skip window data failed."},
    {25, "%1 Attempt to skip image planes associated with windows failed."},
    {26, "%1 Attempt to skip associated window data failed."},
    {27, "%1 Attempt to skip camera data failed."},
    {28, "%1 Attempt to skip animation data failed."},
    {29, "%1 Attempt to skip cluster data failed."},
    {SR_SHADERS_FAILED, "%1 Failed to initialize retrieved shader data."},
    {SR_WINDOWS_FAILED, "%1 Failed to initialize retrieved window data."},
    {SR_CAMERAS_FAILED, "%1 Failed to initialize retrieved camera data."},
    {SR_MODEL_FAILED, "%1 Failed to initialize retrieved model data."},
    {SR_LIGHTS_FAILED, "%1 Failed to initialize retrieved light data."},
    {SR_SETS_FAILED, "%1 Failed to initialize retrieved set list data."},
    {SR_IMAGE_PLANES_FAILED, "%1 Failed to initialize retrieved image plane data."},
    {SR_ANIMATION_FAILED, "%1 Failed to initialize retrieved animation data."},
    {38, "%1 Failed to convert retrieved object rendering data."},
    {SR_TEXTURE_LEFT_OUT, "%1 A texture was not stored since it did not belong to any shader."},
    {SR_SHADER_LEFT_OUT, "%1 An orphaned shader was not stored."},
    {SR_LIGHT_LEFT_OUT, "%1 An orphaned light was not stored."},
    {43, "%1 Unrecognized wire file version. Nothing retrieved."},
    {SR_IMAGE_PLANE_MISSING, "%1 Image plane file %2 not found."},
    {SR_CAMERA_IDS_CHANGED, "%1 Some retrieved window animation has been changed to use new camera IDs."},
    {46, "%1 Deleted camera had render info."},
    {50, "%1 Invalid comparator function ID."},
    {51, "%1 Invalid filter function ID."},
    {52, "%1 Problems saving animation action data."},
    {53, "%1 Problems retrieving animation action data."},
    {54, "%1 Problems resolving animation action data."},
    {SR_NO_ANIMATION, "%1 Animation retrieve initialization failure."},
    {56, "%1 Packet data address invalid."},
    {57, "%1 Packet data size invalid."},
    {58, "%1 Unable to retrieve file.  User defined filter not found."},
    {SR_NO_UNCOMPRESS,
     "%1 Unable to retrieve. Vorel is not installed properly.\n"
     "There is a utility missing from system directories.\n  The missing utility is 'uncompress'\n"
     "  The problem can be solved by installing uncompress in\n    /usr/local/bin or another standard "
     "directory"},
    {SR_NO_COMPRESS,
     "%1 Unable to retrieve. Vorel is not installed properly.\n"
     "There is a utility missing from system directories.\n  The missing utility is 'compress'\n"
     "  The problem can be solved by installing compress in \n    /usr/local/bin or another standard "
     "directory"},
    {SR_PACKET_FAILED, "%1 Wire file read failure occurred for the following packet:"},
    {62,
     "%1 Channels were retrieved but their animtrons were not: correcting file...  See errlog for details."},
    {64, "%1 Could not resolve subtexture.\n"},
    {SR_CLUSTER_INCOMPLETE, "%1 Could not retrieve some elements from cluster %2."},
    {SR_TOO_MANY_LAYERS,
     "%1 Max number of layers exceeded. One or more layers were transferred to the Default Layer. "},
    {73, "%1 Cannot create temporary files, temporary disk area is full. "},
    {SR_NO_ROOM_FOR_LAYERS, "%1 Max number of layers exceeded."},
    {SR_ENVIRONMENT_FAILED, "%1 Failed to initialize retrieved environment data."},
    {SR_REFERENCE_MISSING,
     "%1 Could not find reference file:\n\n    %2\n\nPlease restore the reference file to its location and "
     "reopen the "
     "wire file.",
     true},
    {SR_REFERENCE_UNREADABLE,
     "%1 Error when reading reference file:\n    %2\n\nThe reference file will not be loaded.", true},
    {SR_REFERENCE_CHANGED,
     "%1 The reference file\n\n    %2\n\nhas been modified since the wire file was last opened.", true},
    {SR_REFERENCES_SKIPPED,
     "%2 reference file(s) were not imported.\n\nYou can re-import them from the Reference "
     "Manager.\nReference layer "
     "properties and shader assignments will be lost.",
     true},
    {SR_REFERENCES_CORRUPTED, "Reference data corrupted. Reference Files discarded.", true},
};

std::string filled(std::string text, const Message& message) {
    // A note has no class word, so its text keeps the blank that followed "%1".
    const char* word = message.messageClass == SR_ERROR     ? "Error:"
                       : message.messageClass == SR_WARNING ? "Warning:"
                                                            : "";
    // Each place is filled once, "%1" before "%2", so a "%1" within the message's own text is left
    // as it is. With SR_WARNING and the text "sky.png", "%1 Image plane file %2 not found."
    // becomes "Warning: Image plane file sky.png not found." A row without a place keeps its
    // wording.
    for (const auto& [place, value] : {std::pair("%1", std::string(word)), std::pair("%2", message.text)})
        if (const size_t at = text.find(place); at != std::string::npos) text.replace(at, 2, value);
    return text;
}

}  // namespace

void postStoreRetrieveMessage(int32_t code, StoreRetrieveClass messageClass, std::string text,
                              const std::string& details) {
    // The class isn't compared: a message posted as a warning and then again as an error stays a
    // single warning. The same code with another text, such as a second missing file, is a message
    // of its own.
    const bool known = std::any_of(messages().begin(), messages().end(), [&](const Message& m) {
        return m.code == code && m.text == text && m.details == details;
    });
    if (!known) messages().push_back({code, messageClass, std::move(text), details});
}

void reportStoreRetrieveMessages(int mask) {
    // The values are bits for the buttons: 72 is 8 + 64, so the dialog offers both answers.
    constexpr int kOk = 8, kOkAndSkipOthers = 72, kSkipOthers = 64;
    std::vector<int32_t> skipped;
    // The index is lowered within the test, so three messages are visited as 2, 1, 0 and an empty
    // list ends the loop at once, without the unsigned index being used after it wraps.
    for (size_t i = messages().size(); i-- > 0;) {
        // A copy, so that its strings stay valid even if something is posted, and the list grows,
        // while the message is being shown.
        const Message message = messages()[i];
        const auto row = std::find_if(std::begin(kTexts), std::end(kTexts),
                                      [&](const auto& known) { return known.code == message.code; });
        const bool isSkipped = std::find(skipped.begin(), skipped.end(), message.code) != skipped.end();
        // The mask is tested by bits: 6 shows warnings (2) and errors (4) but no notes (1).
        // Messages without a row are passed over, as are those of a code that the user chose to
        // skip earlier in this same report.
        if (!(message.messageClass & mask) || row == std::end(kTexts) || isSkipped) continue;
        const std::string text = filled(row->text, message);
        // A listener takes everything, so no dialog opens then. Otherwise rows marked as confirmed
        // ask the user, without the details, and the rest go to the error report. Skipping the
        // others is offered only for a message with a text of its own, such as a file's name.
        if (api_has_listener())
            api_message_puts((text + '\n' + message.details).c_str());
        else if (!row->confirmed)
            rptError("%s\n%s", text.c_str(), message.details.c_str());
        else if (rptConfirm(message.text.empty() ? kOk : kOkAndSkipOthers, kOk, text.c_str()) == kSkipOthers)
            skipped.push_back(message.code);
    }
    // Compared as a whole and not by bits: mask 4 removes the errors, also those that were skipped
    // or have no row, while mask 6 equals no class and removes nothing.
    std::erase_if(messages(), [=](const Message& message) { return message.messageClass == mask; });
}

void clearStoreRetrieveMessages() {
    messages().clear();
}

int32_t lastStoreRetrieveMessage() {
    // Goes by the list as it stands: once a report has removed a class, this is the code of the
    // newest message that is left.
    return messages().empty() ? 0 : messages().back().code;
}

std::string dumpPacketHeader(const PacketHeaderDump& header) {
    return "   packet   ID = " + std::to_string(header.id) +
           "\n   packet size = " + std::to_string(header.size) + "\n";
}

std::string dumpWriteFailure(const PacketWriteFailure& failure) {
    std::string dump;
    // Bytes are given only when packet data failed. With 0 the dump starts at the header lines,
    // followed by the system's wording of the error.
    if (failure.bytes) {
        char start[32];
        // 32 characters are ample: "0x", at most 16 digits for a 64-bit address and the closing
        // null make 19.
        std::snprintf(start, sizeof start, "0x%zx", reinterpret_cast<uintptr_t>(failure.start));
        dump = "   Attempted to write " + std::to_string(failure.bytes) + " bytes starting from " + start +
               "\n   Last packet header written:\n";
    }
    return dump + dumpPacketHeader(failure.header) + "Write error is:" + std::strerror(failure.error) + "\n";
}
