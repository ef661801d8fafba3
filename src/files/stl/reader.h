// Reads text STL files.
#pragma once
#include <istream>

struct Dag_node;

/// The units that a file's numbers are in; the model has centimetres.
enum class StlUnits { Mile = 660, Yard, Foot, Inch, Kilometre, Metre, Centimetre, Millimetre };

/// Reads one solid and answers a new mesh node that isn't in the scene yet, called after the solid. Null, and a message that
/// says where, for anything that isn't one. Corners that meet are joined.
Dag_node* stlReadAscii(std::istream& stream, StlUnits units = StlUnits::Centimetre);
