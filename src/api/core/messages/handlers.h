// The functions that a message calls.
#pragma once
#include <algorithm>
#include <cstddef>
#include <vector>

/// Functions may come and go while the list is being walked: added ones are called in the same walk, removed ones aren't.
class HandlerList {
 public:
    bool isEmpty() const {
        return std::ranges::all_of(m_functions, [](void* f) { return !f; });
    }

    /// False when it is there already.
    bool add(void* function) {
        if (std::ranges::count(m_functions, function)) return false;
        m_functions.push_back(function);
        return true;
    }
    /// False when it isn't there.
    bool remove(void* function) {
        const auto found = std::ranges::find(m_functions, function);
        if (found == m_functions.end()) return false;
        *found = nullptr;
        tidy();
        return true;
    }

    /// Leaves out those that are being called: what a handler does may lead to the same message.
    template <class Call>
    void forEachIdle(Call call) {
        forEach([&](void* function) {
            if (std::ranges::count(m_running, function)) return;
            m_running.push_back(function);
            call(function);
            std::erase(m_running, function);
        });
    }

    template <class Call>
    void forEach(Call call) {
        ++m_walks;
        for (size_t i = 0; i < m_functions.size(); ++i)
            if (void* function = m_functions[i]) call(function);
        --m_walks;
        tidy();
    }

 private:
    void tidy() {
        if (!m_walks) std::erase(m_functions, nullptr);
    }

    std::vector<void*> m_functions, m_running;
    int m_walks = 0;
};
