/*
 * Hands out names that are unique within a name space by splitting each into a base and a number
 * and noting, per base, which numbers are taken and whether the bare base is. A request is split,
 * settled against what its base has in use, taken and joined again; release, lookup and return
 * split in the same way and so find the same entry. The numbers sit in a layered bitmap, with
 * outliers in an ordered set. The largest released number is remembered per base for names that
 * return.
 */
#include "universe/names.h"

#include <algorithm>
#include <bit>
#include <cctype>
#include <charconv>
#include <limits>

#include "base/report.h"

namespace {

constexpr size_t kLongestBase = 120;

bool isDigit(char c) {
    return c >= '0' && c <= '9';
}

// Numbers must not be negative; those split from a name are read from digits alone. 130 lies in
// word 2, at bit 2.
size_t wordOf(int32_t number) {
    return static_cast<size_t>(number) / 64;
}
uint64_t bitOf(size_t index) {
    return uint64_t{1} << index % 64;
}

}  // namespace

// ---- Numbers

bool AR_number_set::isDense(int32_t number) const {
    return !m_levels.empty() && wordOf(number) < m_levels[0].size();
}

bool AR_number_set::contains(int32_t number) const {
    return isDense(number) ? (m_levels[0][wordOf(number)] & bitOf(static_cast<size_t>(number))) != 0
                           : m_far.contains(number);
}

bool AR_number_set::insert(int32_t number) {
    if (contains(number)) return false;
    // Counted before makeRoom(), whose limit for the bitmap's size includes the number that is
    // coming in.
    ++m_count;
    if (!isDense(number)) makeRoom(number);
    if (!isDense(number)) return m_far.insert(number).second;
    size_t index = static_cast<size_t>(number);
    for (std::vector<uint64_t>& level : m_levels) {
        uint64_t& word = level[index / 64];
        const bool noted = word != 0;
        word |= bitOf(index);
        // A word that already had a bit is marked in the levels above. The first number in its
        // word goes on: 130 sets bit 2 of word 2, then bit 2 of the summary.
        if (noted) break;
        index /= 64;
    }
    return true;
}

bool AR_number_set::erase(int32_t number) {
    if (!contains(number)) return false;
    --m_count;
    if (!isDense(number)) return m_far.erase(number) != 0;
    size_t index = static_cast<size_t>(number);
    for (std::vector<uint64_t>& level : m_levels) {
        uint64_t& word = level[index / 64];
        word &= ~bitOf(index);
        // The summary bit goes only with the last number of its word.
        if (word) break;
        index /= 64;
    }
    return true;
}

int32_t AR_number_set::largestDense() const {
    size_t index = 0;
    for (auto level = m_levels.rbegin(); level != m_levels.rend(); ++level) {
        const uint64_t word = (*level)[index];
        if (!word) return 0;
        // The highest bit chooses the word to look at one level down. For 130 the summary gives 2,
        // and bit 2 of word 2 gives 2 * 64 + 2.
        index = index * 64 + 63 - static_cast<size_t>(std::countl_zero(word));
    }
    return static_cast<int32_t>(index);
}

int32_t AR_number_set::largest() const {
    // All numbers in m_far lie beyond the bitmap, as makeRoom() moves over those that come within
    // it, so the last one there is the largest.
    return m_far.empty() ? largestDense() : *m_far.rbegin();
}

int32_t AR_number_set::next() const {
    if (largest() != std::numeric_limits<int32_t>::max()) return largest() + 1;
    // With the highest int32_t in use there is nothing above it: 1, 2 and 2147483647 give 3.
    int32_t number = largestDense() + 1;
    while (m_far.contains(number)) ++number;
    return number;
}

/// The bitmap grows with the count of numbers, so that a few high ones can't make it large.
void AR_number_set::makeRoom(int32_t number) {
    constexpr size_t kAlways = 4;
    // 1000 lies in word 15, so the bitmap grows for it only if at least 12 numbers are in use,
    // itself included; otherwise it goes to m_far.
    if (wordOf(number) >= kAlways + m_count) return;
    size_t words = m_levels.empty() ? 1 : m_levels[0].size() * 2;
    while (words <= wordOf(number)) words *= 2;

    for (size_t level = 0;; ++level, words = (words + 63) / 64) {
        if (level < m_levels.size()) {
            m_levels[level].resize(words);
        } else {
            m_levels.emplace_back(words);
            // The level below was the top until now, a single word. If it holds anything, the new
            // summary must say so, or largestDense() would take the set for empty.
            if (level && m_levels[level - 1][0]) m_levels[level][0] = 1;
        }
        if (words == 1) break;
    }
    while (!m_far.empty() && isDense(*m_far.begin())) {
        const int32_t near = *m_far.begin();
        m_far.erase(m_far.begin());
        // Taken off the count because insert() adds it again.
        --m_count;
        insert(near);
    }
}

