#include "vorel/VoPlayBack.h"

#include <cmath>

#include "animation/frame.h"
#include "vorel/VoPlayFrame.h"

void VoPlayBack::getStartEndBy(double&, double&, double&) {}
void VoPlayBack::gotoStart() {}
void VoPlayBack::gotoEnd() {}
void VoPlayBack::gotoFrame(double) {}
void VoPlayBack::nextFrame() {}
void VoPlayBack::previousFrame() {}
void VoPlayBack::nextKeyframe() {}
void VoPlayBack::previousKeyframe() {}
void VoPlayBack::playForward() {}
void VoPlayBack::playReverse() {}
void VoPlayBack::stop() {}
bool VoPlayBack::inPlayBack() {
    return false;
}
void (*VoPlayBack::setCallBack(void (*)()))() {
    return nullptr;
}

// ---- Frames one by one

/// Copies share it; it ends with the last one.
struct VoPlayFrame::Scene {
    AN_Player changing{{.tellsProgress = true}};
    std::unique_ptr<AN_Player> all;  ///< with what holds still; made when it is first asked for
};

VoPlayFrame::VoPlayFrame(bool) : m_scene(std::make_shared<Scene>()) {}

void VoPlayFrame::setShowSameFrame(bool on) {
    m_showSameFrame = on;
}

VoStatusCode VoPlayFrame::viewFrame(double frame, bool update) {
    if (!std::isfinite(static_cast<float>(frame))) return kInvalidArgument;
    if (m_showSameFrame && !m_scene->all) {
        AN_Selection everything;
        everything.skipConstant = false;
        m_scene->all = std::make_unique<AN_Player>(everything);
    }
    AN_Player& player = m_showSameFrame ? *m_scene->all : m_scene->changing;
    player.viewFrame(static_cast<float>(frame), update);
    return kSuccess;
}
