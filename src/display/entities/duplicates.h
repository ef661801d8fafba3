// Duplicates of construction entities: copy k stands k steps further on, turned and scaled as often. They rest on nothing.
#pragma once
#include <vector>

struct MO_DupOptions;
struct VO_Displayable;

/// In the list already. None of points that something holds, and of what only measures.
std::vector<VO_Displayable*> DISP_duplicate(const VO_Displayable* displayable, const MO_DupOptions& options);
