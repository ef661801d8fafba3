// The small picture of a scene file, as a file browser shows it.
#pragma once
#include <string>
#include <vector>

/// It lies in the file itself, or beside it with ".ICON" behind its name. A relative name is one in the project.
class VO_iconData {
 public:
    /// The first time, and only for files called ".wire". Later calls do nothing, whether there was a picture or not.
    void load(const std::string& fileName);

    bool isLoaded() const { return !m_pixels.empty(); }
    int width() const { return m_width; }
    int height() const { return m_height; }
    /// Four bytes each, the highest row first.
    const std::vector<unsigned char>& pixels() const { return m_pixels; }

 private:
    bool m_mayLoad = true;
    int m_width = 0, m_height = 0;
    std::vector<unsigned char> m_pixels;
};
