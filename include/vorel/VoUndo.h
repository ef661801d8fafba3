// Undo and redo. What a program changes while a VoUndoStep lives is one step of the history:
//
//     {
//         const VoUndoStep step("Move the roof");
//         roof.setTranslation(0, 0, 120);
//     }
//     VoUndo::undo();
//
// Changes outside of any step are made for good. Those that delete, replace or regroup what recorded steps need end the
// history.
#pragma once
#include "vorel/export.h"

class VOREL_API VoUndoStep {
 public:
    /// Within another step it becomes part of that one.
    explicit VoUndoStep(const char* name);
    ~VoUndoStep();
    VoUndoStep(const VoUndoStep&) = delete;
    VoUndoStep& operator=(const VoUndoStep&) = delete;
};

class VOREL_API VoUndo {
 public:
    /// Takes back the last step, or makes it again. False when there is none, while a step is open, and in the middle of a
    /// change whose messages are being sent.
    static bool undo();
    static bool redo();
    static bool canUndo();
    static bool canRedo();
    /// An undo or redo is at work. What message handlers changed during a step comes and goes with it: called meanwhile, they
    /// may look, but mustn't change the model.
    static bool isRunning();
    /// Forgets all steps, and frees what they hold.
    static void clear();
};
