// What follows each change of the pick list that a program has made.
#pragma once

namespace api {

/// Says what is picked now, and forgets what no longer is.
void announcePicks();

}  // namespace api
