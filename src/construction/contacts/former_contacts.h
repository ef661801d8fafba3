// A contact that is about to change: whoever works with its shapes may go on.
#pragma once

class MoContact;

/// While records stay, as in a run of a command, so do the contact's shapes. Programs may edit what a run reads.
void MO_keep_shapes_of(const MoContact& contact);
