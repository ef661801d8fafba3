#include "vorel/VoPlayBack.h"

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
