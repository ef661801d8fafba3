#include "animation/actions.h"

#include <algorithm>
#include <cctype>

#include "animation/channels.h"
#include "animation/data.h"
#include "events/deletions.h"
#include "universe/universe.h"

namespace {

std::string uniqueName(std::string name) {
    for (char& c : name)
        if (!std::isalnum(static_cast<unsigned char>(c)) && c != '#' && c != '.' && c != '_') c = '_';
    std::string unique;
    VO_makeUniqueShaderName(name.c_str(), &unique);
    return unique;
}

void unfile(Aa_Action* action) {
    if (!action->scene) return;
    action->beFiled(false);
    action->scene->actionsByName.erase(action->name);
    (action->prev ? action->prev->next : action->scene->firstAction) = action->next;
    if (action->next) action->next->prev = action->prev;
    action->scene = nullptr;
}

}  // namespace

Aa_ParamCurve* Aa_param_curve(Aa_Action* action) {
    return action && action->kind == Aa_Action::ParamCurve ? static_cast<Aa_ParamCurve*>(action) : nullptr;
}

// While scenes become one, channels of both can have the same number.
bool Aa_ChannelList::add(Aa_Channel* channel) {
    const auto same = std::ranges::equal_range(places(), channel->serial, {}, &Aa_Channel::serial);
    if (std::ranges::find(same, channel) != same.end()) return false;
    m_channels.insert(m_channels.end() - (places().end() - same.end()), channel);
    return true;
}

bool Aa_ChannelList::remove(const Aa_Channel* channel) {
    const std::span<Aa_Channel*> all = places();
    const auto same = std::ranges::equal_range(all, channel->serial, {}, &Aa_Channel::serial);
    const auto place = std::ranges::find(same, channel);
    if (place == same.end()) return false;
    if (place - all.begin() < all.end() - place) {
        std::move_backward(all.begin(), place, place + 1);
        ++m_free;
    } else {
        std::move(place + 1, all.end(), place);
        m_channels.pop_back();
    }
    if (m_free < m_channels.size() / 2) return true;
    m_channels.erase(m_channels.begin(),
                     m_channels.begin() + static_cast<ptrdiff_t>(std::exchange(m_free, 0)));
    return true;
}

Aa_ParamCurve* Aa_action_create() {
    if (!AN_data()) return nullptr;
    auto* curve = new Aa_ParamCurve;
    curve->name = "param_curve";
    Aa_action_insert(curve);
    return curve;
}

void Aa_action_insert(Aa_Action* action) {
    AnimationData* data = AN_data();
    action->name = uniqueName(action->name.empty() ? "action" : action->name);
    data->actionsByName.emplace(action->name, action);
    action->scene = data;
    action->prev = nullptr;
    action->next = data->firstAction;
    if (action->next) action->next->prev = action;
    data->firstAction = action;
    action->beFiled(true);
}

void Aa_action_delete(Aa_Action* action) {
    if (!action) return;
    if (Aa_ParamCurve* curve = Aa_param_curve(action)) api_notify_keyframes_deleted(curve, &curve->keys);
    api_notify_action_deleted(action);
    while (!action->channels.empty()) {
        Aa_Channel* channel = action->channels[0];
        if (channel->data() == Aa_Channel::Keyframed && Aa_channel_first_action(channel) != action)
            Aa_channel_remove_warp(channel, action);
        else
            Aa_channel_delete(channel, false);
    }
    VO_removeShaderName(action->name.c_str());
    unfile(action);
    delete action;
}

void Aa_action_release(Aa_Action* action) {
    if (action && action->channels.empty()) Aa_action_delete(action);
}

void Aa_action_set_name(Aa_Action* action, const std::string& name) {
    if (std::ranges::all_of(name, [](unsigned char c) { return std::isspace(c); })) return;
    if (action->scene) action->scene->actionsByName.erase(action->name);
    VO_removeShaderName(action->name.c_str());
    action->name = uniqueName(name);
    if (action->scene) action->scene->actionsByName.emplace(action->name, action);
}

Aa_Action* Aa_first_action() {
    const AnimationData* data = AN_data();
    return data ? data->firstAction : nullptr;
}

Aa_Action* Aa_action_find_by_name(const std::string& name) {
    const AnimationData* data = AN_data();
    if (!data) return nullptr;
    const auto found = data->actionsByName.find(name);
    return found == data->actionsByName.end() ? nullptr : found->second;
}
