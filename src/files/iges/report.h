// The report that a translation leaves beside its file: what there was, what became of it, and by which options.
#pragma once
#include <map>
#include <string>
#include <tuple>
#include <vector>

#include "files/iges/header.h"
#include "files/iges/names.h"

namespace iges {

class Report {
 public:
    enum Direction { Store, Retrieve };
    explicit Report(Direction direction) : m_direction(direction) {}

    void count(Thing thing, int times = 1) { m_things[thing] += times; }
    void countEntity(int type, int form) { ++m_entities[{type, form}]; }
    void skip(Thing thing, Missing why, int times = 1) { m_skippedThings[{thing, why}] += times; }
    void skipEntity(int type, int form, Missing why) { ++m_skippedEntities[{type, form, why}]; }

    std::vector<std::string> messages;  ///< what the user was told
    std::vector<std::string> warnings;  ///< whole paragraphs

    /// Beside the file, in place of the one before. The options are those of a store. False when it can't be written.
    bool write(const Header& header, const std::vector<std::string>& comments, const Options* options,
               int seconds) const;

 private:
    const Direction m_direction;
    std::map<Thing, int> m_things;
    std::map<std::pair<int, int>, int> m_entities;
    std::map<std::pair<Thing, Missing>, int> m_skippedThings;
    std::map<std::tuple<int, int, Missing>, int> m_skippedEntities;
};

/// "a.igs" has its report in "a.vorel2iges", or "a.iges2vorel".
std::string reportName(const std::string& fileName, Report::Direction direction);

}  // namespace iges
