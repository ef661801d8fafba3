/*
 * Carries settings over from one making of a scene's data to the next, where layers and objects
 * may have other numbers. Landmarks note the names behind the numbers and, for objects, how many
 * of the same name came before. `RefRenumbering` matches these with the new contents, and its
 * `apply` methods rewrite settings by the result, dropping what has no counterpart. Changed
 * objects have to be gathered and sorted before landmarks are made of them.
 */
#include "references/landmarks.h"

#include <algorithm>
#include <bit>
#include <map>
#include <utility>

#include "references/data.h"

namespace qxDMD {

/// Calls `visit(index)` for each removed object.
template <class Visit>
static void eachGoneObject(const std::vector<uint64_t>& goneObjects, Visit visit) {
    // Clears the lowest set bit each time, so numbers come in ascending order: bits 0 and 2 of
    // word 1 give 64 and 66.
    for (size_t word = 0; word < goneObjects.size(); ++word)
        for (uint64_t bits = goneObjects[word]; bits; bits &= bits - 1)
            visit(static_cast<uint32_t>(word * 64 + static_cast<size_t>(std::countr_zero(bits))));
}

// Appends without order and perhaps twice; `REF_sort_objects` has to follow once all files are
// added.
void REF_add_changed_objects(const RefFile& file, std::vector<uint32_t>& objects) {
    const auto add = [&](uint32_t object) { objects.push_back(object); };
    eachGoneObject(file.goneObjects, add);
    for (const auto& each : file.worn) add(each.first);
    if (!file.shownAs) return;
    eachGoneObject(file.shownAs->goneObjects, add);
    for (const RefWorn& each : file.shownAs->worn) add(each.object);
}
void REF_sort_objects(std::vector<uint32_t>& objects) {
    std::ranges::sort(objects);
    objects.erase(std::ranges::unique(objects).begin(), objects.end());
}

// The stable sort keeps equal numbers in their order, so the first settings given for a layer win.
void REF_sort_layers(std::vector<RefLayerSettings>& layers) {
    std::ranges::stable_sort(layers, {}, &RefLayerSettings::number);
    layers.erase(std::ranges::unique(layers, {}, &RefLayerSettings::number).begin(), layers.end());
}

RefLandmarks REF_landmarks(const RefSource& source, const std::vector<uint32_t>& changedObjects) {
    if (!source.data) return source.landmarks;
    const RefContents& contents = source.data->contents;
    RefLandmarks found;
    for (const RefLayerData& layer : contents.layers) {
        found.layers.push_back(layer.number);
        found.layerNames.push_back(layer.name);
    }
    std::unordered_map<std::string_view, uint32_t> counts;
    for (const uint32_t object : changedObjects)
        if (object < contents.numObjects()) counts.emplace(contents.name(object), 0);
    if (counts.empty()) return found;
    // Goes along with `i`, so `changedObjects` must ascend without duplicates: a second 5 would
    // never be met again. Numbers beyond the contents stay at the end and aren't noted.
    auto next = changedObjects.begin();
    for (uint32_t i = 0; i < contents.numObjects() && next != changedObjects.end(); ++i) {
        const auto count = counts.find(contents.name(i));
        if (count == counts.end()) continue;
        if (*next == i) {
            found.objects.push_back(i);
            found.objectNames.emplace_back(count->first);
            // Taken before counting this one. Among bolt, nut, bolt, object 2 gets one namesake.
            found.namesakes.push_back(count->second);
            ++next;
        }
        ++count->second;
    }
    return found;
}

RefRenumbering::RefRenumbering(const RefLandmarks& before, const RefContents& now) {
    // Of several with one name, each takes the next.
    std::map<std::string_view, std::vector<int32_t>> byName;
    // Filled backwards so that `back` gives the first one left. If two layers of one name were 3
    // and 7 and are now 5 and 9, 3 becomes 5 and 7 becomes 9.
    for (auto layer = now.layers.rbegin(); layer != now.layers.rend(); ++layer)
        byName[layer->name].push_back(layer->number);
    for (size_t i = 0; i < std::min(before.layers.size(), before.layerNames.size()); ++i) {
        const auto found = byName.find(before.layerNames[i]);
        if (found == byName.end() || found->second.empty()) continue;
        m_layers.emplace(before.layers[i], found->second.back());
        found->second.pop_back();
    }

    std::map<std::pair<std::string_view, uint32_t>, uint32_t> wanted;
    std::unordered_map<std::string_view, uint32_t> counts;
    const size_t count =
        std::min({before.objects.size(), before.objectNames.size(), before.namesakes.size()});
    for (size_t i = 0; i < count; ++i) {
        wanted.emplace(std::pair(std::string_view(before.objectNames[i]), before.namesakes[i]),
                       before.objects[i]);
        counts.emplace(before.objectNames[i], 0);
    }
    for (uint32_t i = 0; !wanted.empty() && i < now.numObjects(); ++i) {
        const auto namesakes = counts.find(now.name(i));
        if (namesakes == counts.end()) continue;
        // Counts every object of a wanted name, also those that aren't wanted themselves. If
        // "bolt" with one namesake was object 2 and the names are now bolt, bolt, nut, it becomes
        // object 1.
        const auto found = wanted.find({namesakes->first, namesakes->second++});
        if (found != wanted.end()) m_objects.emplace(found->second, i);
    }
}

std::optional<int32_t> RefRenumbering::layer(int32_t number) const {
    const auto found = m_layers.find(number);
    return found == m_layers.end() ? std::nullopt : std::optional(found->second);
}

void RefRenumbering::apply(std::vector<RefLayerSettings>& layers) const {
    std::erase_if(layers, [this](RefLayerSettings& layer) {
        const auto now = this->layer(layer.number);
        if (now) layer.number = *now;
        return !now;
    });
    // New numbers can come in another order than the former ones.
    std::ranges::sort(layers, {}, &RefLayerSettings::number);
}

void RefRenumbering::apply(std::vector<uint64_t>& goneObjects) const {
    std::vector<uint64_t> gone;
    eachGoneObject(goneObjects, [&](uint32_t object) {
        const auto now = m_objects.find(object);
        if (now == m_objects.end()) return;
        // Grows as needed, as the new numbers may be higher: object 130 needs three words and is
        // bit 2 of the last.
        gone.resize(std::max<size_t>(gone.size(), now->second / 64 + 1));
        gone[now->second / 64] |= uint64_t{1} << now->second % 64;
    });
    goneObjects = std::move(gone);
}

void RefRenumbering::apply(std::vector<RefWorn>& worn) const {
    std::erase_if(worn, [this](RefWorn& each) {
        const auto now = m_objects.find(each.object);
        if (now != m_objects.end()) each.object = now->second;
        return now == m_objects.end();
    });
    std::ranges::sort(worn, {}, &RefWorn::object);
}

}  // namespace qxDMD
