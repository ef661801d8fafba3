#include "base/progress.h"

#include <algorithm>

namespace qxUtil {

namespace {

// An empty loop divides by its length: what is no number counts as nothing done.
double bounded(double fraction) {
    return fraction > 0 ? std::min(fraction, 1.0) : 0;
}

}  // namespace

/// Only forward, so that a late report from a worker or from an earlier share doesn't pull the bar back.
void Progress::Phase::raise(double value) {
    for (Phase* phase = this; phase; phase = phase->parent.get()) {
        double shown = phase->fraction;
        while (shown < value && !phase->fraction.compare_exchange_weak(shown, value)) {
        }
        value = bounded(phase->start + phase->share * value);
    }
}

Progress::Progress() : m_work(std::make_shared<Work>()), m_phase(std::make_shared<Phase>()) {}

void Progress::set(double fraction) {
    fraction = bounded(fraction);
    m_phase->reached = fraction;
    m_phase->fraction = fraction;
    m_phase->raise(fraction);
}

void Progress::advance(double step) {
    m_phase->raise(bounded(m_phase->reached.fetch_add(step) + step));
}

void Progress::subPhase(double share, Progress& child) {
    const double start = bounded(m_phase->reached);
    m_phase->reached = bounded(start + share);
    m_phase->raise(start);

    child.reset();
    child.m_phase->parent = m_phase;
    child.m_phase->start = start;
    child.m_phase->share = m_phase->reached - start;
    if (child.cancelled()) cancel();
    child.m_work = m_work;
}

void Progress::reset() {
    m_phase->parent = nullptr;
    m_phase->reached = 0;
    m_phase->fraction = 0;
}

void Progress::setCaption(std::string caption) {
    std::lock_guard lock(m_work->mutex);
    m_work->caption = std::move(caption);
}

std::string Progress::caption() const {
    std::lock_guard lock(m_work->mutex);
    return m_work->caption;
}

}  // namespace qxUtil
