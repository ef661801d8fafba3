#include "nurbs/records.h"

#include "nurbs/build.h"

namespace {

/// Takes an element out of its ring or list.
template <class Element>
void unlink(Element& element) {
    if (element.next) element.next->prev = element.prev;
    if (element.prev) element.prev->next = element.next;
}

/// The same, and its owner's first element moves on when it was this one.
template <class Element>
void unlink(Element& element, Element*& first) {
    if (first == &element) first = element.next == &element ? nullptr : element.next;
    unlink(element);
}

template <class Element>
void deleteRing(Element* first) {
    while (first) {
        Element* next = first->next == first ? nullptr : first->next;
        delete first;
        first = next;
    }
}

void freeHangers(Hanger*& hangers) {
    if (hangers && zq_node_hooks.freeHangers) zq_node_hooks.freeHangers(hangers);
    hangers = nullptr;
}

void tellOfEnd(zq_ob* trim) {
    if (zq_node_hooks.trimFreed) zq_node_hooks.trimFreed(trim);
}

}  // namespace

zq_curve::~zq_curve() {
    deleteRing(first);
}

zq_crvl::~zq_crvl() {
    for (zq_curve* curve : curves) delete curve;
}

zq_twin& zq_twin::operator=(zq_tedge* other) {
    if (other == m_other) return *this;
    if (m_other) m_other->twin.m_other = nullptr;
    m_other = other;
    if (!other) return *this;
    if (zq_tedge* former = other->twin.m_other) former->twin.m_other = nullptr;
    other->twin.m_other = &m_owner;
    return *this;
}

zq_tedge::~zq_tedge() {
    if (next) tellOfEnd(this);  // one outside any ring is the kernel's own, and nobody has seen it
    if (boundary)
        unlink(*this, boundary->first);
    else
        unlink(*this);
    if (twin && !twin->edge && edge) {  // the space curve may have served both
        std::swap(twin->edge, edge);
        twin->tol3d = tol3d;
        twin->reversed = !reversed;
    }
    twin = nullptr;
    delete pedge;
    delete edge;
    freeHangers(hangers);
}

zq_boundary::~zq_boundary() {
    tellOfEnd(this);
    if (face)
        unlink(*this, face->outer);
    else
        unlink(*this);
    deleteRing(first);
}

zq_face::~zq_face() {
    tellOfEnd(this);
    if (shell)
        unlink(*this, shell->first);
    else
        unlink(*this);
    deleteRing(outer);
    zq_db_srf(&surface);
    freeHangers(hangers);
}

zq_shell::~zq_shell() {
    deleteRing(first);
    freeHangers(hangers);
}
