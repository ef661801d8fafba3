// When a change made through a wrapper reaches what depends on it. Geometry wrappers keep two flags each: `immediate`,
// true from the start, and `pending`, false: a change waits for the wrapper's updates to be switched on again.
#pragma once
#include <optional>

#include "application/undo.h"
#include "vorel/VoStatusCode.h"

struct Dag_node;

/// Held by an operation of several steps: what depends on the changed model follows when the outermost one ends, and records stay until
/// then.
class ModelEdit {
 public:
    ModelEdit() { ++s_depth; }
    ~ModelEdit();
    ModelEdit(const ModelEdit&) = delete;
    ModelEdit& operator=(const ModelEdit&) = delete;

 private:
    const qxHearthBase::RecordsStay m_stay;
    static int s_depth;
};

/// The same for an edit that no undo takes back: nor does one take back what follows from it. What is still to follow from the step that is
/// open does so before.
class LastingEdit {
 public:
    LastingEdit();
    ~LastingEdit();
    LastingEdit(const LastingEdit&) = delete;
    LastingEdit& operator=(const LastingEdit&) = delete;

 private:
    std::optional<ModelEdit> m_whole;
};

/// What depends on the changed model follows now, or when the program switches updates on again.
void performUpdate();
/// The same where something has gone, if somebody goes on without it.
void performUpdateIfPending();
/// The same as the last line of an operation that has succeeded.
inline VoStatusCode updated() {
    performUpdate();
    return kSuccess;
}
/// After a change that only lets something be seen: what waited for that follows.
void performUpdate(bool immediate, bool& pending);
/// After a change of the node's geometry. Null is ignored, as below.
void performGeometryUpdate(Dag_node* node, bool immediate, bool& pending);
/// After one that no undo takes back.
void performLastingUpdate(Dag_node* node, bool immediate, bool& pending);
/// After a change of its transform.
void performNodeUpdate(Dag_node* node, bool immediate, bool& pending);

// The wrapper's own doUpdates. Switched on, it makes up for what is pending.
void setGeometryDoUpdates(bool& immediate, bool& pending, bool on);
void setNodeDoUpdates(Dag_node* node, bool& immediate, bool& pending, bool on);
