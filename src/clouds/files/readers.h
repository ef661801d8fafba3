// What files of scanned points hold. Nothing in them is trusted: counts are compared with the bytes that are there before memory is
// taken.
#pragma once
#include <bit>
#include <cstring>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "clouds/clouds.h"

namespace scans {

struct Scan {
    std::string name;  ///< empty: the file has none
    CD_Cloud::Kind kind = CD_Cloud::Plain;
    int32_t columns = 0, rows = 0;
    std::vector<qxGeom::Float3> points;  ///< centimetres
    std::vector<int32_t> numbers;        ///< empty: 0, 1, 2 ...
};
using Scans = std::vector<Scan>;

struct ScanFile {
    std::string path;
    std::string bytes;
    int step;  ///< of so many points the first is read
};

// Empty for files of another kind, and for those that are cut off.
Scans readRangeImage(const ScanFile& file);
Scans readIges(const ScanFile& file);
/// Whatever it holds: its lines of numbers are no points.
bool isIges(const ScanFile& file);
Scans readFieldList(const ScanFile& file);
Scans readPointSets(const ScanFile& file);
Scans readMeasurements(const ScanFile& file);
Scans readPointBlocks(const ScanFile& file);
Scans readText(const ScanFile& file);
/// Nothing tells such a file from others: 14 bytes to a point, the last 12 of which are its place.
Scans readRecords(const ScanFile& file);

/// Reads numbers one after the other. Behind the end they are 0, and it isn't good any more.
class Bytes {
 public:
    Bytes(std::string_view bytes, std::endian order, size_t at = 0)
        : m_bytes(bytes), m_order(order), m_at(std::min(at, bytes.size())), m_isGood(at <= bytes.size()) {}

    bool isGood() const { return m_isGood; }
    size_t left() const { return m_bytes.size() - m_at; }
    void skip(size_t count) {
        m_isGood = m_isGood && count <= left();
        if (m_isGood) m_at += count;
    }
    std::string_view text(size_t count) {
        const size_t from = m_at;
        skip(count);
        return m_isGood ? m_bytes.substr(from, count) : std::string_view();
    }
    template <class T>
    T get() {
        const std::string_view found = text(sizeof(T));
        char bytes[sizeof(T)] = {};
        std::copy(found.begin(), found.end(), bytes);
        if (m_order != std::endian::native) std::reverse(bytes, bytes + sizeof(T));
        return std::bit_cast<T>(bytes);
    }
    template <class T>
    qxGeom::Float3 point() {
        const T x = get<T>(), y = get<T>(), z = get<T>();
        return {float(x), float(y), float(z)};
    }

 private:
    std::string_view m_bytes;
    std::endian m_order;
    size_t m_at;
    bool m_isGood;
};

}  // namespace scans
