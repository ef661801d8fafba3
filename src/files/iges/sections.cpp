#include "files/iges/sections.h"

#include <cstring>
#include <numeric>

#include "base/os/tasks.h"
#include "files/iges/lines.h"
#include "files/translation/output_file.h"

namespace iges {

namespace {

constexpr int kMostLines = 9'999'999;

// ---- Directory

constexpr int kField = 8;

struct DirectoryLine {
    char* end;
    void put(int value) { putBefore(end += kField, value); }
    void skip(int fields) { end += fields * kField; }
};

void addEntry(std::string& lines, const EntityList& list, const EntityList::Entry& entry, int parameters) {
    DirectoryLine one{addLine(lines, 'D')};
    for (const int value : {int{entry.type}, parameters, 0, 1, list.levels ? -list.levels->first : list.level,
                            0, list.numberOf(entry.transformation), 0})
        one.put(value);
    std::fill_n(one.end, kField, '0');
    one.end[1] = entry.isBlank ? '1' : '0';
    one.end[3] = static_cast<char>('0' + entry.role.subordinate);
    one.end[5] = static_cast<char>('0' + entry.role.use);

    DirectoryLine two{addLine(lines, 'D')};
    for (const int value : {int{entry.type}, 0, 0, entry.lines, int{entry.form}}) two.put(value);
    two.skip(3);
    std::copy_n(entry.label, std::strlen(entry.label), two.end - std::strlen(entry.label));
    two.put(0);
}

// ---- Parameters

/// The place on a line. Numbers stay whole: one that doesn't fit begins the next line.
class Column {
 public:
    /// True when a line has to begin for it.
    bool advance(size_t length) {
        constexpr size_t kParameters = 64;  // the entity's number follows them
        const bool isNewLine = m_next == 0 || m_next + length > kParameters;
        m_at = isNewLine ? 0 : m_next;
        m_next = m_at + length;
        return isNewLine;
    }
    size_t at() const { return m_at; }

 private:
    size_t m_at = 0, m_next = 0;
};

/// Visits the parameters of an entity, each with its comma. Of texts only the beginning has to stay on one line: each further letter
/// comes by itself.
template <class Visit>
void forParameters(const EntityList& list, size_t begin, size_t end, Visit visit) {
    const char* text = list.parameterText().data() + begin;
    const char* const last = list.parameterText().data() + end;
    while (text < last) {
        if (*text == '"') {
            size_t letters = 0;
            const char* next =
                std::from_chars(text + 1, last, letters).ptr + 2;  // the H, and the first letter
            visit(text + 1, static_cast<size_t>(next - text - 1));
            for (text = next + letters; next != text; ++next) visit(next, 1);
            continue;
        }
        const char* const next =
            static_cast<const char*>(std::memchr(text, ',', static_cast<size_t>(last - text))) + 1;
        if (*text == '@') {
            int place = 0;
            std::from_chars(text + 1, next, place);
            const std::string number = std::to_string(list.numberOf(Ref{place})) + ',';
            visit(number.data(), number.size());
        } else {
            visit(text, static_cast<size_t>(next - text));
        }
        text = next;
    }
}

/// Notes how many lines each entity takes, and answers how many the list does.
int64_t measure(EntityList& list) {
    int64_t lines = 0;
    size_t begin = 0;
    for (EntityList::Entry& entry : list.entries()) {
        Column column;
        entry.lines = 0;
        forParameters(list, begin, entry.end,
                      [&](const char*, size_t length) { entry.lines += column.advance(length); });
        lines += entry.lines;
        begin = entry.end;
    }
    return lines;
}

void addParameters(std::string& lines, const EntityList& list) {
    size_t begin = 0;
    int number = list.first;
    for (const EntityList::Entry& entry : list.entries()) {
        Column column;
        char *line = nullptr, *last = nullptr;
        forParameters(list, begin, entry.end, [&](const char* text, size_t length) {
            if (column.advance(length)) {
                line = addLine(lines, 'P');
                putBefore(line + kData, number);
            }
            last = std::copy_n(text, length, line + column.at()) - 1;
        });
        *last = ';';
        begin = entry.end;
        number += 2;
    }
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

Outcome writeFile(const std::string& path, const std::string& start, const std::string& global,
                  const std::vector<std::unique_ptr<EntityList>>& lists) {
    std::vector<int64_t> lines(lists.size() + 1);  // before each list; at first, of the one before
    qxUtil::parallelFor(lists.size(), 16, [&](size_t i) { lines[i + 1] = measure(*lists[i]); });
    std::partial_sum(lines.begin(), lines.end(), lines.begin());
    const int64_t directory =
        lists.empty() ? 0 : lists.back()->first - 1 + 2 * int64_t(lists.back()->entries().size());
    if (std::max(lines.back(), directory) > kMostLines) return Outcome::TooLong;

    DT_OutputFile out(path);
    if (!out.isOpen()) return Outcome::NotWritten;
    const std::string head = start + global;
    const auto positionOf = [&](int64_t line) {
        return static_cast<int64_t>(head.size()) + line * int64_t(kLine);
    };
    out.writeAt(0, head);
    constexpr size_t kAtOnce = 64;
    qxUtil::parallelFor((lists.size() + kAtOnce - 1) / kAtOnce, 1, [&](size_t piece) {
        const size_t begin = piece * kAtOnce, end = std::min(begin + kAtOnce, lists.size());
        static thread_local std::string entries, parameters;  // their memory serves every piece
        entries.clear();
        parameters.clear();
        for (size_t i = begin; i < end; ++i) {
            int line = static_cast<int>(lines[i]) + 1;
            for (const EntityList::Entry& entry : lists[i]->entries()) {
                addEntry(entries, *lists[i], entry, line);
                line += entry.lines;
            }
            addParameters(parameters, *lists[i]);
        }
        numberLines(entries, lists[begin]->first);
        numberLines(parameters, static_cast<int>(lines[begin]) + 1);
        out.writeAt(positionOf(lists[begin]->first - 1), entries);
        out.writeAt(positionOf(directory + lines[begin]), parameters);
    });
    out.writeAt(positionOf(directory + lines.back()),
                lastLine(countLines(start), countLines(global), static_cast<int>(directory),
                         static_cast<int>(lines.back())));
    return out.close() ? Outcome::Written : Outcome::NotWritten;
}

}  // namespace iges
