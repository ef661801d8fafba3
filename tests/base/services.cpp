/*
 * Checks the basic services: counted memory, reports, text conversion, identifiers, byte order and
 * start-up steps. Several of them keep state for the whole process, so the tests compare with a
 * count taken beforehand, capture output within a scope, put a replaced report sink back, or first
 * run the initialisers that are already waiting. The identifier test goes further and forks, to
 * see that a copied process does not repeat its parent's values.
 */
#include <gtest/gtest.h>
#include <sys/wait.h>
#include <unistd.h>

#include <cstdint>
#include <cstring>
#include <mutex>
#include <set>
#include <string>
#include <thread>
#include <vector>

#include "base/bytes.h"
#include "base/error.h"
#include "base/initializer.h"
#include "base/os/memory.h"
#include "base/report.h"
#include "base/signals.h"
#include "base/text.h"
#include "base/uuid.h"

namespace {

using qxString::CString;

struct Plain {
    double values[4];
    Plain* next;
};
// `first` has no initialiser, so finding 0 in it shows that the memory was cleared, while `second`
// and `name` show that the constructor ran as well.
struct Preset {
    int first;
    int second = 2;
    std::string name;
};

TEST(Memory, RecordsComeClearAndAreCounted) {
    const qx::LiveMemory before = qx::liveMemory();
    // The heap likes to hand out what was just freed.
    for (int i = 0; i < 100; ++i) {
        auto* plain = qx::newRecord<Plain>();
        ASSERT_TRUE(plain->next == nullptr && plain->values[3] == 0);
        // Dirtying the record before it is freed makes a reused block show if it is not cleared.
        memset(static_cast<void*>(plain), 0xFF, sizeof *plain);
        qx::freeRecord(plain);
    }
    auto* preset = qx::newRecord<Preset>();
    EXPECT_TRUE(preset->first == 0 && preset->second == 2);
    preset->name.assign(100, 'x');
    char* text = qx::copyText("text");
    // Two blocks, the record and the text: the heap memory of the string inside the record is not
    // counted.
    EXPECT_EQ(qx::liveMemory().blocks, before.blocks + 2);
    // The 5 are the four letters and the terminating zero.
    EXPECT_GE(qx::liveMemory().bytes, before.bytes + static_cast<long>(sizeof(Preset)) + 5);

    text = static_cast<char*>(MA_realloc(text, 5000));
    EXPECT_STREQ(text, "text");
    EXPECT_GE(qx::liveMemory().bytes, before.bytes + 5000);
    // Freed by another thread than it was made by.
    std::thread([&] { qx::freeRecord(preset), MA_free(text); }).join();
    qx::freeRecord<Plain>(nullptr);
    // Blocks and bytes are back where they began, so the counts hold across threads and freeing a
    // null pointer changes nothing.
    EXPECT_EQ(qx::liveMemory(), before);
}

TEST(Report, DebugCodesOpenAndCloseTheirTraces) {
    qx::ReportCapture capture;
    int changes = 0;
    qxRTB::SignalClient client;
    rptDebugCodeGetModifiedSignal().connect(&client, [&] { ++changes; });

    rptDebug(1014, "a");
    // The second call changes nothing and must not raise the signal, so opening and closing give
    // two changes.
    rptDebugCodeSet(1014, true);
    rptDebugCodeSet(1014, true);
    rptDebug(1014, "b%d", 1);
    rptDebug(1015, "c");
    rptDebugCodeSet(1014, false);
    rptDebug(1014, "d");
    // Code 0 is printed without having been opened.
    rptDebug(0, "e");
    EXPECT_EQ(capture.text(), "b1e");
    EXPECT_EQ(changes, 2);
}

TEST(Report, SinksNestAndAnswerQuestions) {
    struct Yes : qx::ReportSink {
        // Its text would show up in the outer capture if a question were also passed to report().
        void report(qx::ReportKind, std::string_view) override { rptError("passed on\n"); }
        int confirm(int, int, std::string_view) override { return 64; }
    };
    qx::ReportCapture outer;
    {
        qx::ReportCapture inner;
        // A capture records the question and answers with the second argument.
        EXPECT_EQ(rptConfirm(72, 8, "Restore?"), 8);
        EXPECT_EQ(inner.text(), "Restore?");
    }
    Yes yes;
    // The sink is a local object, so the previous one has to be put back before it goes out of
    // scope.
    qx::ReportSink* previous = qx::installReportSink(&yes);
    EXPECT_EQ(rptConfirm(72, 8, "Restore?"), 64);
    qx::installReportSink(previous);
    rptError("%s\n", std::string(5000, 'x').c_str());
    // 5000 letters and the newline: long text is not cut, and the question asked of the inner
    // capture did not reach the outer one.
    EXPECT_EQ(outer.text().size(), 5001u);
}

TEST(Text, BrokenUtf8BecomesReplacementCharacters) {
    struct {
        std::string utf8;
        std::wstring wide;
    } const cases[] = {
        {"plain", L"plain"},
        {"\xC3\xA4\xE2\x82\xAC\xF0\x9F\x98\x80", L"\u00E4\u20AC\U0001F600"},
        {"a\xE2\x82z", L"a\uFFFDz"},                        // cut short in the middle
        {"a\xC3", L"a\uFFFD"},                              // ... and at the end
        {"\xC0\xAF", L"\uFFFD\uFFFD"},                      // overlong
        {"\xED\xA0\x80", L"\uFFFD\uFFFD\uFFFD"},            // a surrogate
        {"\xF4\x90\x80\x80", L"\uFFFD\uFFFD\uFFFD\uFFFD"},  // past the last character
        {std::string("a\0b", 3), std::wstring(L"a\0b", 3)},
    };
    for (const auto& each : cases) {
        EXPECT_EQ(strUtil::toWString(each.utf8), each.wide) << each.utf8;
        // A replacement character has lost the original bytes, so only intact text can be
        // converted back.
        if (each.wide.find(L'\uFFFD') == std::wstring::npos) {
            EXPECT_EQ(strUtil::toUtf8(each.wide), each.utf8);
        }
    }
    // A lone surrogate and a value beyond the last character become one replacement character
    // each.
    EXPECT_EQ(strUtil::toUtf8(std::wstring{static_cast<wchar_t>(0xD800), static_cast<wchar_t>(-1)}),
              "\xEF\xBF\xBD\xEF\xBF\xBD");
}

TEST(Text, CaseCountsForNothingButLetters) {
    EXPECT_EQ(CString("/Work/CAR.Wire").compareNoCase("/work/car.wire"), 0);
    EXPECT_LT(CString("car").compareNoCase("CARS"), 0);
    // Bytes above 127 must compare as unsigned, or they would sort before the letters.
    EXPECT_GT(CString("\xC3\xA4").compareNoCase("z"), 0);
    // The brackets differ by 0x20 just as upper and lower case letters do, but they are not
    // letters.
    EXPECT_NE(CString("[").compareNoCase("{"), 0);
    EXPECT_EQ(CString(" \t a b\n").stripSpaces(), "a b");
    EXPECT_EQ(CString(" \n").stripSpaces(), "");
    EXPECT_EQ(CString::format("%s!", std::string(2000, 'x').c_str()).size(), 2001u);
    EXPECT_EQ(CString(static_cast<const char*>(nullptr)), "");
}

TEST(Uuid, TextFormReadsBack) {
    const qxOS::Uuid uuid(0x0123abcd, 0x456789ab, 0xcdef0123, 0x456789ab);
    EXPECT_EQ(uuid.asString(), "0123abcd-4567-89ab-cdef-0123456789ab");
    EXPECT_EQ(qxOS::Uuid("0123ABCD-4567-89ab-cdef-0123456789ab"), uuid);
    // In turn: nothing, one digit short, a digit that is not hexadecimal, a wrong separator, and
    // one digit too many.
    for (const char* broken :
         {"", "0123abcd-4567-89ab-cdef-0123456789a", "0123abcd-4567-89ab-cdef-0123456789ag",
          "0123abcd+4567-89ab-cdef-0123456789ab", "0123abcd-4567-89ab-cdef-0123456789ab0"})
        EXPECT_FALSE(qxOS::Uuid(broken).valid()) << broken;
    // The first words weigh most: a 1 in the third outweighs the largest fourth.
    EXPECT_LT(qxOS::Uuid(0, 0, 0, 0xFFFFFFFF).compare({0, 0, 1, 0}), 0);
}

TEST(Uuid, StaysUniqueAcrossThreadsAndForks) {
    std::mutex mutex;
    std::set<qxOS::Uuid> all;
    std::vector<std::thread> threads;
    for (int t = 0; t < 4; ++t)
        threads.emplace_back([&] {
            for (int i = 0; i < 500; ++i) {
                // Generated outside the lock, so that the threads really do compete.
                const auto uuid = qxOS::Uuid::generate();
                std::lock_guard lock(mutex);
                all.insert(uuid);
            }
        });
    for (auto& thread : threads) thread.join();
    EXPECT_EQ(all.size(), 2000u);

    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    const pid_t child = fork();
    // Parent and child both run this line, starting from the same copied state.
    const auto words = qxOS::Uuid::generate().get();
    // The child leaves through _exit(), so that it neither goes on with the tests nor runs the
    // exit handlers it inherited.
    if (child == 0) _exit(write(ends[1], words.data(), sizeof words) == sizeof words ? 0 : 1);
    std::array<uint32_t, 4> ofChild{};
    ASSERT_EQ(read(ends[0], ofChild.data(), sizeof ofChild), static_cast<ssize_t>(sizeof ofChild));
    waitpid(child, nullptr, 0);
    close(ends[0]), close(ends[1]);
    EXPECT_NE(words, ofChild);
}

TEST(Bytes, ReverseOrder) {
    EXPECT_EQ(qxOS::swap<uint32_t>(0x01020304), 0x04030201u);
    EXPECT_EQ(qxOS::swap<int16_t>(0x0102), 0x0201);
    EXPECT_EQ(qxOS::swap(qxOS::swap(1.5)), 1.5);
    const unsigned char little[] = {0x78, 0x56, 0x34, 0x12};
    // Copying the raw bytes gives a number in the machine's own order; swapLittle() must yield the
    // same value on either kind of machine.
    uint32_t number;
    memcpy(&number, little, sizeof number);
    EXPECT_EQ(qxOS::swapLittle(number), 0x12345678u);
}

TEST(Initializer, RunsOnceInOrderPastFailures) {
    // Static, because a local struct cannot use the automatic variables of the function around it.
    static std::string ran;
    struct Step : qxUtil::Initializer {
        Step(char name, int code) : name(name), code(code) {}
        qxUtil::Error initialize() override {
            ran += name;
            return code ? qxUtil::Error(code, "step %c", name) : qxUtil::Error();
        }
        char name;
        int code;
    };
    qxUtil::Initializer::initializeAll();  // the library's own
    Step a('a', 0), b('b', 1), c('c', 2);
    { Step gone('x', 0); }
    // Both b and c fail; the first failure is returned, yet c still runs.
    EXPECT_EQ(qxUtil::Initializer::initializeAll().message(), "step b");
    Step late('d', 0);
    // Only the new step d runs now, and an error that tests as false means success; the earlier
    // failures are not repeated.
    EXPECT_FALSE(qxUtil::Initializer::initializeAll());
    EXPECT_EQ(ran, "abcd");
}

}  // namespace
