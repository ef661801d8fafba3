// Walks the rings of kernel records: faces of a surface or shell, boundaries of a face, edges of a boundary.
#pragma once
#include <vector>

/// Visits every member once, beginning with the one given; null is an empty ring. A ring that is open at its end is
/// walked up to there. `visit` leaves the links alone.
template <class Member, class Visit>
void zq_for_ring(Member* first, Visit visit) {
    Member* member = first;
    while (member) {
        visit(member);
        member = member->next;
        if (member == first) return;
    }
}

/// For work that changes the links, or the ring.
template <class Member>
std::vector<Member*> zq_ring_members(Member* first) {
    std::vector<Member*> members;
    zq_for_ring(first, [&](Member* member) { members.push_back(member); });
    return members;
}

/// Every trim edge of a face, one boundary after the other.
template <class Face, class Visit>
void zq_for_face_edges(Face* face, Visit visit) {
    zq_for_ring(face->outer, [&](auto* boundary) { zq_for_ring(boundary->first, visit); });
}
/// The same for all faces of a ring.
template <class Face, class Visit>
void zq_for_ring_edges(Face* faces, Visit visit) {
    zq_for_ring(faces, [&](auto* face) { zq_for_face_edges(face, visit); });
}

/// The first member for which the test holds, null when it holds for none.
template <class Member, class Test>
Member* zq_find_in_ring(Member* first, Test test) {
    Member* member = first;
    while (member && !test(member)) {
        member = member->next;
        if (member == first) return nullptr;
    }
    return member;
}

template <class Member>
int zq_ring_length(const Member* first) {
    int length = 0;
    zq_for_ring(first, [&](const Member*) { ++length; });
    return length;
}

/// Takes the member out of its ring and leaves it a ring of its own.
template <class Member>
void zq_leave_ring(Member* member) {
    if (member->prev) member->prev->next = member->next;
    if (member->next) member->next->prev = member->prev;
    member->next = member->prev = member;
}

/// Appends a member that stands alone to a ring; the first one makes the ring.
template <class Member>
void zq_join_ring(Member*& first, Member* member) {
    if (!first) {
        first = member->next = member->prev = member;
        return;
    }
    Member* last = first->prev;
    if (!last || last->next != first)  // open at its end
        for (last = first; last->next && last->next != first;) last = last->next;
    last->next = member;
    member->prev = last;
    member->next = first;
    first->prev = member;
}

/// Takes the members out one by one: `take` owns what it gets.
template <class Member, class Take>
void zq_empty_ring(Member*& first, Take take) {
    while (Member* member = first) {
        first = member->next == member ? nullptr : member->next;
        zq_leave_ring(member);
        take(member);
    }
}
