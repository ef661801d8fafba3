// Kinds that read surfaces as these were when they were picked count the stages of their trims by then: what is cut off later doesn't
// come to them. A window that was there before does, also on surfaces that it moves to later, where its stage is a new one.
#pragma once
#include <cstdint>
#include <span>
#include <vector>

struct Dag_node;
struct MO_Command;

struct CountsStages {
    virtual ~CountsStages() = default;
    /// How many stages of the surface it reads, in each place where it does. None for other surfaces.
    virtual std::vector<int32_t*> stagesCounted(const Dag_node* surface) = 0;
};

/// A window was cut out with this one of the surface's stages, from 0 on.
struct WindowStage {
    const Dag_node* surface;
    int number;
};
/// The same window has come to another surface, whose last `added` stages are new. It counts there where it does on the surfaces that it
/// was on. Who reads none of these goes by the command that cuts it: is that the elder one?
void MO_window_has_come(Dag_node* surface, int added, std::span<const WindowStage> before,
                        const MO_Command* cutter);
