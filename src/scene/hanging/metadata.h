// Metadata on nodes: what tools and programs write down about a node, as a named list of labels with their values. It
// follows the node's copies and is stored with it.
#pragma once
#include <cstdint>
#include <span>
#include <string>
#include <variant>
#include <vector>

#include "scene/node_object.h"

/// The alternatives' order is that of the kind numbers in files.
using MetadataValue = std::variant<bool, int32_t, double, std::string, std::vector<double>>;

/// Makes the value an empty one of the kind. False, and nothing changes, for a number that no kind has.
bool MO_set_metadata_kind(MetadataValue& value, int32_t kind);

struct MetadataItem {
    std::string label;
    std::string value;
    std::string key;  ///< empty: the item has no typed value
    MetadataValue data = false;

    template <class Io>
    void fields(Io& io) {
        io(label, value, key);
        if (key.empty()) return;
        auto kind = static_cast<int32_t>(data.index());
        io(kind);
        if (Io::isReading && !MO_set_metadata_kind(data, kind)) return;
        std::visit([&](auto& typed) { io(typed); }, data);
    }

    bool operator==(const MetadataItem&) const = default;
};

namespace qxDMD {

/// Labels and keys are compared letter by letter; of several alike the first counts. Every edit is announced, also one
/// that finds nothing to change.
class DagNodeMetadata final : public DagNodeAttribute {
 public:
    explicit DagNodeMetadata(std::string name = {}) : m_name(std::move(name)) {}
    DagNodeMetadata* clone(DagNode& to) const override;

    // ---- On nodes. Null where there is none. A node can carry several; the oldest is the one that is found.

    static DagNodeMetadata* find(const Dag_node* node);
    static DagNodeMetadata* findByName(const std::string& name, std::span<Dag_node* const> nodes);
    static bool exists(const Dag_node* node) { return find(node); }
    /// The name is for a new one only.
    static DagNodeMetadata* getOrCreate(Dag_node* node, const std::string& name);
    static void copyTo(const Dag_node* from, Dag_node* to);
    static void copyToNodes(const Dag_node* from, std::span<Dag_node* const> nodes);
    static void deleteFrom(Dag_node* node);

    // ---- Reading. An item that isn't there is an empty one.

    const std::string& name() const { return m_name; }
    int numItems() const { return static_cast<int>(m_items.size()); }
    const MetadataItem& item(int index) const;
    const std::string& itemLabel(int index) const { return item(index).label; }
    const std::string& itemValue(int index) const { return item(index).value; }
    const std::string& itemKey(int index) const { return item(index).key; }
    const MetadataValue& itemData(int index) const { return item(index).data; }
    static int kind(const MetadataValue& value) { return static_cast<int>(value.index()); }

    // ---- Editing

    /// Sets the value of the item with that label, or appends one.
    void add(const std::string& label, const std::string& value);
    /// Appends nothing.
    void replace(const std::string& label, const std::string& value);
    void reset();

    /// The same by key: label, value and typed value are set.
    void addKeyed(const MetadataItem& item);
    void replaceKeyed(const MetadataItem& item);

    /// Behind the item of a label, with an empty one in front. Nowhere when no item has that label.
    void insertAfter(const std::string& label, const MetadataItem& item);

    /// Edits are no longer announced.
    void setQuiet() { m_quiet = true; }
    void modified();

    template <class Io>
    void fields(Io& io) {
        io(m_name, m_items);
    }

 private:
    MetadataItem* findLabel(const std::string& label);
    MetadataItem* findKey(const std::string& key);

    std::string m_name;
    std::vector<MetadataItem> m_items;
    bool m_quiet = false;
};

}  // namespace qxDMD