// ---- Names

NameSpace::NameSpace(std::string ownName) : name(std::move(ownName)) {
    Base& own = bases[name];
    own.numbers = std::make_unique<AR_number_set>();
    own.numbers->insert(1);
}

std::unique_ptr<NameSpace> Ar_New_Name_Space(const char* name) {
    return std::make_unique<NameSpace>(name ? name : "");
}

// The number is cut off before the base is shortened: a longest name with a number stays what it is when it is
// split again.
Ar_SplitName Ar_Split_Name(std::string_view name) {
    Ar_SplitName split;
    size_t digits = name.size();
    while (digits > 0 && isDigit(name[digits - 1])) --digits;
    // "arm#12" gives the base "arm" and 12; "arm12" and "arm#" have no number and stay whole.
    if (digits > 0 && digits < name.size() && name[digits - 1] == Ar_Name_Separator) {
        const char* end = name.data() + name.size();
        // A number that is too large is a part of the base name.
        split.hasNumber = std::from_chars(name.data() + digits, end, split.number).ec == std::errc();
        if (split.hasNumber) name = name.substr(0, digits - 1);
    }
    split.prefixed = !name.empty() && isDigit(name.front());
    if (split.prefixed) split.base = 'N';
    split.base += name.substr(0, kLongestBase - split.base.size());
    return split;
}

namespace {

std::string joined(const std::string& base, int32_t number) {
    char digits[12];
    const char* end = std::to_chars(digits, digits + sizeof digits, number).ptr;
    std::string name;
    name.reserve(base.size() + 1 + static_cast<size_t>(end - digits));
    name.append(base).push_back(Ar_Name_Separator);
    return name.append(digits, static_cast<size_t>(end - digits));
}

/// Turns a request into the name it gets: the number it must carry, if any. True when that was changed.
bool settle(const NameSpace::Base& base, bool reuseNumbers, Ar_SplitName& split) {
    const AR_number_set* numbers = base.numbers.get();
    // With 1 and 5 in use, 3 stays while numbers are reused and becomes 6 when they aren't; 5
    // becomes 6 either way.
    if (split.hasNumber) {
        const bool stays =
            !numbers || (reuseNumbers ? !numbers->contains(split.number) : split.number > numbers->largest());
        if (stays) return false;
    } else if (reuseNumbers && !base.bare) {
        return false;
    }
    split.hasNumber = true;
    // The bare name counts as the first, so numbering behind it starts at 2.
    split.number = numbers ? numbers->next() : 2;
    return true;
}

bool isCallGood(const char* request, const std::string* name) {
    if (request && name) return true;
    rptError("SYSTEM ERROR bad call to Ar_New_Name");
    return false;
}

std::string joined(const Ar_SplitName& split) {
    return split.hasNumber ? joined(split.base, split.number) : split.base;
}

void take(NameSpace::Base& base, const Ar_SplitName& split) {
    if (!split.hasNumber) {
        base.bare = true;
        return;
    }
    if (!base.numbers) base.numbers = std::make_unique<AR_number_set>();
    base.numbers->insert(split.number);
}

}  // namespace

bool Ar_New_Name_Unique(NameSpace* space, const char* request, std::string* name) {
    if (!isCallGood(request, name) || !space) return false;
    if (space->locked) return *name = request, false;

    Ar_SplitName split = Ar_Split_Name(request);
    auto found = space->bases.find(split.base);
    const bool known = found != space->bases.end();
    if (!known) found = space->bases.try_emplace(split.base).first;
    // A base that was unknown has nothing to clash with, so even "arm#7" passes as it is. Three
    // requests for "arm" in a new space give "arm", "arm#2" and "arm#3".
    const bool renumbered = known && settle(found->second, space->reuseNumbers, split);
    take(found->second, split);
    *name = joined(split);
    return renumbered || split.prefixed;
}

