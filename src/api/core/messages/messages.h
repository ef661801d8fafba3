// The messages that the library sends by itself; VoMessage puts the program's own beside them.
#pragma once

namespace messages {

bool isBuiltIn(int type);  ///< and takes handlers

// False when the function is there already, or isn't there.
bool addHandler(int type, void* function);
bool removeHandler(int type, void* function);

/// Answers the function that was there. Null for types that aren't built in.
void* setPostFunction(int type, void* function);
void startPostFunctions();

}  // namespace messages
