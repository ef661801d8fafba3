// An IGES file as it stands: what it says of itself, and its entities with their parameters. Nothing in it is trusted.
#pragma once
#include <optional>
#include <string>
#include <vector>

#include "files/iges/header.h"
#include "files/iges/reading/parameters.h"

namespace iges {

struct Entity {
    int type = 0, form = 0;
    int level = 0;  ///< below 0: the entity that has several, by its number
    Ref matrix = Ref::None;
    bool isBlank = false;
    int subordinate = 0;  ///< 1 a part of another entity, 2 a member of a group, 3 both
    int use = 0;
    std::string label;  ///< with its subscript, or the whole name that it stands for
    bool isReadable = false;
    ParameterValues values;
};
/// What entities are for.
enum EntityUse { kGeometry = 0, kAnnotation = 1, kDefinition = 2, kInParameters = 5 };

/// Whether its members know of it, or come in an order, makes no difference here.
inline bool isGroup(const Entity& entity) {
    return entity.type == Group::kind.type &&
           (entity.form == 1 || entity.form == Group::kind.form || entity.form == 14 || entity.form == 15);
}

class File {
 public:
    enum Status {
        Read,
        NotOpened,
        BadStart,      ///< in the sections that tell of the file
        BadDirectory,  ///< entities are missing, or out of order
        CutOff,        ///< it ends before the parameters do
        Empty,
    };
    Status read(const std::string& path);

    Header header;
    std::vector<std::string> remarks;  ///< that it begins with
    std::vector<Entity> entities;
    bool countsAgree = false;  ///< its last line tells what there is
    std::string damage;        ///< for users: how far a damaged one was read

    /// Null for none, and for one that isn't there.
    const Entity* at(Ref ref) const {
        const auto place = static_cast<size_t>(ref);
        return ref >= Ref{0} && place < entities.size() ? &entities[place] : nullptr;
    }
    Ref refOf(const Entity& entity) const { return static_cast<Ref>(&entity - entities.data()); }
    /// The first of its two lines, by which files and messages name it.
    static int numberOf(Ref ref) { return ref == Ref::None ? 0 : 2 * static_cast<int>(ref) + 1; }
    static Ref refAt(int number) {
        return number > 0 && number % 2 ? static_cast<Ref>(number / 2) : Ref::None;
    }

    /// Its parameters, when it is of that type and they can be had. They point into the entity.
    template <class Shape>
    static std::optional<Shape> as(const Entity* entity) {
        if (!entity || entity->type != Shape::kind.type || !entity->isReadable) return {};
        Shape shape;
        ParameterReader reader(entity->values);
        parameters(reader, shape);
        return reader.isGood() ? std::optional(std::move(shape)) : std::nullopt;
    }
    template <class Shape>
    std::optional<Shape> as(Ref ref) const {
        return as<Shape>(at(ref));
    }

 private:
    Status readText(std::string_view text);
};

}  // namespace iges
