// A curve through keyframes. None of its changes can be undone.
#pragma once
#include "vorel/VoAction.h"
#include "vorel/VoTangentType.h"

class VoIterator;
class VoKeyframe;

class VOREL_API VoParamAction : public VoAction {
 public:
    /// Stands for nothing yet: the first key makes the action. Once that is deleted, keys answer kInvalidWrapper.
    VoParamAction();

    VoObjectType type() const override;
    VoObject* copyWrapper() const override;

    // A key at the time of another one takes its place. With `recompute`, every tangent that isn't fixed adapts.

    VoStatusCode addKeyframe(double time, double value, bool recompute = true,
                             VoTangentType in = kTangentSmooth, VoTangentType out = kTangentSmooth);
    /// `key` is a new wrapper, for the caller to delete.
    VoStatusCode addKeyframe(double time, double value, VoKeyframe*& key, bool recompute = true,
                             VoTangentType in = kTangentSmooth, VoTangentType out = kTangentSmooth);
    VoStatusCode addKeyframe(double time, double value, VoKeyframe& key, bool recompute = true,
                             VoTangentType in = kTangentSmooth, VoTangentType out = kTangentSmooth);
    /// Without types, the keys are flat. kInvalidArgument, and no key, where one stands at such a time already.
    VoStatusCode addKeyframeRange(int count, const double* times, const double* values, bool recompute = true,
                                  const VoTangentType* in = nullptr, const VoTangentType* out = nullptr);
    /// Both ends included. The keys beside them adapt.
    VoStatusCode deleteKeyframeRange(double from, double to);

    VoKeyframe* firstKeyframe() const;
    VoKeyframe* lastKeyframe() const;
    int numberOfKeyframes() const;  ///< -1 for an invalid wrapper
    VoStatusCode applyIteratorToKeyframes(VoIterator* iterator, int& result);

 private:
    friend struct ActionLife;
    bool m_isGone = false;  ///< it had an action, which was deleted
};
