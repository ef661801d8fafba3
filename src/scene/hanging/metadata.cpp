#include "scene/hanging/metadata.h"

#include <algorithm>

#include "application/undo.h"
#include "events/events.h"
#include "scene/records.h"

bool MO_set_metadata_kind(MetadataValue& value, int32_t kind) {
    const MetadataValue kinds[] = {false, int32_t(0), 0.0, std::string(), std::vector<double>()};
    if (kind < 0 || kind >= static_cast<int32_t>(std::size(kinds))) return false;
    value = kinds[kind];
    return true;
}

namespace qxDMD {

DagNodeMetadata* DagNodeMetadata::clone(DagNode&) const {
    auto* copy = new DagNodeMetadata(m_name);
    copy->m_items = m_items;
    return copy;
}

// ---- On nodes

DagNodeMetadata* DagNodeMetadata::find(const Dag_node* node) {
    return node && node->object ? node->object->findAttribute<DagNodeMetadata>() : nullptr;
}

DagNodeMetadata* DagNodeMetadata::findByName(const std::string& name, std::span<Dag_node* const> nodes) {
    for (const Dag_node* node : nodes)
        if (DagNodeMetadata* found = find(node); found && found->m_name == name) return found;
    return nullptr;
}

DagNodeMetadata* DagNodeMetadata::getOrCreate(Dag_node* node, const std::string& name) {
    if (!node) return nullptr;
    if (DagNodeMetadata* standing = find(node)) return standing;
    auto* metadata = new DagNodeMetadata(name);
    DAG_get_DagNode(node)->addAttribute(Owned<DagNodeAttribute>(metadata));
    return metadata;
}

void DagNodeMetadata::copyTo(const Dag_node* from, Dag_node* to) {
    copyToNodes(from, {&to, 1});
}

namespace {

class AddMetadataCommand final : public qxHearthBase::ModelCommand<AddMetadataCommand> {
 public:
    AddMetadataCommand(qxUndo::Group* group, Dag_node* node, DagNodeMetadata* metadata)
        : ModelCommand(group), m_node(this, node), m_metadata(this, metadata), m_absent(metadata) {}
    bool apply() override { return DAG_get_DagNode(m_node)->addAttribute(std::move(m_absent)), true; }
    bool undo() override {
        m_absent = DAG_get_DagNode(m_node)->removeAttribute(m_metadata);
        return true;
    }

 private:
    qxHearthBase::Touched<Dag_node> m_node;
    qxHearthBase::Touched<DagNodeMetadata> m_metadata;
    Owned<DagNodeAttribute> m_absent;  ///< while the node doesn't have it
};

}  // namespace

void DagNodeMetadata::copyToNodes(const Dag_node* from, std::span<Dag_node* const> nodes) {
    const DagNodeMetadata* metadata = find(from);
    if (!metadata) return;
    for (Dag_node* node : nodes)
        if (DagNode* object = DAG_get_DagNode(node))
            qxHearthBase::runCommand<AddMetadataCommand>(node, metadata->clone(*object));
}

void DagNodeMetadata::deleteFrom(Dag_node* node) {
    if (!exists(node)) return;
    while (DagNodeMetadata* metadata = find(node)) {
        const auto detached = node->object->removeAttribute(metadata);
        qxHearthBase::undoForget(metadata);
        MSG_send_metadata_pre_delete(metadata);
    }
    MSG_send_node_metadata_modified(node);
}

// ---- Items

const MetadataItem& DagNodeMetadata::item(int index) const {
    static const MetadataItem none;
    return index >= 0 && index < numItems() ? m_items[static_cast<size_t>(index)] : none;
}

MetadataItem* DagNodeMetadata::findLabel(const std::string& label) {
    const auto found = std::ranges::find(m_items, label, &MetadataItem::label);
    return found == m_items.end() ? nullptr : &*found;
}

MetadataItem* DagNodeMetadata::findKey(const std::string& key) {
    const auto found = std::ranges::find(m_items, key, &MetadataItem::key);
    return found == m_items.end() ? nullptr : &*found;
}

void DagNodeMetadata::add(const std::string& label, const std::string& value) {
    if (!findLabel(label)) m_items.push_back({.label = label, .value = {}, .key = {}});
    replace(label, value);
}

void DagNodeMetadata::replace(const std::string& label, const std::string& value) {
    if (MetadataItem* item = findLabel(label)) item->value = value;
    modified();
}

void DagNodeMetadata::reset() {
    m_items.clear();
    modified();
}

void DagNodeMetadata::addKeyed(const MetadataItem& item) {
    if (!findKey(item.key)) m_items.push_back(item);
    replaceKeyed(item);
}

void DagNodeMetadata::replaceKeyed(const MetadataItem& item) {
    if (MetadataItem* standing = findKey(item.key)) *standing = item;
    modified();
}

void DagNodeMetadata::insertAfter(const std::string& label, const MetadataItem& item) {
    const MetadataItem* anchor = label.empty() ? nullptr : findLabel(label);
    if (anchor || label.empty())
        m_items.insert(m_items.begin() + (anchor ? anchor - m_items.data() + 1 : 0), item);
    modified();
}

void DagNodeMetadata::modified() {
    if (!m_quiet) MSG_send_metadata_modified(this);
}

}  // namespace qxDMD
