/*
 * Applies one key to a text, as wide characters, so that the caret doesn't count UTF-8 bytes.
 */
#include "display/canvases/texts.h"

#include <algorithm>

#include "base/text.h"

void SID_type(SID_Text& text, uint32_t key, int32_t& caret, bool deletes) {
    if (key == SID_DELETE && !deletes) return;
    std::wstring letters = strUtil::toWString(text.text);
    const auto count = static_cast<int32_t>(letters.size());
    // In an empty text this is -1: deleting does nothing, typing inserts at the start. "abc",
    // caret 0 and "x" give "axbc", caret 1.
    const int32_t at = caret == SID_TEXT_END ? count - 1 : std::clamp(caret, -1, count - 1);
    if (key != SID_BACKSPACE && key != SID_DELETE) {
        letters.insert(letters.begin() + at + 1, static_cast<wchar_t>(key));
        if (caret != SID_TEXT_END) caret = at + 1;
    } else if (at >= 0) {
        letters.erase(letters.begin() + at);
        if (caret != SID_TEXT_END) caret = at - 1;
    }
    text.text = strUtil::toUtf8(letters);
}
