// Name spaces: each hands out names that are unique within it. A name that is taken gets '#' and a number behind it,
// one above the largest in use for that base name; released names can be given out again. However many names share a
// base, taking and releasing one costs the same.
#pragma once
#include <cstdint>
#include <memory>
#include <set>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

/// The numbers in use behind one base name: a bitmap with a summary above each 64 words of the level below. Numbers
/// far above their count would make it mostly empty and are kept apart.
class AR_number_set {
 public:
    bool contains(int32_t number) const;
    bool insert(int32_t number);  ///< false when it is in the set already
    bool erase(int32_t number);   ///< false when it isn't there
    bool empty() const { return m_count == 0; }
    int32_t largest() const;  ///< 0 for an empty set
    /// The number for a new name: the largest plus 1, or the largest that leaves room above it.
    int32_t next() const;

 private:
    bool isDense(int32_t number) const;
    int32_t largestDense() const;
    void makeRoom(int32_t number);

    std::vector<std::vector<uint64_t>> m_levels;  // the last one is a single word
    std::set<int32_t> m_far;
    size_t m_count = 0;
};

struct NameSpace {
    explicit NameSpace(std::string ownName);

    struct Base {
        std::unique_ptr<AR_number_set> numbers;  ///< null: no numbered name
        bool bare = false;                       ///< the base name itself is taken
    };
    struct Hash : std::hash<std::string_view> {
        using is_transparent = void;
    };
    std::unordered_map<std::string, Base, Hash, std::equal_to<>> bases;
    std::unordered_map<std::string, int32_t>
        released;      ///< the largest number that any name of a base gave back
    std::string name;  ///< number 1 behind it is never given out
    bool locked = false;
    bool reuseNumbers = true;
};

std::unique_ptr<NameSpace> Ar_New_Name_Space(const char* name);

/// Takes a name: the requested one, or the nearest that is free. True when a number or a leading 'N' (for names that
/// begin with a digit) had to be added.
bool Ar_New_Name_Unique(NameSpace* space, const char* request, std::string* name);
/// The same without taking it.
bool Ar_Suggest_Name(const NameSpace* space, const char* request, std::string* name);
/// Takes a released name back, as it was. Where somebody has it now, it becomes one that nobody else gave back: they may all
/// return. True when it had to be changed.
bool Ar_Return_Name(NameSpace* space, const char* former, std::string* name);
/// False when the name isn't taken.
bool Ar_Release_Name(NameSpace* space, const char* name);
bool Ar_Name_In_Use(const NameSpace* space, const char* name);
/// Takes a reserved name. Each base name can be reserved once; another time is reported and changes nothing.
void Ar_Seed_Name_Space(NameSpace* space, const char* name);

/// While locked, names pass unchanged, and nothing is taken or released.
void Ar_Name_Space_lock(NameSpace* space);
void Ar_Name_Space_unlock(NameSpace* space);
/// Off: a requested number is kept only above all others of its base name. On from the start.
bool Ar_Name_Space_set_option(NameSpace* space, bool reuseNumbers);

/// Letters, digits, '#', '-' and '_' alone, with `keepForeign` letters of any script. An emptied name becomes "N".
std::string fileSafeName(std::string name, bool keepForeign = true);

inline constexpr char Ar_Name_Separator = '#';

struct Ar_SplitName {
    std::string base;  ///< at most 120 characters
    int32_t number = 0;
    bool hasNumber = false;
    bool prefixed = false;  ///< began with a digit and got an 'N'
};
Ar_SplitName Ar_Split_Name(std::string_view name);
