#include "options/symbol.h"

#include <algorithm>
#include <set>
#include <vector>

#include "options/table.h"

/// A symbol's place in the web of links. It outlives the symbol while a walk still holds it.
struct TuiSymbol::Connections : std::enable_shared_from_this<Connections> {
    using Nodes = std::vector<std::shared_ptr<Connections>>;

    explicit Connections(TuiSymbol* symbol) : owner(symbol) {}
    Nodes reachable();

    TuiSymbol* owner;  // null once the symbol is gone
    std::set<std::shared_ptr<Connections>> links;
};

/// Every node that links lead to, this one excepted, each after those behind it.
TuiSymbol::Connections::Nodes TuiSymbol::Connections::reachable() {
    struct Step {
        Connections* node;
        std::set<std::shared_ptr<Connections>>::iterator next;
    };
    Nodes found;
    std::set<Connections*> seen{this};
    std::vector<Step> way{{this, links.begin()}};
    while (!way.empty()) {
        auto& [node, next] = way.back();
        if (next == node->links.end()) {
            if (node != this) found.push_back(node->shared_from_this());
            way.pop_back();
        } else if (Connections* linked = (next++)->get(); seen.insert(linked).second) {
            way.push_back({linked, linked->links.begin()});
        }
    }
    return found;
}

namespace {
/// Tells walks under way that the web is no longer what they have seen.
constinit unsigned linkEdits = 0;
}  // namespace

/// A value on its way to every symbol of the web. A listener it meets may start another walk inside it.
class TuiSymbol::Walk {
 public:
    explicit Walk(std::shared_ptr<Connections> source)
        : m_source(std::move(source)),
          m_value(m_source->owner->clone()),
          m_outer(std::exchange(s_newest, this)) {
        lookAhead();
    }
    ~Walk() { s_newest = m_outer; }
    Walk(const Walk&) = delete;
    Walk& operator=(const Walk&) = delete;

    /// The walk that passes through the node's web; null when none does.
    static Walk* through(const std::shared_ptr<Connections>& node) {
        Walk* walk = s_newest;
        while (walk && !walk->reaches(node)) walk = walk->m_outer;
        return walk;
    }

    /// The next symbol that waits for the value; null at the end of the walk.
    TuiSymbol* next() {
        if (restart || !m_source->owner) return nullptr;
        if (m_seenEdits != linkEdits) lookAhead();
        while (!m_ahead.empty()) {
            const auto [node, isNew] = m_written.insert(m_ahead.back());
            m_ahead.pop_back();
            if (isNew && (*node)->owner) return (*node)->owner;
        }
        return nullptr;
    }

    /// As it was when the walk began: a listener may change the source.
    const TuiSymbol& value() const { return *m_value; }

    std::shared_ptr<Connections> restart;  ///< a listener gave this one another value

 private:
    bool reaches(const std::shared_ptr<Connections>& node) const {
        return node == m_source || std::ranges::count(m_source->reachable(), node);
    }
    void lookAhead() {
        m_seenEdits = linkEdits;
        m_ahead = m_source->reachable();
        std::ranges::reverse(m_ahead);
    }

    static inline constinit Walk* s_newest = nullptr;

    std::shared_ptr<Connections> m_source;
    std::unique_ptr<TuiSymbol> m_value;
    Walk* m_outer;
    Connections::Nodes m_ahead;  // the next one last
    std::set<std::shared_ptr<Connections>> m_written;
    unsigned m_seenEdits = 0;
};

TuiSymbol::~TuiSymbol() {
    unlinkAll();
    if (m_connections) m_connections->owner = nullptr;
    m_table = nullptr;
    deleted.send(this);
}

void TuiSymbol::setName(const char* name) {
    if (name) m_name = name;
}

void TuiSymbol::listIn(TuiSymbolTable* table) {
    if (table) table->addSymbol(this, false);
}

std::unique_ptr<TuiSymbol> TuiSymbol::linkedClone() {
    std::unique_ptr<TuiSymbol> copy = clone();
    copy->link(*this);
    return copy;
}

void TuiSymbol::valueChanged(bool flag, bool localOnly) {
    if (isLocked()) return;
    if (localOnly)
        modified.send(this, flag);
    else
        propagate(flag, true);
}

TuiSymbol::Connections& TuiSymbol::connections() {
    if (!m_connections) m_connections = std::make_shared<Connections>(this);
    return *m_connections;
}

void TuiSymbol::link(TuiSymbol& other) {
    if (&other == this) return;
    assign(&other);
    copyRange(&other);
    propagate(false, false);
    connections().links.insert(other.connections().shared_from_this());
    other.connections().links.insert(m_connections);
    ++linkEdits;
}

void TuiSymbol::unlink(TuiSymbol& other) {
    if (!isLinkedTo(other)) return;
    m_connections->links.erase(other.m_connections);
    other.m_connections->links.erase(m_connections);
    ++linkEdits;
    for (TuiSymbol* symbol : {this, &other})
        if (symbol->m_connections->links.empty()) symbol->m_connections.reset();
}

void TuiSymbol::unlinkAll() {
    if (!m_connections) return;
    for (auto& neighbour : m_connections->links) neighbour->links.erase(m_connections);
    m_connections->links.clear();
    ++linkEdits;
}

bool TuiSymbol::isLinkedTo(const TuiSymbol& other) const {
    return m_connections && other.m_connections && m_connections->links.count(other.m_connections) != 0;
}

bool TuiSymbol::isConnectedTo(const TuiSymbol& other) const {
    return m_connections && other.m_connections &&
           std::ranges::count(m_connections->reachable(), other.m_connections);
}

void TuiSymbol::propagate(bool flag, bool emit) {
    if (!m_connections) return;
    if (Walk* walk = Walk::through(m_connections)) {
        // What is only announced again is on its way already.
        if (compare(walk->value()) != 0) walk->restart = m_connections;
        return;
    }
    for (std::shared_ptr<Connections> source = m_connections; source && source->owner;) {
        Walk walk(source);
        while (TuiSymbol* symbol = walk.next()) {
            if (symbol->isLocked() && symbol->locksAgainstLinks()) continue;
            symbol->takeLinkedValue(walk.value());
            if (emit) symbol->modified.send(symbol, flag);
        }
        source = walk.restart;
        flag = false;
        emit = true;
    }
}
