// The font of labels in the modelling windows.
#pragma once

class FontProperties {
 public:
    static constexpr bool isValidFontSize(int size) { return size >= 1 && size <= 999; }

    int getFontSize() const { return m_size; }
    /// In points. A size that can't be shown is not taken.
    void setFontSize(int size) {
        if (isValidFontSize(size)) m_size = size;
    }

 private:
    int m_size = 10;
};
