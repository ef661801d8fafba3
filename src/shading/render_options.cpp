#include "shading/render_options.h"

AR_RenderOptions Render_opt;

void Save_render_opt_table() {
    AR_RenderOptions& o = Render_opt;
    if (!o.keepsRatio) return;
    o.keptRatio =
        o.resolutionY > 0 ? static_cast<float>(o.resolutionX) / static_cast<float>(o.resolutionY) : 1;
}

AR_OtherRenderOptions::AR_OtherRenderOptions(bool fromDefaults) : m_users(Render_opt) {
    if (fromDefaults) Render_opt = {};
}
AR_OtherRenderOptions::~AR_OtherRenderOptions() {
    Render_opt = m_users;
}