bool Ar_Suggest_Name(const NameSpace* space, const char* request, std::string* name) {
    if (!isCallGood(request, name) || !space) return false;
    if (space->locked) return *name = request, false;

    Ar_SplitName split = Ar_Split_Name(request);
    const auto found = space->bases.find(split.base);
    const bool renumbered = found != space->bases.end() && settle(found->second, space->reuseNumbers, split);
    *name = joined(split);
    return renumbered || split.prefixed;
}

bool Ar_Return_Name(NameSpace* space, const char* former, std::string* name) {
    if (!isCallGood(former, name) || !space) return false;
    if (space->locked) return *name = former, false;

    Ar_SplitName split = Ar_Split_Name(former);
    const bool isTaken = Ar_Name_In_Use(space, former);
    NameSpace::Base& base = space->bases[split.base];
    if (isTaken) {
        const auto released = space->released.find(split.base);
        split.hasNumber = true;
        split.number = base.numbers ? base.numbers->next() : 2;
        // Going above the released numbers leaves them for their former owners: with 2 in use and
        // 5 the largest given back, a returning "arm#2" becomes "arm#6", and "arm#5" is still
        // free. The test against the highest int32_t keeps the addition from overflowing.
        if (released != space->released.end() && released->second < std::numeric_limits<int32_t>::max())
            split.number = std::max(split.number, released->second + 1);
    }
    take(base, split);
    *name = joined(split);
    return isTaken || split.prefixed;
}

bool Ar_Release_Name(NameSpace* space, const char* name) {
    if (!space || !name || space->locked) return false;
    const Ar_SplitName split = Ar_Split_Name(name);
    const auto found = space->bases.find(split.base);
    if (found == space->bases.end()) return false;

    NameSpace::Base& base = found->second;
    if (split.hasNumber) {
        if (split.number == 1 && split.base == space->name) return false;
        if (!base.numbers || !base.numbers->erase(split.number)) return false;
        // This record is kept apart from the base's entry, so it outlives it when the last name
        // goes.
        int32_t& released = space->released[split.base];
        released = std::max(released, split.number);
        if (base.numbers->empty()) base.numbers.reset();
    } else {
        if (!base.bare) return false;
        base.bare = false;
    }
    // Without this, a base with no names left would still count as known, and with reuseNumbers
    // off its bare name would come back as number 2.
    if (!base.numbers && !base.bare) space->bases.erase(found);
    return true;
}

bool Ar_Name_In_Use(const NameSpace* space, const char* name) {
    if (!space || !name || space->locked) return false;
    const Ar_SplitName split = Ar_Split_Name(name);
    const auto found = space->bases.find(split.base);
    if (found == space->bases.end()) return false;
    const NameSpace::Base& base = found->second;
    return split.hasNumber ? base.numbers && base.numbers->contains(split.number) : base.bare;
}

void Ar_Seed_Name_Space(NameSpace* space, const char* name) {
    if (!space) return;
    if (!name) return rptError("SYSTEM ERROR bad call to Ar_Seed_Name_Space");
    const Ar_SplitName split = Ar_Split_Name(name);
    const auto [place, isNew] = space->bases.try_emplace(split.base);
    // The base alone decides: after "arm", "arm#2" is a duplicate, too.
    if (!isNew) return rptError("Error: duplicate name in Ar_Seed_Name_Space\n");
    take(place->second, split);
}

void Ar_Name_Space_lock(NameSpace* space) {
    if (space) space->locked = true;
}
void Ar_Name_Space_unlock(NameSpace* space) {
    if (space) space->locked = false;
}
bool Ar_Name_Space_set_option(NameSpace* space, bool reuseNumbers) {
    if (!space) return false;
    space->reuseNumbers = reuseNumbers;
    return true;
}

std::string fileSafeName(std::string name, bool keepForeign) {
    // As unsigned char, bytes from 0x80 up stay positive, which the comparison and std::isalnum()
    // need. "a b/c#2" becomes "abc#2".
    std::erase_if(name, [&](unsigned char c) {
        if (c >= 0x80) return !keepForeign || c == 0xC0 || c == 0xC1 || c > 0xF4;  // no byte of UTF-8
        return !std::isalnum(c) && c != '#' && c != '-' && c != '_';
    });
    return name.empty() ? "N" : name;
}
