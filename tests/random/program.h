// A program that calls the interface at random, and what has to hold whatever it calls.
#pragma once
#include <gtest/gtest.h>

#include <array>
#include <memory>
#include <random>
#include <string>
#include <vector>

#include "commands/commands.h"
#include "vorel/VoCurve.h"
#include "vorel/VoDagNode.h"
#include "vorel/VoSurface.h"

class Program {
 public:
    using Action = void (*)(Program&);

    explicit Program(unsigned seed);
    ~Program();
    Program(const Program&) = delete;
    Program& operator=(const Program&) = delete;

    /// Makes or changes something in a way that undo takes back.
    void edit() { act(below(8) ? edits : below(3) == 0 ? lookEdits : below(2) ? builtEdits : besides); }
    /// Does something that is for good: meshes, trims, layers, looks, keys, commands, files, stages, scans, references, walks, rebuilt
    /// shapes, and reading through wrappers.
    void actForGood() {
        const size_t kind = below(16);
        act(kind < 9    ? finalActions
            : kind < 12 ? finalLooks
            : kind < 14 ? rebuilds
            : kind < 15 ? walks
                        : besides);
    }

    void lookForGood() { act(finalLooks); }
    /// Draws on surfaces, trims them and takes them apart: what scenes with a history stand on.
    void cut() { act(cuts); }
    /// Gives shapes, and what lies on them, other knots and vertices.
    void rebuild() { act(rebuilds); }
    /// Undoes or redoes a step.
    void travel();

    /// Links hold both ways, programs see what is there, wrappers stand for that or for nothing, and all numbers are numbers.
    void check();
    void forgetAll() { m_nodes.clear(), m_parts.clear(); }

    // ---- What actions work with

    size_t below(size_t count) { return m_random() % count; }
    double number() { return static_cast<double>(below(2000)) / 100 - 10; }
    std::array<double, 3> point() { return {number(), number(), number()}; }
    std::vector<std::array<double, 4>> points(int count);

    /// For scenes that are shown. It goes with the program, or the next one would find other files than when its seed is repeated.
    const std::string& folder() const { return m_folder; }

    /// Take wrappers over, and use them again later. Null is ignored.
    void keep(VoDagNode* node) {
        if (node) m_nodes.emplace_back(node);
    }
    void keepPart(VoObject* part) {
        if (part) m_parts.emplace_back(part);
    }
    /// Put new geometry into the scene.
    void show(VoCurve& curve);
    void show(VoSurface& surface);

    /// Null where there is none of that class.
    template <class Node>
    Node* any(Node* (VoObject::*cast)()) {
        return any(m_nodes, cast);
    }
    template <class Part>
    Part* anyPart(Part* (VoObject::*cast)()) {
        return any(m_parts, cast);
    }
    template <class Part>
    Part* anyPart() {
        for (int attempt = 0; attempt < 8 && !m_parts.empty(); ++attempt) {
            VoObject* wrapper = m_parts[below(m_parts.size())].get();
            if (VoIsValid(wrapper))
                if (auto* found = dynamic_cast<Part*>(wrapper)) return found;
        }
        return nullptr;
    }
    VoDagNode* anyNode() { return any(&VoObject::asDagNodePtr); }
    /// Null also for a curve that moved into a group when its node was instanced.
    std::unique_ptr<VoCurve> anyCurve();
    std::unique_ptr<VoSurface> anySurface();

 private:
    static const std::vector<Action> edits, lookEdits, builtEdits, finalActions, finalLooks, walks, besides,
        cuts, rebuilds;

    void act(const std::vector<Action>& actions);
    void checkNodes();

    template <class Wrapper, class Class>
    Class* any(const std::vector<std::unique_ptr<Wrapper>>& wrappers, Class* (VoObject::*cast)()) {
        for (int attempt = 0; attempt < 4 && !wrappers.empty(); ++attempt) {
            VoObject* wrapper = wrappers[below(wrappers.size())].get();
            if (VoIsValid(wrapper))
                if (Class* found = (wrapper->*cast)()) return found;
        }
        return nullptr;
    }

    std::mt19937 m_random;
    const std::string m_folder;
    std::vector<std::unique_ptr<VoDagNode>> m_nodes;
    std::vector<std::unique_ptr<VoObject>>
        m_parts;  ///< curves, vertices, regions and what else lies on nodes
};

/// Runs a new command, where it can be.
template <class Kind>
void install(std::unique_ptr<Kind> made) {
    MO_Command* command = MO_cmd_add(Kind::kNumber, std::move(made));
    MO_cmd_install(command) ? void(MO_cmd_execute(command)) : MO_cmd_free(&command);
}
