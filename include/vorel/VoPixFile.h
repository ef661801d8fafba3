// An image file, read or written row by row, the highest row first.
#pragma once
#include <memory>

#include "vorel/VoPixel.h"
#include "vorel/VoStatusCode.h"
#include "vorel/export.h"

class VOREL_API VoPixFile {
 public:
    enum Format : int { kPng = 1, kTiff = 2, kJpeg = 4 };

    /// No file is open.
    VoPixFile();
    VoPixFile(const VoPixFile&) = delete;
    VoPixFile& operator=(const VoPixFile&) = delete;
    /// Closes the file.
    virtual ~VoPixFile();

    /// kAlreadyCreated while a file is open, kFailure for a file that can't be read as a whole.
    VoStatusCode openForRead(const char* fileName);
    /// Grey, grey and alpha, RGB or RGBA, for 1 to 4 channels; JPEG leaves alpha out. kAlreadyCreated while a file is open,
    /// kInvalidArgument for a format that can't be written, kFailure where there can be no such file.
    VoStatusCode openForWrite(const char* fileName, int width, int height, int channels, Format format);
    /// A written file is there from now on. kFailure, and no file, when rows are missing or the disk is full;
    /// kInvalidArgument when none is open.
    VoStatusCode close();

    // These answer kFailure and -1 while no file is open.

    VoStatusCode fileFormat(Format& format) const;
    int width() const;
    int height() const;
    int numChannels() const;
    /// The next row. -1 behind the last one, else 1.
    int read(VoPixel* scanline);
    int write(const VoPixel* scanline);

 private:
    struct Open;
    std::unique_ptr<Open> m_open;
};
