// Which part of a copied group stands for which part of its original. What users put into the copy stands for none, and stays there.
#pragma once
#include <optional>
#include <utility>
#include <vector>

struct Dag_node;

/// For a copy that was made just now, and all groups in it.
void MO_note_copied_parts(const Dag_node* original, const Dag_node* copy);

/// Each part of a group, with the one that stands for it. Parts that the original has got since are copied, and those that it has lost go.
/// None where the copy can't come to have the same parts.
std::optional<std::vector<std::pair<Dag_node*, Dag_node*>>> MO_follow_parts(const Dag_node* original,
                                                                            Dag_node* copy);

/// What users have put into a copied group, and into the groups in it.
std::vector<Dag_node*> MO_others_in_copy(const Dag_node* copy);
