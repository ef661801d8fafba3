// What is made from what. Whoever makes things of the scene from others (a command, a blend curve, a trim) is a Dependent,
// and tells by links what it reads and what it makes. So a change finds those whom it concerns without a look at the others,
// and they run in an order in which nobody comes before what he depends on.
#pragma once
#include <cstdint>
#include <memory>
#include <unordered_map>
#include <unordered_set>
#include <vector>

struct Dag_node;
struct MO_Curve_on_Surface;
struct Dependence;
class DependenceLink;

/// What a search notes on everything that it passes.
struct DependenceMark {
    uint64_t search = 0;
    size_t number = 0, lowest = 0;  ///< of the search; of whatever it can come back to
    bool isClosed = false;
    bool isWanted = false;
};

class Dependent {
 public:
    Dependent();
    virtual ~Dependent();
    Dependent(const Dependent&) = delete;
    Dependent& operator=(const Dependent&) = delete;

    /// What it reads has changed, or what it does with it: it has to run again. What it changes itself while it runs doesn't
    /// count. Undo and redo bring the answer back, with the things that it had made by then.
    void touch();
    /// The same where it is certain that it goes by what has changed: then it follows younger ones in a circle, too.
    void touchForSure();
    bool isStale() const { return m_inputs != m_results; }
    /// Another number with each change of what it reads, and the same again after an undo; no two dependents share one. 0 while it has
    /// missed some of that, in a circle.
    uint64_t inputState() const { return m_missed ? 0 : m_inputs; }
    /// Since it ran last, somebody has touched it for something else than a change of what it reads.
    bool isToldAnew() const { return m_isToldAnew; }
    /// What it makes is as its inputs want it: it needn't run for what has changed until now.
    void settle();
    /// While an undo or redo runs: it comes back to other inputs, and they may have changed past the history.
    void mistrustInputs();
    /// Something that it is linked with has changed past the history since this was made.
    bool hasSeenChangesForGood() const;

    /// Runs it now, stale or not.
    void runNow();
    bool isRunning() const { return m_running != 0; }
    /// It is at work, and what happens is its own doing: no program's message handler came between.
    bool isActing() const;
    /// False while it is out of the scene.
    virtual bool isThere() const { return true; }
    /// Elder ones come first where nothing else decides.
    uint64_t age() const { return m_age; }
    void becomeYoungest();
    /// The same as an edit of its own, which undo takes back.
    void comeLast();
    Dependence& graph() const { return *m_graph; }
    /// For undo commands, which may outlive it: what it points to is null from then on.
    const std::shared_ptr<Dependent*>& handle();
    /// Those that there are know it no more.
    void leaveHistory();
    /// A record that it is linked with is being freed.
    virtual void forget(const void* record) {}
    /// To undo and redo; called once.
    static void listen();
    /// Into another scene, as when one joins the other.
    void moveTo(Dependence& graph);

 protected:
    /// Makes its things anew. It may do anything to the scene, and even end its own life.
    virtual void run() = 0;
    /// For those with very many inputs: which one it is that has changed, always before the touch for it. Undo and redo tell, too.
    /// They mustn't change any links here.
    virtual void inputChanged(const DependenceLink& input) {}
    /// False: it stays as it is for now, however stale. Who changes that calls Dependence::wake.
    virtual bool mayRun() const { return true; }
    /// In a circle it follows the younger ones as well, and the elder ones follow it. Good for what finds its place after a few rounds:
    /// the update ends those that don't.
    virtual bool goesRound() const { return false; }
    /// Somebody sees what it makes. It runs for them, and for those that depend on it.
    virtual bool isShown() const { return true; }
    /// For a run that makes the things of others as well: they needn't run for what their inputs are now.
    void runFor(const std::vector<Dependent*>& others);

 private:
    friend class Dependence;
    friend class DependenceLink;
    friend class DependentStateCommand;
    struct Replays;
    using State = uint64_t Dependent::*;
    void setState(State state, uint64_t number);
    void touchAnew(bool isSure);
    void touchForInput(bool isSure = false);
    void noteChangeForGood();
    void stateChanged();
    bool isElderInLoop(const Dependent& atWork) const;
    void endRun(uint64_t inputs);

    std::shared_ptr<Dependence> m_graph;  ///< of the scene that was current when it was made
    /// Those that tell what it makes stand apart: they are few, and every update asks for them.
    DependenceLink*& linksOf(int role);
    DependenceLink *m_made = nullptr, *m_others = nullptr;
    uint64_t m_age;
    uint64_t m_inputs = m_age;   ///< the state that its inputs are in
    uint64_t m_results = m_age;  ///< the one that its things were made from
    uint64_t m_missed =
        0;  ///< how many the circle had in which it didn't follow a younger one; 0 once it ran again
    uint64_t m_replay = 0;          ///< the last undo or redo that brought one of them back
    uint64_t m_changedForGood = 0;  ///< the newest step when any of this last changed past the history
    std::shared_ptr<Dependent*> m_handle;

