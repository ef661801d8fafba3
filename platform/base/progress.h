// How far long work has come, what it is doing, and whether the user wants it stopped.
#pragma once
#include <atomic>
#include <memory>
#include <mutex>
#include <string>

namespace qxUtil {

/// One phase of a piece of work, from 0 to 1. Phases nest, and all phases of a work share its caption and its
/// abort request. `subPhase` and `reset` belong to the thread that leads the work; the rest may be called
/// from any.
class Progress {
 public:
    Progress();
    Progress(const Progress&) = delete;
    Progress& operator=(const Progress&) = delete;

    /// The part of this phase that is done. Values outside 0 to 1 are taken as the nearer end.
    void set(double fraction);
    /// The same, counted from where it stands: what the workers of a loop call for each item.
    void advance(double step);
    double fraction() const { return m_phase->fraction; }

    /// Gives the next `share` of this phase, or what is left of it, to `child`: while the child goes from 0
    /// to 1, this phase covers the share. What comes next begins where the share ends, however far the child
    /// came.
    void subPhase(double share, Progress& child);
    /// Back to 0, to serve as another phase. What the phase above has reached stays.
    void reset();

    void setCaption(std::string caption);
    std::string caption() const;

    /// Asks the whole work to stop. It stays asked.
    void cancel() { m_work->cancelled.store(true, std::memory_order_relaxed); }
    /// Cheap enough for inner loops.
    bool cancelled() const { return m_work->cancelled.load(std::memory_order_relaxed); }

 private:
    struct Work {
        std::atomic<bool> cancelled{false};
        std::mutex mutex;
        std::string caption;
    };
    /// Shared, so that a child may outlive the phase it reports to.
    struct Phase {
        void raise(double value);

        std::atomic<double> fraction{0};
        std::atomic<double> reached{0};  // without the share that a child is working on
        std::shared_ptr<Phase> parent;
        double start = 0;  // of the share, in the parent's scale
        double share = 0;
    };

    std::shared_ptr<Work> m_work;
    std::shared_ptr<Phase> m_phase;
};

}  // namespace qxUtil
