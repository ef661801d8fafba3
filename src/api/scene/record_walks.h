// Walks of programs through lists of records: wrappers of the first and the next one, and iterators.
#pragma once
#include <memory>
#include <vector>

#include "api/core/classes.h"
#include "api/core/guards.h"
#include "api/core/records/lent.h"
#include "api/core/records/scene_records.h"
#include "vorel/VoIterator.h"
#include "vorel/VoUniverse.h"

namespace api {

/// Those of a list that are of one kind, with wrappers of one class.
template <class Record, class Wrapper>
struct RecordWalk {
    const RecordList<Record>& list;
    Wrapper* (*construct)(Record* record);
    bool (*belongs)(const Record* record) = [](const Record*) { return true; };

    Record* firstRecord() const { return from(list.first()); }
    Record* recordAfter(const Record* record) const {
        return record && belongs(record) ? from(list.next(record)) : nullptr;
    }

    Wrapper* first() const { return VoUniverse::isInitialized() ? construct(firstRecord()) : nullptr; }
    Wrapper* next(const Wrapper* wrapper) const { return construct(recordAfter(behind<Record>(wrapper))); }

    /// The errors are those before the library is started and behind the last record; 0 for none.
    VoStatusCode moveOn(Wrapper* wrapper, int notStarted, int atTheEnd) const {
        const auto failed = [](int error) { return error ? fail(error) : kFailure; };
        if (!VoUniverse::isInitialized()) return failed(notStarted);
        auto* record = behind<Record>(wrapper);
        if (!record) return kInvalidArgument;
        Record* other = recordAfter(record);
        if (!other) return failed(atTheEnd);
        VoFriend::setDataOf(static_cast<VoHashable*>(static_cast<VoObject*>(seen(wrapper))), other);
        return kSuccess;
    }

    VoStatusCode apply(VoIterator* iterator, int& result) const {
        if (!iterator) return kInvalidArgument;
        for (Wrapper* wrapper = first(); wrapper;) {
            const auto owner = api::lend<VoObject>(seen(wrapper));
            result = iterator->func(owner.get());
            if (result) break;
            wrapper = next(wrapper);
        }
        return kSuccess;
    }

    int count() const {
        int count = 0;
        for (const Record* each = firstRecord(); each; each = recordAfter(each)) ++count;
        return count;
    }

    VoStatusCode deleteAll() const {
        if (!VoUniverse::isInitialized()) return api::noScene();
        // Those that a step deletes stay in the list for an undo: it is walked once.
        std::vector<std::unique_ptr<VoObject>> all;
        for (Record* each = firstRecord(); each; each = recordAfter(each))
            all.emplace_back(seen(construct(each)));
        for (const auto& each : all)
            if (VoIsValid(each.get()) && each->deleteObject() != kSuccess) return kFailure;
        return kSuccess;
    }

 private:
    Record* from(Record* record) const {
        while (record && !belongs(record)) record = list.next(record);
        return record;
    }
};

}  // namespace api
