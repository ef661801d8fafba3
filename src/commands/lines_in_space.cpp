/*
 * Keeps the commands that read a set of curve pieces in step when the number of pieces changes.
 * The constructor collects the readers that have every piece of each line they touch, and so has
 * to run while the pieces are still as the last run left them. Afterwards keepTo() takes out the
 * picks of pieces behind a count, and goOnAlong() adds those that a line has gained. Which pieces
 * form one line is found out by chaining their contacts.
 */
#include "commands/lines_in_space.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "commands/commands.h"
#include "commands/history.h"
#include "commands/picked_lines.h"
#include "commands/trim/absent.h"
#include "construction/contacts/contact_chain.h"
#include "scene/shapes/geometry.h"

namespace {

using Pieces = std::vector<Output<Dag_node*>>;
using Nodes = std::vector<Dag_node*>;

// Only picks that are free curves count; another kind of contact with the same node is passed
// over.
std::optional<size_t> find(const PickedLine& line, const Dag_node* piece) {
    for (size_t i = 0; i < line.size(); ++i)
        if (line[i].isFreeCurve() && line[i].node() == piece) return i;
    return std::nullopt;
}

/// Those that join, in their order.
std::vector<Nodes> linesOf(const Pieces& pieces) {
    // Null and absent pieces, and those without a spline, are left out here, so no reader is said
    // to lack one of them.
    std::vector<Input<MoContact>> there;
    for (Dag_node* piece : pieces)
        if (piece && !MO_is_absent(piece) && DAG_get_zq_spline(piece))
            there.emplace_back(MoContact(DagNodeInstance(piece)));
    std::vector<Nodes> lines;
    for (const MoMultiContact& chain : MO_contact_chains(there)) {
        Nodes& line = lines.emplace_back();
        for (size_t i = 0; i < chain.count(); ++i) line.push_back(chain[i].node());
    }
    return lines;
}

bool lacksAny(const PickedLine& picked, const std::vector<Nodes>& lines) {
    // Having two of three pieces is a choice; having none or all three isn't.
    return std::ranges::any_of(lines, [&](const Nodes& line) {
        const auto count =
            std::ranges::count_if(line, [&](const Dag_node* its) { return find(picked, its).has_value(); });
        return count > 0 && count < std::ssize(line);
    });
}

}  // namespace

ReadersOfLines::ReadersOfLines(const Pieces& pieces) {
    for (Dag_node* piece : pieces)
        for (MO_Command* reader : MO_cmd_users(piece, NodeUse::Read))
            if (MO_cmd_is_history_type(reader) && std::ranges::find(m_readers, reader) == m_readers.end())
                m_readers.push_back(reader);
    if (m_readers.empty()) return;
    const std::vector<Nodes> lines = linesOf(pieces);
    // A reader that goes along no line is dropped, and one incomplete line is enough to drop it
    // for all its lines.
    std::erase_if(m_readers, [&](const MO_Command* reader) {
        bool isAlong = false, isChoice = false;
        MO_each_picked_line(*reader->object, [&](const PickedLine& line) {
            isAlong = true, isChoice |= lacksAny(line, lines);
        });
        return !isAlong || isChoice;
    });
}

void ReadersOfLines::keepTo(size_t count, const Pieces& pieces) const {
    if (pieces.size() <= count) return;
    const auto end = pieces.begin() + ptrdiff_t(count);
    for (MO_Command* reader : m_readers)
        MO_cmd_edit(reader, [&](BaseCommand& object) {
            bool isAny = false;
            MO_each_picked_line(object, [&](const PickedLine& line) {
                const auto isPicked = [&](Dag_node* its) { return its && find(line, its); };
                // With two of four pieces kept, a line that picked only the last two stays as it
                // is, since taking both out could leave it empty.
                if (std::none_of(pieces.begin(), end, isPicked)) return;
                for (auto its = end; its != pieces.end(); ++its)
                    if (isPicked(*its)) line.erase(*find(line, *its)), isAny = true;
            });
            return isAny;
        });
}

void ReadersOfLines::goOnAlong(const Pieces& pieces) const {
    if (m_readers.empty()) return;
    const std::vector<Nodes> lines = linesOf(pieces);
    for (MO_Command* reader : m_readers)
        MO_cmd_edit(reader, [&](BaseCommand& object) {
            bool isAny = false;
            MO_each_picked_line(object, [&](const PickedLine& picked) {
                for (const Nodes& line : lines) {
                    const auto standing = std::ranges::find_if(
                        line, [&](const Dag_node* its) { return find(picked, its).has_value(); });
                    // Without a pick on this line there is nothing beside which its other pieces
                    // could go in.
                    if (standing == line.end()) continue;
                    for (Dag_node* piece : line)
                        if (!find(picked, piece)) {
                            const size_t place = *find(picked, *standing);
                            picked.insert(place + 1, place, MoContact(DagNodeInstance(piece)));
                            isAny = true;
                        }
                }
            });
            return isAny;
        });
}
