// What the numbers of errors mean.
#pragma once

/// Null for a number that no error has.
const char* errorText(int number);
