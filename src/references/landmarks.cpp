#include "references/landmarks.h"

#include <algorithm>
#include <map>

#include "references/data.h"

namespace qxDMD {

RefLandmarks REF_landmarks(const RefSource& source, const std::vector<uint32_t>& removedObjects) {
    if (!source.data) return source.landmarks;
    const RefContents& contents = source.data->contents;
    RefLandmarks found;
    for (const RefLayerData& layer : contents.layers) {
        found.layers.push_back(layer.number);
        found.layerNames.push_back(layer.name);
    }
    std::unordered_map<std::string_view, uint32_t> counts;
    for (const uint32_t object : removedObjects)
        if (object < contents.numObjects()) counts.emplace(contents.name(object), 0);
    if (counts.empty()) return found;
    auto next = removedObjects.begin();
    for (uint32_t i = 0; i < contents.numObjects() && next != removedObjects.end(); ++i) {
        const auto count = counts.find(contents.name(i));
        if (count == counts.end()) continue;
        if (*next == i) {
            found.objects.push_back(i);
            found.objectNames.emplace_back(count->first);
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
        const auto found = wanted.find({namesakes->first, namesakes->second++});
        if (found != wanted.end()) m_objects.emplace(found->second, i);
    }
}

std::optional<int32_t> RefRenumbering::layer(int32_t number) const {
    const auto found = m_layers.find(number);
    return found == m_layers.end() ? std::nullopt : std::optional(found->second);
}

void RefRenumbering::apply(RefPlacement& placement) const {
    std::erase_if(placement.layers, [this](RefLayerSettings& layer) {
        const auto now = this->layer(layer.number);
        if (now) layer.number = *now;
        return !now;
    });
    std::ranges::sort(placement.layers, {}, &RefLayerSettings::number);

    std::vector<uint64_t> gone;
    eachGoneObject(placement, [&](uint32_t object) {
        const auto now = m_objects.find(object);
        if (now == m_objects.end()) return;
        gone.resize(std::max<size_t>(gone.size(), now->second / 64 + 1));
        gone[now->second / 64] |= uint64_t{1} << now->second % 64;
    });
    placement.goneObjects = std::move(gone);
}

}  // namespace qxDMD
