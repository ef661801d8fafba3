// The order in which dependents run: a search for the strongly connected parts of the graph of dependents and things. It finishes
// with a part when it has finished with all that follows from it, so its finds are the order from its end.
#include <algorithm>

#include "construction/dependence_things.h"
#include "scene/node.h"
#include "scene/shapes/surface_curves.h"

// Tarjan's search, with stacks of its own instead of recursion. Edges run from a dependent to what
// it makes, and from a thing to its readers and parts. m_way is the path being walked, m_edges
// holds the edges still to follow for all of it, and m_open what was entered but belongs to no
// finished part yet.
class Dependence::Search {
 public:
    explicit Search(Dependence& graph) : m_graph(graph), m_number(nextDependenceNumber()) {}

    // Several starts can share one search: one that was reached before isn't entered again, and
    // the loop ends at once.
    void from(Dependent& start) {
        enter({&start, nullptr});
        while (!m_way.empty()) {
            Step& step = m_way.back();
            if (m_edges.size() > step.edges)
                follow();
            else
                leave();
        }
    }

    /// The youngest first where nothing else decides.
    std::vector<Dependent*> found;

 private:
    struct Vertex {
        Dependent* dependent;
        Thing* thing;
        DependenceMark& mark() const { return dependent ? dependent->m_mark : thing->mark; }
    };
    struct Step {
        Vertex vertex;
        size_t edges;  ///< those of the vertex lie from here on, as far as they aren't followed yet
    };

    void enter(Vertex vertex) {
        DependenceMark& mark = vertex.mark();
        if (mark.search == m_number) return;
        const bool isWanted = vertex.dependent && vertex.dependent->isShown();
        // Open and closed together count what was entered before, so numbers go on rising although
        // closing takes vertices off m_open.
        mark = {m_number, m_open.size() + m_closed, m_open.size() + m_closed, false, isWanted};
        m_open.push_back(vertex);
        m_way.push_back({vertex, m_edges.size()});
        if (vertex.dependent)
            addThingsOf(*vertex.dependent);
        else
            addReadersOf(*vertex.thing);
    }

    void addThingsOf(Dependent& dependent) {
        for (DependenceLink* link = dependent.m_made; link; link = link->m_nextOfDependent)
            m_edges.push_back({nullptr, link->m_thing});
    }
    void addReadersOf(Thing& thing) {
        // Names and Watches give no edges, so they neither order anybody nor close a circle.
        for (const auto role : {DependenceLink::Reads, DependenceLink::ComesBehind})
            for (DependenceLink* link = thing.first[role]; link; link = link->m_nextOfThing)
                if (link->m_dependent.isThere()) m_edges.push_back({&link->m_dependent, nullptr});
        if (thing.kind == DependenceLink::Node) addPartsOf(static_cast<const Dag_node*>(thing.object));
    }
    /// A group can have very many parts that nobody knows. The way up from all that somebody does know is shorter then.
    void addPartsOf(const Dag_node* top) {
        const size_t known = m_edges.size();
        size_t steps = 0;
        std::vector<const Dag_node*> nodes = {top};
        while (!nodes.empty()) {
            const Dag_node* node = nodes.back();
            nodes.pop_back();
            for (auto* curve = DAG_get_curves_on_surface(node); curve; curve = curve->next) addPart(curve);
            for (const Dag_node* child = DAG_get_first_child(node); child; child = DAG_get_next(child)) {
                // The walk stops at a known child, which adds its own parts when it is entered.
                if (!addPart(child)) nodes.push_back(child);
                if (++steps <= 4 * m_graph.m_things.size()) continue;
                // With 10 known things, the 41st child ends the walk down. What it has added goes,
                // since addThingsBelow gathers those things again.
                m_edges.resize(known);
                return addThingsBelow(top);
            }
        }
    }
    void addThingsBelow(const Dag_node* top) {
        std::vector<Thing*> parts;
        for (const auto& [object, thing] : m_graph.m_things)
            if (object != top && isNextBelow(*thing, top)) parts.push_back(thing.get());
        const auto youngest = [](const Thing* thing) {
            uint64_t age = 0;
            for (const DependenceLink* link : thing->first)
                if (link) age = std::max(age, link->m_dependent.age());
            return age;
        };
        // The map has no order to rely on. The edge pushed last is followed first, so the greatest
        // age goes to the end.
        std::ranges::sort(parts, {}, youngest);
        for (Thing* part : parts) m_edges.push_back({nullptr, part});
    }
    /// Nothing else that somebody knows lies between.
    bool isNextBelow(const Thing& thing, const Dag_node* top) const {
        const Dag_node* node = nullptr;
        if (thing.kind == DependenceLink::Node)
            node = DAG_get_parent(static_cast<const Dag_node*>(thing.object));
        if (thing.kind == DependenceLink::Curve)
            node = MO_cos_get_surface_node(static_cast<const MO_Curve_on_Surface*>(thing.object));
        for (; node; node = DAG_get_parent(node)) {
            // A node with the same first child as top counts as top, for they share what is below.
            // This has to come before find: top is a known thing itself and would end the climb
            // with false.
            if (node == top || (node->down && node->down == top->down)) return true;
            if (m_graph.find(node)) return false;
        }
        return false;
    }
    bool addPart(const void* object) {
        Thing* thing = m_graph.find(object);
        if (thing) m_edges.push_back({nullptr, thing});
        return thing;
    }

