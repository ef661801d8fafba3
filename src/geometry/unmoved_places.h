// Where the vertices of a node would be without the clusters that move them. Clusters keep these places, and who moves the
// geometry moves them too.
#pragma once
#include <array>
#include <cstddef>
#include <vector>

#include "base/linear/fwd.h"

struct Dag_node;

class UnmovedPlaces {
 public:
    /// Takes note of them as they are. Empty, and quickly so, where no cluster is at work.
    explicit UnmovedPlaces(Dag_node* node);

    bool empty() const { return m_all.empty(); }
    bool operator==(const UnmovedPlaces&) const = default;
    void transform(const qxLinear::AffineMatrix& matrix);
    /// Gives the node these ones, and takes its own. Nothing happens when clusters have taken or left vertices since.
    void exchange(Dag_node* node);
    size_t bytes() const { return m_all.capacity() * sizeof(m_all[0]); }

 private:
    std::vector<std::array<double, 4>> m_all;
};

/// Gives the node other ones undoably.
void MO_set_unmoved_places(Dag_node* node, const UnmovedPlaces& places);

/// Gives one vertex of the node another one undoably, and tells of it. False, and no change, where no cluster moves it.
bool MO_set_unmoved_place(Dag_node* node, int kind, void* vertex, const double place[4]);

/// While one lives, whoever writes into unmoved places does so undoably.
class UnmovedPlacesEdit {
 public:
    explicit UnmovedPlacesEdit(Dag_node* node) : m_node(node), m_before(node) {}
    ~UnmovedPlacesEdit();
    UnmovedPlacesEdit(const UnmovedPlacesEdit&) = delete;
    UnmovedPlacesEdit& operator=(const UnmovedPlacesEdit&) = delete;

 private:
    Dag_node* m_node;
    UnmovedPlaces m_before;
};
