// Sheets and planes may part an original together with its copies, as where a plate is halved along its row of bores. Each copy is cut
// where it stands then, along a line of its own.
#pragma once
#include <memory>
#include <vector>

struct Dag_node;
struct MO_Curve_on_Surface;
struct Trim_info;

/// What such sheets have drawn and cut on an original. A copy has its own.
struct PartedApart {
    std::vector<MO_Curve_on_Surface*> lines;
    std::vector<int> stages;  ///< of its trims, cut along these alone

    PartedApart(const Dag_node* original, const Dag_node* copy);
};
/// The same sheet goes through the original, or something below it, and through all that lies in a group of copies.
bool MO_is_parted_with(Dag_node* original, const Dag_node* copies);
/// The original's trims without these stages, for as long as it keeps them. Null where nothing is left of them.
std::shared_ptr<const Trim_info> MO_trims_without(const Dag_node* original, const std::vector<int>& stages);
/// Where the original is cut along its lines, so is the copy.
void MO_part_copy(const PartedApart& original, Dag_node* copy);
/// Such a sheet is why nothing of the face is seen: that says nothing about those of other copies.
bool MO_is_beyond_sheet(const Dag_node* face);
