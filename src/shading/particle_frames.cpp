#include "shading/particle_frames.h"

#include <algorithm>

#include "shading/lights.h"
#include "shading/render_options.h"
#include "shading/shader_entries.h"
#include "shading/shaders.h"

namespace {

/// How long a particle is on its way, in frames. Hair grows by so many segments in a frame.
float lifeOf(const AR_Emission& emission) {
    if (emission.motion != AR_ParticleMotion::Hair) return static_cast<float>(emission.lifespanMax);
    const int64_t steps = std::max(Render_opt.simulationSubsteps, 1);
    return static_cast<float>((emission.hairSegments + steps - 1) / steps);
}

}  // namespace

float Ir_emission_runup_start(float frame) {
    float first = frame;
    for (TiteratorShaderList at(false); at.notAtEnd(); at.next()) {
        const AR_Emission* emission = at.shader() ? &at.shader()->emission : nullptr;
        if (at.light()) emission = &Ir_light_look(at.light())->emission;
        if (!emission || !emission->isOn || emission->useFile != AR_ParticleFile::Off) continue;
        const float life = lifeOf(*emission);
        if (frame > emission->endFrame + life) continue;
        // Hair has its length when the emission starts
        const bool isHair = emission->motion == AR_ParticleMotion::Hair;
        const float start = emission->startFrame - (isHair ? life : 0);
        first = std::min(first, std::max(start, frame - life));
    }
    return first;
}
