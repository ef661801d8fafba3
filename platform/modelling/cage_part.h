// Parts of a cage as plain arrays, for what is worked out from a face and its surroundings.
#pragma once
#include <algorithm>
#include <bit>
#include <span>
#include <unordered_map>
#include <vector>

#include "modelling/limit_pieces.h"
#include "modelling/limit_surface.h"

namespace qxDGA {

/// Numbers that get others in a row: for a part of a cage, whatever the size of the whole.
class Renumbering {
 public:
    explicit Renumbering(size_t expected) : m_slots(std::bit_ceil(2 * expected + 16), {qxGeom::kNone, 0}) {}
    /// False when it was there.
    bool add(int32_t number) {
        Slot* slot = find(number);
        if (slot->number != qxGeom::kNone) return false;
        *slot = {number, 0};
        m_all.push_back(number);
        if (2 * m_all.size() > m_slots.size()) grow();
        return true;
    }
    const std::vector<int32_t>& all() const { return m_all; }
    void sort() {
        std::sort(m_all.begin(), m_all.end());
        for (size_t i = 0; i < m_all.size(); ++i) find(m_all[i])->place = int32_t(i);
    }
    /// After `sort`; kNone for others.
    int32_t operator[](int32_t number) const {
        const Slot* slot = const_cast<Renumbering*>(this)->find(number);
        return slot->number == qxGeom::kNone ? qxGeom::kNone : slot->place;
    }

 private:
    struct Slot {
        int32_t number, place;
    };
    Slot* find(int32_t number) {
        size_t i = size_t(number) * 0x9E3779B97F4A7C15U >> 20;
        while (m_slots[i &= m_slots.size() - 1].number != number && m_slots[i].number != qxGeom::kNone) ++i;
        return &m_slots[i];
    }
    void grow() {
        m_slots.assign(m_slots.size() * 2, {qxGeom::kNone, 0});
        for (const int32_t number : m_all) *find(number) = {number, 0};
    }

    std::vector<Slot> m_slots;
    std::vector<int32_t> m_all;
};

/// The half-edges of a face that are creases whose shapes are given, maybe several of one crease.
std::vector<int32_t> shapedCreasesAt(const qxDGD::SubdivControlCage& cage, int32_t face);

/// Faces with two rings of neighbours. All keep the order that they have in the cage, so that sums come out the same to the last bit.
class PartMaker {
 public:
    PartMaker(const qxDGD::SubdivControlCage& cage, std::span<const int32_t> wanted);
    int32_t place(int32_t face) const { return m_faces[face]; }
    /// In the order of their places. Reflections come behind them, in the same order.
    const std::vector<int32_t>& faces() const { return m_faces.all(); }
    /// Adds what the mirror shows of all faces, if any edge lies on it.
    void reflect(const CageMirror& mirror);
    /// As a face sees a crease that it lies beside, on the left of this half-edge: smooth, and with the other side's row moved.
    void shapeCrease(int32_t beside);

    CagePart part;

 private:
    void partFans(int32_t v);
    int pointAt(int32_t e) const;
    bool isOn(const CageMirror& mirror, int32_t v) const;
    bool endsOn(const CageMirror& mirror, int32_t v) const;
    bool isPlainCrease(int32_t before, int32_t e, bool forward) const;
    void addFace(int32_t f);

    const qxDGD::SubdivControlCage& m_cage;
    Renumbering m_faces, m_vertices;
    std::unordered_map<int32_t, int> m_parted;  ///< half-edges that start at such a point
    std::vector<int32_t> m_shaped;              ///< creases that are done
};

}  // namespace qxDGA
