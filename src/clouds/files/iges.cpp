// Points in IGES files: all lists of three numbers each, one after the other.
#include <algorithm>
#include <cmath>

#include "clouds/files/readers.h"
#include "files/iges/entities.h"
#include "files/iges/reading/file.h"
#include "files/iges/reading/values.h"
#include "system/user_messages.h"

namespace scans {

namespace {

constexpr size_t kRecord = 80, kData = 72, kParameters = 64;

/// Takes the lists, and of their points one in so many.
class Lists {
 public:
    Lists(const iges::Header& header, int step) : m_step(static_cast<size_t>(step)) {
        constexpr int kNamed = 3;
        // Scanners name the unit, and may give it any number.
        const double named =
            header.unitsName.empty() ? 0 : iges::unitsIn(kNamed, header.unitsName).centimetres;
        m_unit = named > 0 ? named : header.units.centimetres > 0 ? header.units.centimetres : 1;
        scan.kind = CD_Cloud::PointList;
    }
    void add(const iges::ParameterValues& values) {
        constexpr int kInSpace = 2;
        constexpr size_t kFirst = 2;  // behind how many numbers a point has, and how many points there are
        if (values.count() < kFirst || values.numbers[0] != kInSpace) return;
        const size_t count = countPoints(values, kFirst);
        ++m_lists;
        if (double(count) != values.numbers[1])
            api_prompt_printf("Invalid Number of Points on PolyLine: %d. There are %d",
                              int(values.numbers[1]), int(count));
        for (size_t i = 0; i < count; ++i) {
            if (m_count++ % m_step != 0) continue;
            const auto at = [&](size_t k) { return float(m_unit * values.numbers[kFirst + 3 * i + k]); };
            scan.points.push_back({at(0), at(1), at(2)});
            const qxGeom::Float3& point = scan.points.back();
            constexpr float kFarthest = 1e9F;
            if (std::ranges::any_of(point, [](float x) { return std::abs(x) > kFarthest; }))
                api_prompt_printf("Bad Point %d of Scan %d: XYZ = %g %g %g", int(i + 1), m_lists, point[0],
                                  point[1], point[2]);
        }
    }

    Scan scan;

 private:
    /// Some scanners count wrong. What is left behind the points can also be what the list belongs to.
    static size_t countPoints(const iges::ParameterValues& values, size_t first) {
        iges::CopiousData list;
        iges::Refs groups, properties;
        iges::ParameterReader reader(values);
        parameters(reader, list);
        if (reader.isGood()) reader.others(groups, properties);
        const bool isRight = reader.isGood() && reader.isAtEnd() && list.count > 0;
        return isRight ? static_cast<size_t>(list.count) : (values.count() - first) / 3;
    }

    const size_t m_step;
    double m_unit;
    size_t m_count = 0;
    int m_lists = 0;
};

/// Of files whose other sections are wrong, as scanners write them: from where a list begins up to its end.
void addLoose(const std::string& bytes, Lists& lists) {
    const auto isLineEnd = [&](size_t at) { return bytes[at] == '\n' || bytes[at] == '\r'; };
    std::string text;
    for (size_t at = 0; at + kData < bytes.size(); at += kRecord) {
        while (at < bytes.size() && isLineEnd(at)) ++at;
        const std::string_view record =
            std::string_view(bytes).substr(std::min(at, bytes.size()), kParameters);
        if (record.starts_with("106,2,"))
            text.clear();
        else if (text.empty())
            continue;
        text += record;
        if (record.find(';') == record.npos) continue;
        iges::ParameterValues values;
        if (iges::readValues(text, text.find(',') + 1, {}, values)) lists.add(values);
        text.clear();
    }
}

}  // namespace

bool isIges(const ScanFile& file) {
    if (file.bytes.size() < kRecord) return false;
    const std::string_view number = std::string_view(file.bytes).substr(kData + 1, kRecord - kData - 1);
    return std::string_view("SBCG").find(file.bytes[kData]) != std::string_view::npos &&
           number.find_first_not_of(" 0123456789") == number.npos && number.back() != ' ';
}

Scans readIges(const ScanFile& file) {
    if (!isIges(file)) return {};
    iges::File content;
    const bool isWhole = content.read(file.path) == iges::File::Read;
    Lists lists(content.header, file.step);
    if (!isWhole) addLoose(file.bytes, lists);
    for (const iges::Entity& entity : content.entities)
        if (isWhole && entity.isReadable && entity.type == iges::CopiousData::kind.type)
            lists.add(entity.values);
    if (lists.scan.points.empty()) return {};
    return {std::move(lists.scan)};
}

}  // namespace scans