    DependenceMark m_mark;
    uint64_t m_loop = 0;      ///< with whom it depends on itself in a circle
    uint64_t m_loopSize = 1;  ///< how many they are
    int m_running = 0;        ///< how often it is at work
    bool m_isToldAnew = true;
    struct Served {
        std::shared_ptr<Dependent*> dependent;
        uint64_t inputs;
    };
    std::vector<Served> m_served;  ///< those for whom it is running
    const Dependent* m_servedBy = nullptr;
    uint64_t m_cycle = 0;                       ///< the last one in which it ran
    int m_runs = 0;                             ///< in that one
    std::vector<Dependent*>* m_list = nullptr;  ///< of the graph, where it waits
    size_t m_place = 0;
    size_t m_planned = SIZE_MAX;  ///< its place in the running update's plan
};

/// That somebody reads or makes a thing, for as long as the object lives.
class DependenceLink {
 public:
    /// Who only names a thing hears when its record is freed, and of nothing else. Who reads a point that lies on a thing comes
    /// behind it, and goes on without it. Some also watch a surface that they read, for what is drawn there, or cut off: thousands may read
    /// one that needn't know.
    enum Role : uint8_t { Reads, Makes, Names, ComesBehind, Watches, kRoleCount };
    /// Who makes a node makes what lies below it, and on it.
    DependenceLink(Dependent& dependent, Role role, const Dag_node* node);
    DependenceLink(Dependent& dependent, Role role, const MO_Curve_on_Surface* curve);
    /// Anything else that has an address.
    DependenceLink(Dependent& dependent, Role role, const void* thing);
    ~DependenceLink();
    DependenceLink(const DependenceLink&) = delete;
    DependenceLink& operator=(const DependenceLink&) = delete;

    bool isWith(const void* thing) const;

 private:
    friend class Dependence;
    friend class Dependent;
    struct Thing;
    enum Kind : uint8_t { Node, Curve, Other };
    DependenceLink(Dependent& dependent, Role role, Kind kind, const void* thing);

    void attach(Dependence& graph, Kind kind, const void* object);
    void detach();

    Dependent& m_dependent;
    Thing* m_thing = nullptr;
    const Role m_role;
    DependenceLink *m_nextOfThing = nullptr, *m_previousOfThing = nullptr;
    DependenceLink *m_nextOfDependent, *m_previousOfDependent = nullptr;
};

/// The links of one scene.
struct Dependence : std::enable_shared_from_this<Dependence> {
    Dependence();
    ~Dependence();
    Dependence(const Dependence&) = delete;
    Dependence& operator=(const Dependence&) = delete;

    /// Those that name the thing itself, each once, the eldest first.
    enum Which { There, WithAbsent };
    std::vector<Dependent*> linkedWith(const void* thing, DependenceLink::Role role,
                                       Which which = There) const;
    /// The only one of them. Null where there are several.
    Dependent* onlyLinkedWith(const void* thing, DependenceLink::Role role) const;
    /// Tells all that read the thing, the absent ones included, and touches them.
    void inputChanged(const void* thing) const;
    /// Whether it names the thing itself.
    static bool areLinked(const Dependent& dependent, const void* thing, DependenceLink::Role role);
    /// These and all that follow from them, each behind what it depends on.
    std::vector<Dependent*> inOrder(std::vector<Dependent*> start);
    /// Somebody sees what it makes, or what is made from that.
    bool isWanted(Dependent& dependent);

    /// Runs what is stale and wanted, in order, until nothing is. Answers how many have run. `cycle` is the number of the
    /// update cycle: nobody runs without end in one.
    unsigned update(uint64_t cycle);

    /// Some that are stale may run now, or are wanted: the next update looks at all of them.
    void wake();
    /// The same for those that the thing depends on, as when it is shown.
    void wakeMakersOf(const void* thing);
    /// The same for the dependent, which has come back into the scene, and for those that it depends on.
    void wake(Dependent& dependent);

 private:
    friend class Dependent;
    friend class DependenceLink;
    using Thing = DependenceLink::Thing;
    class Search;

    Thing* find(const void* object) const;
    void put(Dependent& dependent, std::vector<Dependent*>* list);
    void putToSleep(Dependent& dependent);
    void touchWhoLeftCircles();
    unsigned runPlan(uint64_t cycle);

    std::unordered_map<const void*, std::unique_ptr<Thing>> m_things;
    std::vector<Dependent*> m_waiting;        ///< stale, to be looked at by the next update
    std::vector<Dependent*> m_asleep;         ///< stale, but they may not run, or nobody wants them
    std::vector<Dependent*> m_plan;           ///< what an update still goes through
    std::unordered_set<Dependent*> m_behind;  ///< who missed something in a circle

    const Dependent* m_atWork = nullptr;
    int m_handlersAtWork = 0;  ///< how many message handlers were running when that one began
    bool m_isUpdating = false;
    bool m_isChangedForGood = false;  ///< past the history, since the last update
    uint64_t m_sleepers =
        1;  ///< how many have fallen asleep: what was walked through since then needs no second look
};
