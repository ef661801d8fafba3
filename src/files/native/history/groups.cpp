// Groups of adjacent objects, with the commands that hold them. They number their vertices anew.
#include "bodies/soft_modification.h"
#include "construction/adjacent_groups.h"
#include "files/native/history/paths.h"

namespace qxDMD {

void AdjacentSubdivGroup::write(ioWriteContext& io) const {
    io(uint64_t(m_members.size()));
    for (const DagNodeInstance& member : m_members) {
        // The reader takes the node and the path apart in this order, and both even for a member
        // that it leaves out.
        io.writeReference(member.node());
        writePath(io, member.path());
    }
}
void AdjacentSubdivGroup::read(ioReadContext& io) {
    // Members that the file doesn't have are passed over, and the others close up: of three with
    // the second one missing, the first and the third are added. The path is read before the node
    // is tested, so that the next member starts at the right place.
    for (size_t count = io.getCount(); count > 0; --count) {
        auto* node = io.getReference<Dag_node>();
        if (const auto path = readPath(io); path && node)
            add(DagNodeInstance(node, path->nodes.empty() ? nullptr : &*path));
    }
}

// Where a member's vertices start isn't written, as reading works it out again from the counts.
void AdjacentObjectGroup::write(ioWriteContext& io) const {
    io(static_cast<uint64_t>(m_rows.size()));
    for (const Row& row : m_rows) {
        io(static_cast<uint64_t>(row.size()));
        for (const Member& member : row) {
            io.writeReference(member.object.node());
            writePath(io, member.object.path());
            io(member.swapped, member.flipU, member.flipV);
        }
    }
}

/// Empty where the file doesn't have all members, or has no grid.
void AdjacentObjectGroup::read(ioReadContext& io) {
    clear();
    // Once false it stays so, but reading goes on to the end, to keep in step with the stream.
    bool isWhole = true;
    for (size_t rows = io.getCount(); rows > 0; --rows) {
        Row& row = m_rows.emplace_back();
        for (size_t count = io.getCount(); count > 0; --count) {
            auto* node = io.getReference<Dag_node>();
            const auto path = readPath(io);
            isWhole = isWhole && path && mayBeMember(node);
            Member& member = row.emplace_back();
            // The path may be looked into here because isWhole includes that there is one.
            if (isWhole) member.object = DagNodeInstance(node, path->nodes.empty() ? nullptr : &*path);
            io(member.swapped, member.flipU, member.flipV);
        }
        // Each row is measured against the first one, which is there by now, be it this row
        // itself.
        isWhole = isWhole && !row.empty() && row.size() == m_rows.front().size();
    }
    if (!isWhole || !io.isGood()) return clear();

    // A member starts on the last vertex of the one before, hence the count less one. With 5 and 4
    // vertices along u, the first starts at 0, the second at 4, and a third would at 7. The step
    // along v is taken from the row's first member.
    Index next;
    for (Row& row : m_rows) {
        next.u = 0;
        for (Member& member : row) {
            member.first = next;
            enter(member);
            next.u += countsOf(member).u - 1;
        }
        next.v += countsOf(row.front()).v - 1;
    }
}

}  // namespace qxDMD
