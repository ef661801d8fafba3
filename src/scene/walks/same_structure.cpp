/*
 * Walks two branches in step, comparing the types of each pair of nodes, and answers whether both
 * run out together. A difference in depth ends the walk, while a difference in type only settles
 * the answer, so that the dump can show further ones. The environment is asked once for each
 * comparison.
 */
#include "scene/walks/same_structure.h"

#include <cstdio>
#include <memory>
#include <string>

#include "base/os/system.h"
#include "base/report.h"
#include "scene/flags.h"
#include "scene/walks/walkers.h"

namespace {

/// For who looks for the place where branches differ.
class Dump {
 public:
    Dump() : m_isWanted(qxOS::GetEnv("VOREL_WANT_DAG_MATCHING_DUMP")) {
        std::string name;
        if (!m_isWanted || !qxOS::GetEnv("VOREL_WANT_DAG_MATCHING_DUMP_LOG", name) || name.empty()) return;
        m_log.reset(std::fopen(name.c_str(), "a"));
        if (!m_log) rptError("Error: unable to open %s\n", name.c_str());
    }

    void pair(const DagWalker& first, const DagWalker& second, const std::string& what = "") const {
        if (!m_isWanted) return;
        std::string line;
        // Four dots for each level of the deeper walk: depths 1 and 2 give eight. A walk at its
        // end has depth -1, so the other one decides.
        for (int i = std::max(first.depth(), second.depth()); i > 0; --i) line += "....";
        const auto nameOf = [](const DagWalker& at) { return at.notAtEnd() ? at.current()->name : "NULL"; };
        line += nameOf(first) + "-------------" + nameOf(second) + "   " + what + "\n";
        m_log ? void(std::fputs(line.c_str(), m_log.get())) : qxUtilPrint("%s", line.c_str());
    }

 private:
    struct Close {
        void operator()(std::FILE* file) const { std::fclose(file); }
    };
    const bool m_isWanted;
    std::unique_ptr<std::FILE, Close> m_log;
};

}  // namespace

bool DU_dag_matching(Dag_node* first, Dag_node* second) {
    const Dump dump;
    bool areAlike = true;
    DagWalker a(first), b(second);
    for (; a.notAtEnd() && b.notAtEnd() && a.depth() == b.depth(); a.next(), b.next()) {
        dump.pair(a, b);
        const uint32_t type = DAG_get_type(a.current()), other = DAG_get_type(b.current());
        if (type != other) {
            dump.pair(a, b,
                      "FAIL: Node type miss-match " + std::to_string(type) + " vs " + std::to_string(other));
            areAlike = false;
            // Both have to pass by what lies below, or unlike contents could bring the depths
            // apart and end the comparison early.
            a.prune(), b.prune();
        } else if (DAG_get_joint(a.current()) != DAG_get_joint(b.current())) {
            dump.pair(a, b, "FAIL: Node Joint miss-match");  // they stand for each other all the same
        }
    }
    // Two null roots come here at once and count as alike.
    if (!a.notAtEnd() && !b.notAtEnd()) return areAlike;
    dump.pair(a, b, "FAIL: Missing node");
    return false;
}
