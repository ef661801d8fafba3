#include "animation/expressions/order.h"

#include <iterator>
#include <numeric>
#include <utility>
#include <vector>

#include "animation/channels.h"
#include "animation/data.h"
#include "animation/expressions/nodes.h"

namespace {

constexpr int64_t kFirst = int64_t{1} << 62;  // there is room on both sides, and 0 is no place
constexpr int64_t kStep = 1 << 20;

void enter(Aa_Channel* channel, int64_t number) {
    channel->order = number;
    channel->scene->expressions.emplace(number, channel);
}

/// Answers whether it was waiting for its evaluation.
bool leave(Aa_Channel* channel) {
    channel->scene->expressions.erase(channel->order);
    return channel->scene->waiting.erase(std::exchange(channel->order, 0)) != 0;
}

/// Spreads the channels around a place where there is no number left between two. The longer the stretch, the thinner it has to be
/// filled, so that the next ones who come there cost little.
void spreadOut(AnimationData& data, int64_t place) {
    double most = 1;
    for (int64_t length = 2;; length *= 2) {
        most *= 4. / 3;
        const int64_t from = place & -length;
        const auto first = data.expressions.lower_bound(from);
        const auto last = data.expressions.lower_bound(from + length);
        const auto count = std::distance(first, last);
        if (static_cast<double>(count) > most || length / count < 4) continue;

        std::vector<std::pair<Aa_Channel*, bool>> channels;
        for (auto each = first; each != last; ++each)
            channels.emplace_back(each->second, data.waiting.erase(each->first) != 0);
        data.expressions.erase(first, last);
        int64_t number = from + length / count / 2;
        for (const auto& [channel, isWaiting] : channels) {
            enter(channel, number);
            if (isWaiting) data.waiting.emplace(number, channel);
            number += length / count;
        }
        return;
    }
}

/// Right in front of another one, or last for null.
void enterBefore(Aa_Channel* channel, const Aa_Channel* next) {
    auto& all = channel->scene->expressions;
    if (all.empty()) return enter(channel, kFirst);
    if (!next) return enter(channel, all.rbegin()->first + kStep);
    if (next == all.begin()->second) return enter(channel, next->order - kStep);
    const auto previous = [&] { return std::prev(all.find(next->order))->first; };
    if (next->order - previous() < 2) spreadOut(*channel->scene, next->order);
    enter(channel, std::midpoint(previous(), next->order));
}

/// The expressions that read the field that the channel drives.
template <class Visit>
void forEachReader(const Aa_Channel& channel, Visit visit) {
    const auto& items = channel.scene->readers;
    const auto item = items.find(channel.item.record);
    if (item == items.end()) return;
    const auto readers = item->second.byField.find(channel.field->id);
    if (readers == item->second.byField.end()) return;
    for (const auto& [serial, reader] : readers->second)
        if (reader->order) visit(reader);  // others drive nothing
}

/// The expressions that drive what the channel reads.
std::vector<Aa_Channel*> sourcesOf(const Aa_Channel& channel) {
    std::vector<Aa_Channel*> sources;
    AX_for_each_field_read(*channel.expression, [&](const AN_Param& read) {
        Aa_Channel* source = AI_find_channel_for_field(AN_param_resolve(read), read.field);
        if (source && source->order) sources.push_back(source);
    });
    return sources;
}

}  // namespace

AA_Status AX_find_place(Aa_Channel* channel) {
    const std::vector<Aa_Channel*> sources = sourcesOf(*channel);
    const Aa_Channel* last = nullptr;  // of the sources
    for (const Aa_Channel* source : sources)
        if (!last || source->order > last->order) last = source;

    // Only those in front of the last source can be in the way, and only through them a circle can close.
    Aa_Channel* next = nullptr;
    std::map<int64_t, Aa_Channel*> early;
    std::vector<const Aa_Channel*> left = {channel};
    while (!left.empty()) {
        const Aa_Channel* from = left.back();
        left.pop_back();
        forEachReader(*from, [&](Aa_Channel* reader) {
            if (last && reader->order <= last->order) {
                if (early.emplace(reader->order, reader).second) left.push_back(reader);
            } else if (!next || reader->order < next->order) {
                next = reader;
            }
        });
    }
    AA_Status status = AA_Status::Ok;
    for (const Aa_Channel* source : sources) {
        if (!early.contains(source->order)) continue;
        if (status == AA_Status::Ok) status = AA_Status::Cycle;
        forEachReader(*channel, [&](const Aa_Channel* reader) {
            if (reader == source) status = AA_Status::ReadEachOther;
        });
    }
    if (status != AA_Status::Ok) return status;

    leave(channel);
    enterBefore(channel, next);
    for (const auto& [order, reader] : early) {
        const bool isWaiting = leave(reader);
        enterBefore(reader, next);
        if (isWaiting) channel->scene->waiting.emplace(reader->order, reader);
    }
    return status;
}

void AX_leave_place(Aa_Channel* channel) {
    leave(channel);
}
