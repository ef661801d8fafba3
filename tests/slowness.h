// Some tests see to it that work is done soon. Under the sanitizers it takes several times as long.
#pragma once

#ifdef __SANITIZE_ADDRESS__
inline constexpr int kSlowness = 10;
#else
inline constexpr int kSlowness = 1;
#endif
