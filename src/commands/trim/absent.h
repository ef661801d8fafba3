// Results that aren't there for a while, though others go on from them: as a patch while one of its curves is out of reach.
#pragma once
#include <cstdint>
#include <vector>

#include "commands/inputs.h"

/// It shows nothing then, and comes back with all that was done to it.
void MO_set_absent(Dag_node* result, bool isAbsent);
bool MO_is_absent(const Dag_node* result);
/// Or something above it is.
bool MO_is_part_of_absent(const Dag_node* node);
/// Somebody has gone on from it, has trimmed it, or shows it at another place as well.
bool MO_is_built_on(const Dag_node* result);

/// One that isn't made any more goes, or waits where it is built on. `show` brings it back.
void MO_put_away(Output<Dag_node*>& result);
/// The same where only the first `made` are there by now. So many have to stay: up to the last one that waits.
size_t MO_let_wait(const std::vector<Output<Dag_node*>>& results, size_t made);
/// As what they are made of isn't there either.
void MO_wait_together(const std::vector<Output<Dag_node*>>& results);

/// What a result is made of, by the command's own numbers: it is known again by that, whichever others come or go.
using ResultName = std::vector<int32_t>;
/// Each result stays with its name, and those without one by now come last. `names` are theirs as the last run left them.
void MO_sort_by_names(std::vector<Output<Dag_node*>>& results, std::vector<ResultName>& names,
                      const std::vector<ResultName>& now);
