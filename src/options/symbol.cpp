#include "options/symbol.h"

#include <algorithm>
#include <set>
#include <vector>

#include "options/table.h"

/// A symbol's place in the web of links. It outlives the symbol while a walk still holds it.
struct TuiSymbol::Connections : std::enable_shared_from_this<Connections> {
    explicit Connections(TuiSymbol* symbol) : owner(symbol) {}

    /// Every node that links lead to, this one excepted, in a fixed order.
    std::vector<std::shared_ptr<Connections>> reachable() {
        std::vector<std::shared_ptr<Connections>> found{shared_from_this()};
        std::set<Connections*> seen{this};
        for (size_t i = 0; i < found.size(); ++i)
            for (auto& neighbour : std::vector(found[i]->links.begin(), found[i]->links.end()))
                if (seen.insert(neighbour.get()).second) found.push_back(neighbour);
        found.erase(found.begin());
        return found;
    }

    TuiSymbol* owner;  // null once the symbol is gone
    std::set<std::shared_ptr<Connections>> links;
    Walk* walk = nullptr;
};

/// One propagation under way.
struct TuiSymbol::Walk {
    std::shared_ptr<Connections> restart;  // a listener changed this one
    bool linksChanged = false;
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
    if (Walk* walk = m_connections->walk) walk->linksChanged = true;
}

void TuiSymbol::unlink(TuiSymbol& other) {
    if (!isLinkedTo(other)) return;
    if (Walk* walk = m_connections->walk) walk->linksChanged = true;
    m_connections->links.erase(other.m_connections);
    other.m_connections->links.erase(m_connections);
    for (TuiSymbol* symbol : {this, &other})
        if (symbol->m_connections->links.empty() && !symbol->m_connections->walk)
            symbol->m_connections.reset();
}

void TuiSymbol::unlinkAll() {
    if (!m_connections) return;
    if (Walk* walk = m_connections->walk) walk->linksChanged = true;
    for (auto& neighbour : m_connections->links) neighbour->links.erase(m_connections);
    m_connections->links.clear();
}

bool TuiSymbol::isLinkedTo(const TuiSymbol& other) const {
    return m_connections && other.m_connections && m_connections->links.count(other.m_connections) != 0;
}

bool TuiSymbol::isConnectedTo(const TuiSymbol& other) const {
    if (!m_connections || !other.m_connections) return false;
    const auto reachable = m_connections->reachable();
    return std::find(reachable.begin(), reachable.end(), other.m_connections) != reachable.end();
}

void TuiSymbol::propagate(bool flag, bool emit) {
    if (!m_connections) return;
    if (m_connections->walk) {
        m_connections->walk->restart = m_connections;
        return;
    }

    std::shared_ptr<Connections> source = m_connections;
    while (source && source->owner) {
        Walk walk;
        const auto reached = source->reachable();
        auto claim = [&](Connections& node, Walk* from, Walk* to) {
            if (node.walk == from) node.walk = to;
        };
        claim(*source, nullptr, &walk);
        for (auto& node : reached) claim(*node, nullptr, &walk);

        std::set<Connections*> stillLinked;
        for (auto& node : reached) {
            if (walk.linksChanged) {
                stillLinked.clear();
                for (auto& linked : source->reachable()) stillLinked.insert(linked.get());
            }
            const bool left = walk.linksChanged && !stillLinked.count(node.get());
            TuiSymbol* symbol = node->owner;
            if (left || !symbol || (symbol->isLocked() && symbol->locksAgainstLinks())) continue;
            symbol->takeLinkedValue(*source->owner);
            if (emit) symbol->modified.send(symbol, flag);
            if (walk.restart || !source->owner) break;
        }

        claim(*source, &walk, nullptr);
        for (auto& node : reached) claim(*node, &walk, nullptr);
        source = walk.restart;
        flag = false;
        emit = true;
    }
}
