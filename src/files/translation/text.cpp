#include "files/translation/text.h"

#include <algorithm>
#include <ctime>
#include <string>
#include <utility>

#include "vorel/product.h"

namespace {

class Folder {
 public:
    Folder(int width, int mostLines, const std::function<void(std::string_view)>& use)
        : m_width(static_cast<size_t>(width)), m_left(mostLines), m_use(use) {}

    /// Like all that follows, false when no further line may come.
    bool add(std::string_view word) {
        if (word.size() > m_width) return addInPieces(word);
        if (m_line.size() + word.size() > m_width) {
            m_line.resize(m_width, ' ');
            if (!emit()) return false;
            m_wasBroken = true;
        }
        m_line += word;
        if (m_line.size() < m_width) m_line += ' ';
        return true;
    }
    bool endLine() { return std::exchange(m_wasBroken, false) || emit(); }
    bool finish() { return m_line.empty() || emit(); }

 private:
    bool addInPieces(std::string_view word) {
        m_wasBroken = true;
        while (word.size() > m_width) {
            const size_t room = m_width - m_line.size();
            m_line += word.substr(0, room);
            word.remove_prefix(room);
            if (!emit()) return false;
        }
        m_line = word;
        return true;
    }
    bool emit() {
        m_use(m_line);
        m_line.clear();
        return --m_left != 0;
    }

    const size_t m_width;
    int m_left;
    const std::function<void(std::string_view)>& m_use;
    std::string m_line;
    bool m_wasBroken = false;
};

/// Takes the text up to a character away, and that with it.
std::string_view takeUpTo(std::string_view& text, char end) {
    const std::string_view taken = text.substr(0, text.find(end));
    text.remove_prefix(std::min(taken.size() + 1, text.size()));
    return taken;
}

}  // namespace

bool DT_formatText(std::string_view text, int width, int mostLines,
                   const std::function<void(std::string_view line)>& use) {
    if (width < 1 || mostLines == 0) return true;
    Folder folder(width, mostLines, use);
    while (!text.empty()) {
        std::string_view line = takeUpTo(text, '\n');
        while (!line.empty())
            if (const std::string_view word = takeUpTo(line, ' '); !word.empty() && !folder.add(word))
                return false;
        if (!folder.endLine()) return false;
    }
    return folder.finish();
}

std::string DT_productVersionString() {
    return std::string(product_name) + " V" + version_str;
}

namespace {

std::string localTime(const char* format) {
    const std::time_t now = std::time(nullptr);
    std::tm local{};
    localtime_r(&now, &local);
    char text[64];
    return {text, std::strftime(text, sizeof text, format, &local)};
}

}  // namespace

std::string DT_timeString() {
    return localTime("%a %b %e %H:%M:%S %Y");
}
std::string DT_dateStamp(bool withCentury) {
    return localTime(withCentury ? "%d%m%Y" : "%d%m%y");
}
