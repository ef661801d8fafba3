// Undo data: one change of a record's field, described instead of written as a command class of its own.
#pragma once
#include <span>
#include <type_traits>
#include <vector>

#include "application/undo.h"

namespace qxHearthBase {

class UndoDataInterface {
 public:
    virtual ~UndoDataInterface() = default;
    virtual void apply() = 0;  ///< keeps the field's value and writes the new one
    virtual void undo() = 0;   ///< writes the kept value back
};

/// A field that takes a new value. One that isn't enabled leaves the field alone.
template <class T>
class UndoData final : public UndoDataInterface {
 public:
    UndoData(T* target, T value, bool enabled = true)
        : m_target(target), m_new(std::move(value)), m_enabled(enabled) {}

    void apply() override {
        if (!m_enabled) return;
        m_old = *m_target;
        *m_target = m_new;
    }
    void undo() override {
        if (m_enabled) *m_target = m_old;
    }

 private:
    T* m_target;
    T m_new;
    T m_old{};
    bool m_enabled;
};

/// A flag word: the bits outside `mask` go, those of `bits` are set. Undo restores the whole word.
template <class T>
class UndoDataFlags final : public UndoDataInterface {
 public:
    UndoDataFlags(T* target, uint32_t bits, uint32_t mask, bool enabled = true)
        : m_target(target), m_bits(bits), m_mask(mask), m_enabled(enabled) {}

    void apply() override {
        if (!m_enabled) return;
        m_old = *m_target;
        *m_target = static_cast<T>((static_cast<uint32_t>(m_old) & m_mask) | m_bits);
    }
    void undo() override {
        if (m_enabled) *m_target = m_old;
    }

 private:
    T* m_target;
    uint32_t m_bits;
    uint32_t m_mask;
    T m_old{};
    bool m_enabled;
};

/// A run of values, as long as the new ones.
template <class T>
class UndoDataArray final : public UndoDataInterface {
 public:
    UndoDataArray(T* target, std::span<const T> values, bool enabled = true)
        : m_target(target), m_new(values.begin(), values.end()), m_enabled(enabled) {}

    void apply() override {
        if (!m_enabled) return;
        m_old.assign(m_target, m_target + m_new.size());
        std::copy(m_new.begin(), m_new.end(), m_target);
    }
    void undo() override {
        if (m_enabled) std::copy(m_old.begin(), m_old.end(), m_target);
    }

 private:
    T* m_target;
    std::vector<T> m_new;
    std::vector<T> m_old;
    bool m_enabled;
};

/// Does and undoes one data object. The hooks run after every apply and every undo.
class UndoCmdData : public qxUndo::Command {
 public:
    /// `record` is the one whose field the data object changes.
    UndoCmdData(qxUndo::Group* group, const void* record, std::unique_ptr<UndoDataInterface> data)
        : Command(group), m_record(this, record), m_data(std::move(data)) {}

    bool apply() override;
    bool undo() override;
    size_t getNumBytesUsed() const override { return sizeof(*this); }

 protected:
    virtual void afterApply() {}
    virtual void afterUndo() {}

 private:
    Touched<const void> m_record;
    std::unique_ptr<UndoDataInterface> m_data;
};

/// Does data objects of one record in the order they were appended and undoes them in reverse.
class UndoCmdDataList : public qxUndo::Command {
 public:
    UndoCmdDataList(qxUndo::Group* group, const void* record) : Command(group), m_record(this, record) {}

    void append(std::unique_ptr<UndoDataInterface> data) { m_data.push_back(std::move(data)); }
    template <class T>
    void append(T* target, std::type_identity_t<T> value) {
        append(std::make_unique<UndoData<T>>(target, std::move(value)));
    }
    void appendFlags(int* target, uint32_t bits, uint32_t mask) {
        append(std::make_unique<UndoDataFlags<int>>(target, bits, mask));
    }
    void appendArray(double* target, std::span<const double> values) {
        append(std::make_unique<UndoDataArray<double>>(target, values));
    }

    bool apply() override;
    bool undo() override;
    size_t getNumBytesUsed() const override;

 protected:
    virtual void afterApply() {}
    virtual void afterUndo() {}

 private:
    Touched<const void> m_record;
    std::vector<std::unique_ptr<UndoDataInterface>> m_data;
};

/// What a handle needs to edit its record undoably, field by field. Handles that follow their edits up (an
/// event, a redraw) make a command class of their own.
class UndoCmdDataMixin {
 public:
    /// Runs the edit in the open undo group; with none open it is made once, for good.
    void runData(std::unique_ptr<UndoDataInterface> data) const;
    template <class T>
    void runData(T* target, std::type_identity_t<T> value) const {
        runData(std::make_unique<UndoData<T>>(target, std::move(value)));
    }
    void runFlags(int* target, uint32_t bits, uint32_t mask) const {
        runData(std::make_unique<UndoDataFlags<int>>(target, bits, mask));
    }
    void runArray(double* target, std::span<const double> values) const {
        runData(std::make_unique<UndoDataArray<double>>(target, values));
    }

 protected:
    ~UndoCmdDataMixin() = default;
    virtual const void* editedRecord() const = 0;
    virtual std::unique_ptr<UndoCmdData> makeCommand(qxUndo::Group* group,
                                                     std::unique_ptr<UndoDataInterface> data) const;
};

}  // namespace qxHearthBase
