// Contacts whose nodes have become others.
#pragma once
#include "construction/contacts/contact.h"

struct CopiedPlaces;

/// The same place on the copy, which has curves on surface and trim edges in the same order.
MoContact MO_contact_on_copy(const MoContact& contact, const CopiedPlaces& copied);