    void follow() {
        const Vertex next = m_edges.back();
        m_edges.pop_back();
        if (next.mark().search == m_number)
            meet(next);
        else
            enter(next);
    }
    void meet(Vertex other) {
        DependenceMark &mark = m_way.back().vertex.mark(), &met = other.mark();
        mark.isWanted |= met.isWanted;
        // A closed vertex has no way back to this one. Its lower number would wrongly keep this
        // one from closing a part of its own.
        if (!met.isClosed) mark.lowest = std::min(mark.lowest, met.lowest);
    }

    void leave() {
        const Vertex vertex = m_way.back().vertex;
        m_way.pop_back();
        if (vertex.mark().lowest == vertex.mark().number) close(vertex);
        if (!m_way.empty()) meet(vertex);
    }
    /// Nothing leads back behind this vertex: what was entered since then depends on each other in circles.
    void close(Vertex first) {
        const size_t start = found.size();
        const bool isWanted = first.mark().isWanted;
        const uint64_t loop = nextDependenceNumber();
        bool isFirst;
        // Say A makes t, B reads t and makes u, and A reads u. They get the numbers 0 to 3, u
        // meets A, and 0 goes back up as the lowest of all. Only A closes, taking u, B, t and A
        // off m_open; both dependents get the same m_loop and a m_loopSize of 2, as things don't
        // count.
        do {
            const Vertex vertex = m_open.back();
            m_open.pop_back(), ++m_closed;
            vertex.mark().isClosed = true;
            vertex.mark().isWanted = isWanted;
            isFirst = &vertex.mark() == &first.mark();
            if (!vertex.dependent) continue;
            vertex.dependent->m_loop = loop;
            found.push_back(vertex.dependent);
        } while (!isFirst);
        for (size_t i = start; i < found.size(); ++i) found[i]->m_loopSize = found.size() - start;
        // Those that go round come before the others.
        std::sort(found.begin() + static_cast<ptrdiff_t>(start), found.end(), [](Dependent* a, Dependent* b) {
            // Sorted for a list that inOrder turns round: here the youngest come first and those
            // that go round last, so the final order begins with the eldest of those that go
            // round.
            return a->goesRound() == b->goesRound() ? isElder(b, a) : b->goesRound();
        });
    }

    Dependence& m_graph;
    const uint64_t m_number;
    std::vector<Step> m_way;
    std::vector<Vertex> m_edges;
    std::vector<Vertex> m_open;
    size_t m_closed = 0;
};

std::vector<Dependent*> Dependence::inOrder(std::vector<Dependent*> start) {
    Search search(*this);
    // Who is searched first ends up last. Unrelated ages 3 and 7 are found as 7, 3 and returned as
    // 3, 7; if 3 reads what 7 makes, 3 is finished first and the answer is 7, 3.
    std::sort(start.begin(), start.end(), [](Dependent* a, Dependent* b) { return isElder(b, a); });
    for (Dependent* dependent : start) search.from(*dependent);
    std::reverse(search.found.begin(), search.found.end());
    return std::move(search.found);
}

bool Dependence::isWanted(Dependent& dependent) {
    if (dependent.isShown()) return true;
    // The mark outlives the search. One shown follower is enough, as meet passes isWanted back up
    // the way and close gives it to the whole circle.
    Search(*this).from(dependent);
    return dependent.m_mark.isWanted;
}
