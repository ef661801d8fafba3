#include "files/iges/sections.h"

#include <cstring>
#include <numeric>

#include "base/tasks.h"
#include "files/translation/output_file.h"

namespace iges {

namespace {

constexpr size_t kLine = 81;  // with its end
constexpr size_t kData = 72;
constexpr size_t kParameters = 64;  // the entity's number follows them
constexpr int kMostLines = 9'999'999;

/// Right-aligned in the columns before the end. There have to be enough of them.
void putBefore(char* end, int value) {
    char digits[16];
    const char* const last = std::to_chars(digits, digits + sizeof digits, value).ptr;
    std::copy(digits, const_cast<char*>(last), end - (last - digits));
}

int countLines(const std::string& lines) {
    return static_cast<int>(std::min<size_t>(lines.size() / kLine, kMostLines + 1));
}

void numberLines(std::string& lines, int first) {
    for (size_t at = 0; at < lines.size(); at += kLine) putBefore(&lines[at + kLine - 1], first++);
}

/// An empty line. Its number comes later.
char* addLine(std::string& lines, char section) {
    lines.append(kLine, ' ');
    char* const line = &lines[lines.size() - kLine];
    line[kData] = section;
    line[kLine - 1] = '\n';
    return line;
}

// ---- Directory

constexpr int kField = 8;

struct DirectoryLine {
    char* end;
    void put(int value) { putBefore(end += kField, value); }
    void skip(int fields) { end += fields * kField; }
};

void addEntry(std::string& lines, const EntityList& list, const EntityList::Entry& entry, int parameters,
              int parameterLines) {
    DirectoryLine one{addLine(lines, 'D')};
    for (const int value : {int{entry.type}, parameters, 0, 1, list.levels ? -list.levels->first : list.level,
                            0, list.numberOf(entry.transformation), 0})
        one.put(value);
    std::fill_n(one.end, kField, '0');
    one.end[1] = entry.isBlank ? '1' : '0';
    one.end[3] = static_cast<char>('0' + entry.role.subordinate);
    one.end[5] = static_cast<char>('0' + entry.role.use);

    DirectoryLine two{addLine(lines, 'D')};
    for (const int value : {int{entry.type}, 0, 0, parameterLines, int{entry.form}}) two.put(value);
    two.skip(3);
    std::copy_n(entry.label, std::strlen(entry.label), two.end - std::strlen(entry.label));
    two.put(0);
}

// ---- Parameters

/// Numbers stay whole: one that doesn't fit begins the next line.
struct ParameterLines {
    void beginRecord(int entity) {
        m_entity = entity;
        beginLine();
    }
    void put(const char* text, size_t length) {
        if (m_column + length > kParameters) beginLine();
        std::copy_n(text, length, m_line + m_column);
        m_column += length;
    }
    void endRecord() { m_line[m_column - 1] = ';'; }

    std::string lines;

