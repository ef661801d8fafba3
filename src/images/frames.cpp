#include "images/frames.h"

#include <algorithm>
#include <charconv>
#include <filesystem>

#include "shading/textures/image_names.h"

namespace {

/// The digits of the frame in a name; none where `from` is `npos`.
struct Digits {
    size_t from = std::string::npos, to = 0;

    explicit Digits(const std::string& name) {
        const size_t folder = name.find_last_of("/\\") + 1;  // 0 without one
        for (size_t end = name.size(); end > folder;) {
            const size_t dot = name.rfind('.', end - 1);
            if (dot == std::string::npos || dot <= folder) return;
            const bool isNumber = dot + 1 < end && std::all_of(name.begin() + std::ptrdiff_t(dot) + 1,
                                                               name.begin() + std::ptrdiff_t(end),
                                                               [](char c) { return c >= '0' && c <= '9'; });
            if (isNumber) {
                from = dot + 1, to = end;
                return;
            }
            end = dot;
        }
    }
    explicit operator bool() const { return from != std::string::npos; }
};

}  // namespace

std::optional<int32_t> IMG_frame(const std::string& name) {
    const Digits digits(name);
    int32_t frame = 0;
    if (!digits) return {};
    const auto [end, error] = std::from_chars(name.data() + digits.from, name.data() + digits.to, frame);
    return error == std::errc() ? std::optional(frame) : std::nullopt;
}

std::string IMG_with_frame(const std::string& name, int32_t frame) {
    const Digits digits(name);
    if (!digits || frame < 0) return name;
    std::string number = std::to_string(frame);
    const size_t width = digits.to - digits.from;
    if (number.size() < width) number.insert(0, width - number.size(), '0');
    return name.substr(0, digits.from) + number + name.substr(digits.to);
}

std::vector<int32_t> IMG_frames_on_disk(const std::string& name) {
    const std::filesystem::path found = AR_expand_image_name(name);
    const std::string one = found.filename().string();
    const Digits digits(one);
    std::vector<int32_t> frames;
    if (!digits) return frames;
    std::error_code error;
    for (std::filesystem::directory_iterator
             at(found.parent_path().empty() ? "." : found.parent_path(), error),
         end;
         !error && at != end; at.increment(error)) {
        const std::string other = at->path().filename().string();
        const std::optional<int32_t> frame = IMG_frame(other);
        const Digits place(other);
        if (frame && other.substr(0, place.from) == one.substr(0, digits.from) &&
            other.substr(place.to) == one.substr(digits.to))
            frames.push_back(*frame);
    }
    std::ranges::sort(frames);
    frames.erase(std::ranges::unique(frames).begin(), frames.end());
    return frames;
}
