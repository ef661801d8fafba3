// Files written by hand, an entity at a time.
#pragma once
#include <fmt/format.h>

#include <fstream>
#include <string>
#include <vector>

namespace iges_tests {

struct HandEntity {
    int type;
    std::string parameters;  ///< behind the type, without their end
    int form = 0;
    int matrix = 0, level = 0;
    std::string status = "00000000";  ///< hidden, part of something, use, and what isn't read
    std::string label = {};
};

/// In centimetres. Entities have the numbers 1, 3, 5 ...
inline std::string fileOf(const std::vector<HandEntity>& entities, const std::string& units = "10,2HCM",
                          const std::string& system = "4Htest") {
    const auto line = [](const std::string& text, char section, int number) {
        return fmt::format("{:<72}{}{:>7}\n", text, section, number);
    };
    std::string global = ",,4Htest,5Ha.igs," + system + ",1H1,32,38,6,308,15,4Htest,1.0," + units +
                         ",1,0.1,8H20260101,1.0D-6,100.0,2Hme,2Hus,11,0;";
    std::string lines = line("By hand", 'S', 1), directory, parameters;
    int globals = 0, next = 1;
    for (; !global.empty(); global.erase(0, 72)) lines += line(global.substr(0, 72), 'G', ++globals);
    int number = 1;
    for (const HandEntity& e : entities) {
        std::string text = fmt::format("{},{};", e.type, e.parameters);
        const int first = next;
        for (; !text.empty(); text.erase(0, 64)) {
            parameters += line(fmt::format("{:<64}{:>8}", text.substr(0, 64), number), 'P', next);
            ++next;
        }
        directory += line(fmt::format("{:>8}{:>8}{:>8}{:>8}{:>8}{:>8}{:>8}{:>8}{}", e.type, first, 0, 0,
                                      e.level, 0, e.matrix, 0, e.status),
                          'D', number);
        directory += line(fmt::format("{:>8}{:>8}{:>8}{:>8}{:>8}{:>16}{:>8}{:>8}", e.type, 0, 0, next - first,
                                      e.form, "", e.label, 0),
                          'D', number + 1);
        number += 2;
    }
    return lines + directory + parameters +
           line(fmt::format("S{:>7}G{:>7}D{:>7}P{:>7}", 1, globals, number - 1, next - 1), 'T', 1);
}

inline void writeByHand(const std::string& path, const std::string& text) {
    std::ofstream(path, std::ios::binary) << text;
}

}  // namespace iges_tests
