// What files for other programs can't hold.
#pragma once

/// Tells the user that point clouds, and other scenes that are shown here, stay out of such a file, where there are any.
void tellWhatIsLeftOut();
