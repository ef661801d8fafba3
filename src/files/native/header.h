// The text at the beginning of every native scene file: what kind of file it is, who wrote it and with what,
// and how to read the packets behind it.
#pragma once
#include <cstdint>
#include <functional>
#include <optional>
#include <string>

#include "vorel/hpfHeader.h"
#include "vorel/hpfStore.h"

class ioBufferedStreamInput;
class ioBufferedStreamOutput;

class hpfFileHeader {
 public:
    virtual ~hpfFileHeader() = default;

    // Texts are null until they are set. Author and interchange file are never null again after that.
    const char* getAuthor() const { return text(m_author); }
    const char* getIopFileName() const { return text(m_iopFileName); }
    const char* getIopUuid() const { return text(m_iopUuid); }
    const char* getProduct() const { return text(m_product); }
    const char* getRelease() const { return text(m_release); }
    const char* getVersion() const { return text(m_version); }
    const char* getCut() const { return text(m_cut); }
    void setAuthor(const char* author) { m_author = author ? author : ""; }
    void setIopFileName(const char* name) { m_iopFileName = name ? name : ""; }
    void setIopUuid(const char* uuid) { m_iopUuid = uuid ? uuid : ""; }
    void setProduct(const char* product) { m_product = copyHeaderString(product); }
    void setRelease(const char* release) { m_release = copyHeaderString(release); }
    void setVersion(const char* version) { m_version = copyHeaderString(version); }
    void setCut(const char* cut) { m_cut = copyHeaderString(cut); }

    int32_t getKind() const { return m_kind; }
    void setKind(int32_t kind) { m_kind = kind; }
    /// The command whose settings a preset file holds, by its type.
    int32_t getPresetNumber() const { return m_presetNumber; }
    void setPresetNumber(int32_t number) { m_presetNumber = number; }
    /// In seconds since 1970, as far as 32 bits go.
    int32_t getWritten() const { return m_written; }
    void setWritten(int32_t seconds) { m_written = seconds; }
    int32_t getScreenX() const { return m_screenX; }
    void setScreenX(int32_t width) { m_screenX = width; }
    int32_t getScreenY() const { return m_screenY; }
    void setScreenY(int32_t height) { m_screenY = height; }
    bool getCompressed() const { return m_compressed; }
    void setCompressed(bool compressed) { m_compressed = compressed; }
    bool getChecksummed() const { return m_checksummed; }
    void setChecksummed(bool checksummed) { m_checksummed = checksummed; }

    void clearTexts();

 private:
    using Text = std::optional<std::string>;
    static const char* text(const Text& text) { return text ? text->c_str() : nullptr; }
    static Text copyHeaderString(const char* text) { return text ? Text(text) : std::nullopt; }

    Text m_author, m_iopFileName, m_iopUuid;
    Text m_product, m_release, m_version, m_cut;
    int32_t m_kind = kUnknownFile;
    int32_t m_presetNumber = -1;
    int32_t m_written = 0;
    int32_t m_screenX = 0;
    int32_t m_screenY = 0;
    bool m_compressed = false;
    bool m_checksummed = false;
};

/// Writes the header with further lines among its entries.
void writeHeaderText(const hpfFileHeader& header, ioBufferedStreamOutput& stream,
                     const std::function<void(ioBufferedStreamOutput&)>& extraContent);
/// Writes the header with the scene's thumbnail, if one is set.
void writeHeader(const hpfFileHeader& header, ioBufferedStreamOutput& stream);

/// Leaves the stream at the first byte of the packets.
bool parseHeaderText(hpfFileHeader& header, ioBufferedStreamInput& stream);
bool readHeader(hpfFileHeader& header, ioBufferedStreamInput& stream);
/// 1 when the file has a header, else 0.
int readHeaderOfFile(hpfFileHeader& header, const char* fileName);