 private:
    void beginLine() {
        m_line = addLine(lines, 'P');
        m_column = 0;
        putBefore(m_line + kData, m_entity);
    }
    int m_entity = 0;
    char* m_line = nullptr;
    size_t m_column = 0;
};

/// The lines of a list, without their numbers, and how many each entity has.
struct PackedList {
    std::string parameters, directory;
    std::vector<int> counts;
    int first = 1;  ///< the number of the first line
};

void packEntity(const EntityList& list, const char* text, const char* end, ParameterLines& out) {
    while (text < end) {
        const char* next =
            static_cast<const char*>(std::memchr(text, ',', static_cast<size_t>(end - text))) + 1;
        if (*text == '@') {
            int place = 0;
            std::from_chars(text + 1, next, place);
            const std::string number = std::to_string(list.numberOf(Ref{place})) + ',';
            out.put(number.data(), number.size());
        } else {
            out.put(text, static_cast<size_t>(next - text));
        }
        text = next;
    }
    out.endRecord();
}

PackedList pack(EntityList& list) {
    PackedList packed;
    ParameterLines out;
    const char* const text = list.parameters().data();
    size_t begin = 0;
    int number = list.first, lines = 0;
    for (const EntityList::Entry& entry : list.entries()) {
        out.beginRecord(number);
        packEntity(list, text + begin, text + entry.end, out);
        packed.counts.push_back(countLines(out.lines) - lines);
        lines += packed.counts.back();
        begin = entry.end;
        number += 2;
    }
    packed.parameters = std::move(out.lines);
    list.releaseParameters();
    return packed;
}

void finish(const EntityList& list, PackedList& packed) {
    numberLines(packed.parameters, packed.first);
    int line = packed.first;
    for (size_t i = 0; i < packed.counts.size(); ++i) {
        addEntry(packed.directory, list, list.entries()[i], line, packed.counts[i]);
        line += packed.counts[i];
    }
    numberLines(packed.directory, list.first);
}

std::string lastLine(int start, int global, int directory, int parameters) {
    std::string line;
    char* const out = addLine(line, 'T');
    const std::pair<char, int> counts[] = {{'S', start}, {'G', global}, {'D', directory}, {'P', parameters}};
    for (int i = 0; i < 4; ++i) {
        out[i * kField] = counts[i].first;
        putBefore(out + (i + 1) * kField, counts[i].second);
    }
    numberLines(line, 1);
    return line;
}

}  // namespace

// ---- Global section

void GlobalText::endLine() {
    std::copy(m_line.begin(), m_line.end(), addLine(m_lines, 'G'));
    m_line.clear();
}

void GlobalText::putNumber(const std::string& text) {
    if (m_line.size() + text.size() + 1 > kData) endLine();
    m_line += text + ',';
}

void GlobalText::put(double value, int digits) {
    char number[kLongestNumber];
    putNumber({number, DT_formatNumber(number, value, digits)});
}

/// The length stays on one line with what tells that it is one. The text itself may run on.
void GlobalText::put(std::string_view text) {
    const std::string length = std::to_string(text.size()) + 'H';
    if (m_line.size() + length.size() >= kData) endLine();
    if (!text.empty()) m_line += length;
    putCharacters(text);
    putCharacters(",");
}

void GlobalText::putCharacters(std::string_view text) {
    for (const char c : text) {
        if (m_line.size() == kData) endLine();
        m_line += c;
    }
}

std::string GlobalText::finish() {
    m_line.back() = ';';
    endLine();
    numberLines(m_lines, 1);
    return std::move(m_lines);
}

void addStartLine(std::string& lines, std::string_view text) {
    const int number = countLines(lines) + 1;
    char* const line = addLine(lines, 'S');
    std::copy_n(text.begin(), std::min(text.size(), kData), line);
    putBefore(line + kLine - 1, number);
}

// ---- The file

Outcome writeFile(const std::string& path, const std::string& start, const std::string& global,
                  const std::vector<std::unique_ptr<EntityList>>& lists) {
    std::vector<PackedList> packed(lists.size());
    qxUtil::parallelFor(lists.size(), 1, [&](size_t i) { packed[i] = pack(*lists[i]); });
    int64_t line = 1, entities = 0;
    for (size_t i = 0; i < lists.size(); ++i) {
        packed[i].first = static_cast<int>(line);
        line = std::accumulate(packed[i].counts.begin(), packed[i].counts.end(), line);
        entities += static_cast<int64_t>(packed[i].counts.size());
        if (line - 1 > kMostLines || 2 * entities > kMostLines) return Outcome::TooLong;
    }
    qxUtil::parallelFor(lists.size(), 1, [&](size_t i) { finish(*lists[i], packed[i]); });

    DT_OutputFile out(path);
    if (!out.isOpen()) return Outcome::NotWritten;
    out.write(start);
    out.write(global);
    for (const PackedList& list : packed) out.write(list.directory);
    for (const PackedList& list : packed) out.write(list.parameters);
    out.write(lastLine(countLines(start), countLines(global), static_cast<int>(2 * entities),
                       static_cast<int>(line - 1)));
    return out.close() ? Outcome::Written : Outcome::NotWritten;
}

}  // namespace iges
