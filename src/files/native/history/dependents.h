// What a scene's history consists of, packet by packet. What can't be stored is left out.
#pragma once

class hpfWriteInterface;
struct MO_Blend_Curve;
struct MO_Command;

void hpfStoreCommand(hpfWriteInterface& out, MO_Command& command);
void hpfStoreBlendCurve(hpfWriteInterface& out, MO_Blend_Curve& curve);
