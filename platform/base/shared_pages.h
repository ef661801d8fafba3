// A long list that is a value: copies share all pages that neither has changed. So a copy costs next to nothing, and two of them
// tell quickly where they differ.
#pragma once
#include <algorithm>
#include <array>
#include <cstddef>
#include <memory>
#include <vector>

namespace qx {

/// One thread at a time may change lists that share pages; any number may read them meanwhile, if none of them is the one that changes.
template <class T>
class SharedPages {
 public:
    size_t size() const { return m_size; }
    const T& operator[](size_t i) const {
        return m_branches[i / kBranch]->pages[i / kPage % kPage]->at[i % kPage];
    }

    /// An entry to change. Other lists keep theirs.
    T& edit(size_t i) { return own(own(m_branches[i / kBranch])->pages[i / kPage % kPage])->at[i % kPage]; }
    void push_back(const T& value) {
        if (m_size % kBranch == 0) m_branches.push_back(std::make_shared<Branch>());
        if (m_size % kPage == 0)
            own(m_branches.back())->pages[m_size / kPage % kPage] = std::make_shared<Page>();
        edit(m_size++) = value;
    }

    /// Calls visit(i) for every place where the two differ, and for those that only one of them has.
    template <class Visit>
    void eachDifference(const SharedPages& other, Visit visit) const {
        const size_t common = std::min(m_size, other.m_size);
        for (size_t from = 0; from < common;) {
            const auto &mine = m_branches[from / kBranch], &its = other.m_branches[from / kBranch];
            const size_t page = from / kPage % kPage;
            if (mine == its) {
                from = (from / kBranch + 1) * kBranch;
            } else if (mine->pages[page] == its->pages[page]) {
                from += kPage;
            } else {
                for (const size_t end = std::min(from + kPage, common); from < end; ++from)
                    if (!(mine->pages[page]->at[from % kPage] == its->pages[page]->at[from % kPage]))
                        visit(from);
            }
        }
        for (size_t i = common; i < std::max(m_size, other.m_size); ++i) visit(i);
    }
    /// How many pages this one has for itself.
    size_t pagesNotIn(const SharedPages& other) const {
        size_t count = 0;
        for (size_t i = 0; i < m_branches.size(); ++i) {
            const bool isThere = i < other.m_branches.size();
            if (isThere && m_branches[i] == other.m_branches[i]) continue;
            for (size_t k = 0; k < kPage; ++k) {
                const auto& page = m_branches[i]->pages[k];
                count += page && !(isThere && page == other.m_branches[i]->pages[k]);
            }
        }
        return count;
    }

 private:
    static constexpr size_t kPage = 64, kBranch = kPage * kPage;
    struct Page {
        std::array<T, kPage> at{};
    };
    struct Branch {
        std::array<std::shared_ptr<Page>, kPage> pages;
    };
    template <class Part>
    static Part* own(std::shared_ptr<Part>& part) {
        if (part.use_count() > 1) part = std::make_shared<Part>(*part);
        return part.get();
    }

    std::vector<std::shared_ptr<Branch>> m_branches;
    size_t m_size = 0;
};

}  // namespace qx
