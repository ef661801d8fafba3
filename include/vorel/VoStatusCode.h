// What operations of the interface answer. Where a header doesn't say what a status means, it is this:
//
//     kInvalidWrapper    the wrapper stands for nothing, or its object is gone
//     kInvalidArgument   null where something is needed, a number that is none, an index that nothing has
//     kFailure           VoUniverse isn't initialised; or the object doesn't have what was asked for: a curve without a node
//                        has no place in the world, the last one no neighbour for `next...D`
//
// Where a header says that a message tells why, or that the user is told, VoDebug::setErrorReportingFunction gives it to the program.
//
// An operation that doesn't answer kSuccess has left everything as it was, unless its header says otherwise.
#pragma once

enum VoStatusCode : int {
    kSuccess = 0,
    kFailure = 1,
    kNotCreated = 2,  ///< no memory, or the library couldn't make the record
    kInvalidArgument = 3,
    kNameMadeUnique = 4,  ///< the name was taken: the object has got it with a number behind it
    kAlreadyCreated = 5,
    kNoSuchFile = 6,
    kNotDeleted = 7,   ///< an object that had to be replaced is still there
    kNotAttached = 8,  ///< the object isn't on the node or curve that it needs
    kInvalidWrapper = 9,
    kInSet = 11,
    kInExclusiveSet = 12,
    kGroupInSet = 14,  ///< a group around the object is a member
    kPartInSet = 15,   ///< something below the object, or a part of it, is
    kNotInSet = 16,
    kNotRetrieved = 17,  ///< the file could not be read
    kNotFound = 29,
    kAlreadyPresent = 30,
};
