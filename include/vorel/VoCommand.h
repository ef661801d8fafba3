// A command of the scene's construction history. Programs make commands of their own kinds: see VoUserCommand.h.
//
// Operations answer kInvalidWrapper, null or -1 when the command is gone, and while it waits for an undo.
#pragma once
#include "vorel/VoObject.h"

class VoUserCommand;

class VOREL_API VoCommand : public VoObject {
 public:
    enum VoSurfaceType : int { kNoSurfaceType = 0, kNurbs = 1, kPolyset = 2 };
    using Constructor = VoUserCommand* (*)();

    /// Stands for nothing yet.
    VoCommand();
    VoObjectType type() const override;
    VoObject* copyWrapper() const override;

    // ---- Kinds of the program's own, for as long as the process runs

    /// The constructor makes an object with `new`. kFailure when the name is taken, kInvalidArgument for null.
    static VoStatusCode add(Constructor constructor, const char* name);
    /// The kind goes, and all its commands of the current stage. Their results stay.
    static VoStatusCode remove(const char* name);

    // ---- Its life

    /// Makes a command of that kind, for which this wrapper stands from then on. Until it is installed it belongs to the
    /// program. kNotFound when there is no such kind.
    VoStatusCode create(const char* name);
    /// It becomes part of the scene, and follows what it reads from now on. This can be undone. kFailure when it is installed
    /// already, and when it isn't valid.
    VoStatusCode install();
    /// Back to the program, without what it had named. Can't be undone. kFailure when it isn't installed.
    VoStatusCode uninstall();
    /// Its results stay. Can't be undone.
    VoStatusCode deleteObject() override;

    // ---- Running

    /// It will run with the next update.
    VoStatusCode modified();
    /// Runs it now, or as soon as somebody sees its results. Answers its status. With `deleteIfInvalid`, one that can't run goes.
    int execute(bool deleteIfInvalid = false);
    /// Lets it take its results away, and answers its status.
    int undo(bool deleteIfInvalid = false);
    /// What the last run answered: 0 for success. -7: it went well, but an input isn't there, or is left from an earlier run.
    /// After a failure the last results are still there. An undo brings back the status together with the results.
    int status() const;

    /// Null for the library's own kinds. It belongs to the command.
    VoUserCommand* userCommand() const;

    /// What kind of surfaces it makes.
    VoSurfaceType surfaceType() const;
    VoStatusCode setSurfaceType(VoSurfaceType type);

    /// Reports what commands do from now on, or stops that.
    static VoStatusCode setDebug(bool on);
};
