// Referenced files that are shown together. The first set of a scene holds its own files; VoUniverse::createReferenceAlternative makes
// others, with instances of these, to be placed and coloured in another way.
#pragma once
#include "vorel/VoObject.h"

class VoReferenceFile;

class VOREL_API VoReferenceFileSet : public VoObject {
 public:
    VoObjectType type() const override;
    VoObject* copyWrapper() const override;
    /// With all its files. The scene's own set is emptied, and stays.
    VoStatusCode deleteObject() override;

    const char* name() const override;
    /// Those of alternatives become unique. An empty one changes nothing.
    VoStatusCode setName(const char* name) override;
    bool isAlternative() const;

    bool isVisible() const;  ///< with all above it
    VoStatusCode setVisible(bool visible);
    bool hasColour() const;
    bool getColour(unsigned char rgba[4]) const;
    VoStatusCode setColour(unsigned char rgba[4]);

    // A file comes before those that it shows.
    VoReferenceFile* firstReferenceFile() const;
    VoReferenceFile* nextReferenceFile(const VoReferenceFile* file) const;
    /// Moves the wrapper on. kFailure at the end.
    VoStatusCode nextReferenceFileD(VoReferenceFile* file, bool topLevelOnly = false) const;

    /// kFailure for an alternative, which takes instances.
    VoStatusCode addReferenceFile(VoReferenceFile* file);
    /// An instance of the file, with all that it shows.
    VoStatusCode addReferenceFileToAlternative(VoReferenceFile* file);
    VoStatusCode removeReferenceFileFromAlternative(VoReferenceFile* file);

 protected:
    VoReferenceFileSet();
    friend class VoFriend;
};
