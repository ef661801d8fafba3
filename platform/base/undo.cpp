#include "base/undo.h"

#include <algorithm>
#include <utility>

namespace qxUndo {

bool Command::doIt() {
    const bool applied = redoIt();
    if (m_group) m_group->add(std::unique_ptr<Command>(this));
    return applied;
}

bool Command::redoIt() {
    const bool applied = apply();
    noteDone();
    return applied;
}

bool Command::undoIt() {
    const bool undone = undo();
    noteUndone();
    return undone;
}

Group::Group(std::string name, Group* parent) : Command(parent, ""), m_name(std::move(name)) { noteDone(); }

// The newest goes first: a record's last command decides who frees it.
Group::~Group() {
    while (!m_commands.empty()) m_commands.pop_back();
}

void Group::add(std::unique_ptr<Command> command) { m_commands.push_back(std::move(command)); }

bool Group::apply() {
    bool applied = true;
    for (auto& command : m_commands) applied &= command->redoIt();
    return applied;
}

bool Group::undo() {
    bool undone = true;
    for (auto command = m_commands.rbegin(); command != m_commands.rend(); ++command) undone &= (*command)->undoIt();
    return undone;
}

size_t Group::getNumBytesUsed() const {
    size_t bytes = sizeof(*this) + m_commands.capacity() * sizeof(m_commands[0]);
    for (auto& command : m_commands) bytes += command->getNumBytesUsed();
    return bytes;
}

Manager::~Manager() { clear(); }

Group* Manager::openGroup(const char* name) {
    if (m_running) return nullptr;
    if (!m_open) {
        m_outermost = std::make_unique<Group>(name);
        return m_open = m_outermost.get();
    }
    auto nested = std::make_unique<Group>(name, m_open);
    Group* group = nested.get();
    m_open->add(std::move(nested));
    m_openParents.push_back(m_open);
    return m_open = group;
}

void Manager::closeGroup() {
    if (!m_open || m_running) return;
    if (!m_openParents.empty()) {
        m_open = m_openParents.back();
        m_openParents.pop_back();
        return;
    }
    m_open = nullptr;
    std::unique_ptr<Group> closed = std::move(m_outermost);
    if (std::exchange(m_unrecorded, false)) {
        closed.reset();
        clear();
        return;
    }
    if (closed->isEmpty()) return;

    while (!m_undone.empty()) m_undone.pop_back();
    m_done.push_back(std::move(closed));
    m_bytes += m_done.back()->getNumBytesUsed();
    trim();
}

bool Manager::undo() {
    if (!canUndo()) return false;
    undoCalled.send(false);
    m_running = true;
    const bool undone = m_done.back()->undoIt();
    m_running = false;
    m_undone.push_back(std::move(m_done.back()));
    m_done.pop_back();
    undoCalled.send(true);
    return undone;
}

bool Manager::redo() {
    if (!canRedo()) return false;
    redoCalled.send(false);
    m_running = true;
    const bool redone = m_undone.back()->redoIt();
    m_running = false;
    m_done.push_back(std::move(m_undone.back()));
    m_undone.pop_back();
    redoCalled.send(true);
    return redone;
}

void Manager::noteUnrecordedChange() {
    if (m_running) return;
    if (m_open)
        m_unrecorded = true;
    else
        clear();
}

void Manager::clear() {
    // Undone groups are the newest part of the history.
    while (!m_undone.empty()) m_undone.erase(m_undone.begin());
    while (!m_done.empty()) m_done.pop_back();
    m_bytes = 0;
}

void Manager::setByteLimit(size_t bytes) {
    m_byteLimit = bytes;
    trim();
}

void Manager::trim() {
    if (!m_byteLimit) return;
    size_t dropped = 0;
    while (m_bytes > m_byteLimit && dropped + 1 < m_done.size()) {
        m_bytes -= std::min(m_bytes, m_done[dropped]->getNumBytesUsed());
        m_done[dropped++].reset();
    }
    m_done.erase(m_done.begin(), m_done.begin() + static_cast<std::ptrdiff_t>(dropped));
}

// Lives as long as the process: commands must not free records while static objects are being destroyed.
Manager* getInstalledManager() {
    static Manager* manager = new Manager;
    return manager;
}

}  // namespace qxUndo
