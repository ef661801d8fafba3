// Links between symbols: how a changed value reaches everyone who is to hold the same.
#include <algorithm>
#include <set>
#include <vector>

#include "options/symbol.h"

/// A value on its way through a web of linked symbols. Those it has reached hold on to it.
struct TuiSymbol::Wave {
    std::unique_ptr<TuiSymbol> value;  // as it set out: a listener may change the symbol it came from
    bool flag, emit;
    unsigned long number;  // a newer wave passes over an older one, never the other way
};

/// A symbol's place in the web. It outlives the symbol while a wave is under way.
struct TuiSymbol::Connections {
    using Node = std::shared_ptr<Connections>;

    TuiSymbol* owner;  // alive for as long as there are links
    std::set<Node> links;
    std::shared_ptr<Wave> wave;  // the last that came here
};

/// The waves under way. Listeners start further ones, which run first; the older ones then go on where they still can.
class TuiSymbol::Waves {
    using Node = Connections::Node;

 public:
    static void start(const Node& source, bool flag, bool emit) {
        source->wave.reset(new Wave{source->owner->clone(), flag, emit, ++s_lastNumber});
        running().push_back({source->wave, {source}, {}, 0});
        ++s_edits;
    }

    /// Starts a wave and runs it to its end, with those that listeners start meanwhile.
    static void run(const Node& source, bool flag, bool emit) {
        const Outer outer;
        start(source, flag, emit);
        while (running().size() > outer.count) {
            if (const Node node = running().back().next())
                node->owner->takeWave(*node->wave);
            else
                running().pop_back();
        }
    }

    /// Whether a wave is on its way through the node's web.
    static bool pass(const Node& node) {
        if (running().empty()) return false;
        const std::set<Node> web = webOf(node);
        return std::ranges::any_of(running(), [&](const Running& wave) {
            return std::ranges::any_of(wave.reached, [&](const Node& each) { return web.contains(each); });
        });
    }

    /// Links have changed. What is under way reaches what has been joined, whatever came there before.
    static void noteLinks() {
        for (Running& each : running()) each.wave->number = ++s_lastNumber;
        ++s_edits;
    }

    static std::set<Node> webOf(const Node& node) {
        std::set<Node> web{node};
        collect(
            node, web, [](const Node&) { return true; }, [](const Node&) {});
        return web;
    }

 private:
    /// The waves that were there before. A listener that throws leaves no others behind.
    struct Outer {
        const size_t count = running().size();
        ~Outer() { running().erase(running().begin() + long(count), running().end()); }
    };

    struct Running {
        std::shared_ptr<Wave> wave;
        std::set<Node> reached;
        std::vector<Node> ahead;  // the next one last
        unsigned long seenEdits;

        Node next() {
            if (seenEdits != s_edits) lookAhead();
            if (ahead.empty()) return nullptr;
            const Node node = ahead.back();
            ahead.pop_back();
            reached.insert(node);
            node->wave = wave;
            return node;
        }
        void lookAhead() {
            seenEdits = s_edits;
            ahead.clear();
            std::erase_if(reached, [&](const Node& node) { return node->wave != wave; });
            std::set<Node> seen = reached;
            for (const Node& start : reached)
                collect(
                    start, seen,
                    [&](const Node& node) { return !node->wave || node->wave->number < wave->number; },
                    [&](const Node& node) { ahead.push_back(node); });
            std::ranges::reverse(ahead);
        }
    };

    /// Finds what links lead to, each node after those behind it, as far as `isOpen` lets it.
    template <class IsOpen, class Found>
    static void collect(const Node& start, std::set<Node>& seen, IsOpen isOpen, Found found) {
        struct Step {
            Node node;
            std::set<Node>::iterator next;
        };
        std::vector<Step> way{{start, start->links.begin()}};
        while (!way.empty()) {
            auto& [node, next] = way.back();
            if (next == node->links.end()) {
                if (node != start) found(node);
                way.pop_back();
            } else if (const Node& linked = *next++; isOpen(linked) && seen.insert(linked).second) {
                way.push_back({linked, linked->links.begin()});
            }
        }
    }

    /// Lives as long as the process: static symbols unlink themselves while it ends.
    static std::vector<Running>& running() {
        static auto* const waves = new std::vector<Running>;
        return *waves;
    }
    static inline unsigned long s_lastNumber = 0;
    static inline unsigned long s_edits = 0;  // of links and waves: what was ahead may no longer be
};

void TuiSymbol::link(TuiSymbol& other) {
    if (&other == this) return;
    assign(&other);
    copyRange(&other);
    propagate(false, false);
    for (TuiSymbol* symbol : {this, &other})
        if (!symbol->m_connections) symbol->m_connections.reset(new Connections{symbol, {}, {}});
    m_connections->links.insert(other.m_connections);
    other.m_connections->links.insert(m_connections);
    Waves::noteLinks();
}

void TuiSymbol::unlink(TuiSymbol& other) {
    if (!isLinkedTo(other)) return;
    m_connections->links.erase(other.m_connections);
    other.m_connections->links.erase(m_connections);
    for (TuiSymbol* symbol : {this, &other})
        if (symbol->m_connections->links.empty()) symbol->m_connections.reset();
    Waves::noteLinks();
}

void TuiSymbol::unlinkAll() {
    if (!m_connections) return;
    for (auto& neighbour : m_connections->links) neighbour->links.erase(m_connections);
    m_connections->links.clear();
    Waves::noteLinks();
}

bool TuiSymbol::isLinkedTo(const TuiSymbol& other) const {
    return m_connections && other.m_connections && m_connections->links.count(other.m_connections) != 0;
}

bool TuiSymbol::isConnectedTo(const TuiSymbol& other) const {
    return m_connections && other.m_connections && &other != this &&
           Waves::webOf(m_connections).contains(other.m_connections);
}

void TuiSymbol::propagate(bool flag, bool emit) {
    if (!m_connections) return;
    if (!Waves::pass(m_connections)) return Waves::run(m_connections, flag, emit);
    // A listener of the wave that passes speaks. Its turn comes when it has returned, if it has a new value at all.
    const Wave* last = m_connections->wave.get();
    if (!last || compare(*last->value) != 0) Waves::start(m_connections, false, true);
}

void TuiSymbol::takeWave(const Wave& wave) {
    if (isLocked() && locksAgainstLinks()) return;
    takeLinkedValue(*wave.value);
    if (wave.emit) modified.send(this, wave.flag);
}
