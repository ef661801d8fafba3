// The current frame, and how the scene is brought into the state of one.
#pragma once
#include <cstdint>
#include <memory>
#include <unordered_map>
#include <vector>

#include "animation/channels.h"
#include "animation/selection.h"
#include "vorel/animationFunctions.h"

namespace qxRTB {
template <class... Args>
class Signal;
class SignalClient;
}  // namespace qxRTB

/// Starts the animation, once in a process.
bool AN_init();

/// No channel is evaluated: `AN_view_frame` does that. Expressions that depend on the frame follow in the next update.
bool AN_set_current_frame(float frame);

/// Sets the frame back when it ends.
class AN_FrameKeeper {
 public:
    AN_FrameKeeper() : m_frame(AN_get_current_frame()) {}
    ~AN_FrameKeeper() { AN_set_current_frame(m_frame); }
    AN_FrameKeeper(const AN_FrameKeeper&) = delete;
    AN_FrameKeeper& operator=(const AN_FrameKeeper&) = delete;

 private:
    const float m_frame;
};

qxRTB::Signal<Aa_Channel*, AN_Change>& AN_signal_channel_changed();

/// A curve with two keys in the current scene, straight between them.
Aa_ParamCurve* AN_create_two_key_action(float time1, double value1, float time2, double value2);

/// Shows one frame after the other. Preparing it looks through all channels; a frame then costs what changes in it.
class AN_Player {
 public:
    explicit AN_Player(const AN_Selection& selection = {});
    ~AN_Player();
    AN_Player(const AN_Player&) = delete;
    AN_Player& operator=(const AN_Player&) = delete;

    /// Without `update`, what depends on the animated things waits for the next update.
    void viewFrame(float frame, bool update = true);

 private:
    friend void AN_catch_up(const std::vector<AI_Item>& items);
    AN_Player(const AnimationData& data, const AN_Selection& selection);

    /// What is written in one go.
    struct Whole {
        std::vector<Aa_Channel*> channels;  ///< null for those that went meanwhile
    };
    /// Answers how many items there are.
    size_t collect(const AnimationData& data, const AN_Selection& selection);
    void write(const Whole& whole);
    void forget(const Aa_Channel* channel);

    Whole m_scene;  ///< its own frame
    std::vector<Whole> m_moving;
    std::vector<Whole> m_still;                                    ///< written already
    std::unordered_map<const Aa_Channel*, Aa_Channel**> m_places;  ///< made when the first channel goes
    std::vector<AI_Value> m_values;  ///< being written, and where their channels stand
    std::vector<size_t> m_written;
    std::unique_ptr<qxRTB::SignalClient> m_client;  ///< null when nobody is told of a playback
};

/// Animates the whole scene at a frame.
void AN_view_frame(float frame);
/// Brings items that come from another frame to the current one. What follows from that waits for the next update.
void AN_catch_up(const std::vector<AI_Item>& items);
