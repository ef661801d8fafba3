#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "base/report.h"
#include "base/signals.h"
#include "base/undo.h"
#include "events/events.h"
#include "events/mesh_curves.h"

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

std::vector<std::string> heard;

/// Records never opened by the bus: an address is enough.
Dag_node* node(int i = 1) {
    return reinterpret_cast<Dag_node*>(static_cast<uintptr_t>(i) * 16);
}

template <char Name>
void hears(int code, Dag_node*) {
    heard.push_back(Name + std::to_string(code));
}
void hearsTwo(int code, Dag_node*, Dag_node*) {
    heard.push_back(std::to_string(code));
}

struct Bus : testing::Test {
    void SetUp() override { heard.clear(); }
};

// A static object connects before main and sends after it. The program's exit code tells when that fails.
struct EarlyAndLate {
    EarlyAndLate() { MSG_connect_user_colors_modified(count); }
    ~EarlyAndLate() {
        MSG_send_user_colors_modified();
        if (calls != 2) std::_Exit(3);
    }
    static void count(int) { ++calls; }
    static inline int calls = 0;
} earlyAndLate;

TEST_F(Bus, StaticInitialisersAreHeard) {
    MSG_send_user_colors_modified();
    EXPECT_EQ(EarlyAndLate::calls, 1);
}

TEST_F(Bus, HandlersRunOnceInTheOrderTheyConnected) {
    auto* first = MSG_connect_dag_deleted(hears<'a'>);
    MSG_connect_dag_deleted(hears<'b'>);
    EXPECT_EQ(MSG_connect_dag_deleted(hears<'a'>), first);
    MSG_send_dag_deleted(node());
    EXPECT_THAT(heard, ElementsAre("a1", "b1"));

    MSG_disconnect_dag_deleted(hears<'a'>);
    MSG_send_dag_deleted(node());
    EXPECT_THAT(heard, ElementsAre("a1", "b1", "b1"));
    MSG_disconnect_dag_deleted(hears<'b'>);
}

void dropsItselfAndNext(int, Dag_node*) {
    heard.push_back("drops");
    MSG_disconnect_dag_deleted(dropsItselfAndNext);
    MSG_disconnect_dag_deleted(hears<'a'>);
}

TEST_F(Bus, HandlersMayDisconnectWhileTheyRun) {
    MSG_connect_dag_deleted(dropsItselfAndNext);
    MSG_connect_dag_deleted(hears<'a'>);
    MSG_connect_dag_deleted(hears<'b'>);
    MSG_send_dag_deleted(node());
    MSG_send_dag_deleted(node());
    EXPECT_THAT(heard, ElementsAre("drops", "b1", "b1"));
    MSG_disconnect_dag_deleted(hears<'b'>);
}

TEST_F(Bus, MembersAreHeardForAsLongAsTheirClientLives) {
    struct Listener : qxRTB::SignalClient {
        Listener() { MSG_signal_dag_deleted().connect(this, this, &Listener::deleted); }
        void deleted(int code, Dag_node*) { heard.push_back(std::to_string(code)); }
    };
    {
        Listener listener;
        MSG_send_dag_deleted(node());
    }
    MSG_send_dag_deleted(node());
    EXPECT_THAT(heard, ElementsAre("1"));
}

TEST_F(Bus, SwitchedOffAndNullEventsStaySilent) {
    MSG_connect_dag_deleted(hears<'a'>);
    MSG_connect_dag_instanced(hearsTwo);
    EXPECT_TRUE(MSG_setNodeMessagesEnabled(false));
    MSG_send_dag_deleted(node());
    MSG_send_dag_instanced(node(), node());
    EXPECT_FALSE(MSG_setNodeMessagesEnabled(true));
    EXPECT_THAT(heard, IsEmpty());

    MSG_send_dag_deleted(nullptr);
    MSG_send_dag_instanced(nullptr, node());
    EXPECT_THAT(heard, ElementsAre("2"));
    MSG_disconnect_dag_deleted(hears<'a'>);
    MSG_disconnect_dag_instanced(hearsTwo);
}

TEST_F(Bus, PickListEventsCanBeSuspended) {
    static int calls;
    calls = 0;
    auto count = [](int) { ++calls; };
    MSG_connect_pick_list_modified(count);
    EXPECT_FALSE(MSG_suspendPickListMessages());
    MSG_send_pick_list_modified();
    EXPECT_TRUE(MSG_resumePickListMessages());
    EXPECT_EQ(calls, 0);
    MSG_send_pick_list_modified();
    EXPECT_EQ(calls, 1);
    MSG_disconnect_pick_list_modified(count);
}

// Programs subscribe with these numbers.
TEST_F(Bus, NumbersReachTheirOwnSignal) {
    const std::pair<int, int> open[] = {{1, 2},     {4, 23},    {25, 26},   {29, 32},   {34, 34},
                                        {36, 43},   {45, 55},   {58, 59},   {63, 65},   {67, 68},
                                        {70, 73},   {76, 79},   {81, 83},   {86, 86},   {90, 93},
                                        {95, 95},   {99, 103},  {110, 110}, {112, 114}, {129, 134},
                                        {140, 140}, {143, 143}, {148, 148}, {158, 161}, {163, 165}};
    std::map<int, std::vector<qxRTB::SignalBase*>> signals;
#define EVENT(code, name, ...) signals[code].push_back(&MSG_signal_##name());
#define CASCADE(code, name, ...) signals[code].push_back(&MSG_signal_##name());
#include "events/events.def"
    auto connected = [&] {
        std::vector<int> codes;
        for (auto& [code, ofCode] : signals)
            for (auto* signal : ofCode)
                if (signal->findGlobalCallback(reinterpret_cast<MSG_Handler>(hearsTwo)))
                    codes.push_back(code);
        return codes;
    };

    for (int code = -1; code < 300; ++code) {
        const bool isOpen = std::any_of(std::begin(open), std::end(open), [&](auto& range) {
            return range.first <= code && code <= range.second;
        });
        MSG_connectByType(code, nullptr);
        MSG_connectByType(code, reinterpret_cast<MSG_Handler>(hearsTwo));
        if (isOpen)
            EXPECT_THAT(connected(), ElementsAre(code == 49 ? 113 : code));
        else
            EXPECT_THAT(connected(), IsEmpty()) << code;
        MSG_disconnectByType(code, reinterpret_cast<MSG_Handler>(hearsTwo));
        EXPECT_THAT(connected(), IsEmpty()) << code;
    }
}

TEST_F(Bus, EventsThatShareASignalDifferInTheirCode) {
    MSG_connectByType(MSG_code_dag_instanced, reinterpret_cast<MSG_Handler>(hearsTwo));
    MSG_send_dag_instanced(node(), node());
    MSG_send_dag_uninstanced(node(), node());
    MSG_disconnect_dag_uninstanced(hearsTwo);
    MSG_send_dag_instanced(node(), node());
    EXPECT_THAT(heard, ElementsAre("2", "3"));
}

TEST_F(Bus, TracePrintsWhatIsSent) {
    auto* surface = reinterpret_cast<Spline_surface*>(uintptr_t(0xabc));
    auto* camera = reinterpret_cast<AR_camera_info*>(uintptr_t(0xca));
    qx::ReportCapture report;
    MSG_setTrace(1);
    MSG_send_spline_surface_deleted(node(), surface);
    MSG_send_layers_enabled(0);
    MSG_send_pre_store("a%sb.wire", 7);
    MSG_send_camera_renamed("front", camera);  // the name isn't printed
    MSG_send_canvas_added(1ull << 40);
    MSG_send_dag_disp_modified(node(), 8, true, 0);
    MSG_send_subdiv_modified(node());  // has no trace

    MSG_setNodeMessagesEnabled(false);
    MSG_send_dag_deleted(node());
    MSG_send_layer_assign_dag(node(), 4, 1);  // the one that is traced even so
    MSG_setNodeMessagesEnabled(true);
    MSG_setTrace(0);
    MSG_send_dag_deleted(node());
    EXPECT_EQ(report.text(),
              "#MESSAGE#:  Sending 'spline_surface_deleted 0x10 0xabc'\n"
              "#MESSAGE#:  Sending 'layers_enabled = OFF'\n"
              "#MESSAGE#:  Sending 'pre_store a%sb.wire 7'\n"
              "#MESSAGE#:  Sending 'camera_renamed 0xca'\n"
              "#MESSAGE#:  Sending 'canvas added 1099511627776 '\n"
              "#MESSAGE#:  Sending 'dag_disp_modified 0x10 1 0'\n"
              "#MESSAGE#:  Sending 'layer_assign_dag 0x10 4'\n");
}

TEST_F(Bus, UndoAndRedoAreAnnounced) {
    struct Change : qxUndo::Command {
        using Command::Command;
        bool apply() override { return heard.push_back("apply"), true; }
        bool undo() override { return heard.push_back("undo"), true; }
    };
    auto hearsUndo = [](int code, bool ended) {
        heard.push_back(std::to_string(code) + (ended ? " ended" : " begins"));
    };
    MSG_connect_undo_called(hearsUndo);
    MSG_connect_redo_called(hearsUndo);

    auto* manager = qxUndo::getInstalledManager();
    (new Change(manager->openGroup("change")))->doIt();
    manager->closeGroup();
    manager->undo();
    manager->redo();
    EXPECT_THAT(heard,
                ElementsAre("apply", "104 begins", "undo", "104 ended", "105 begins", "apply", "105 ended"));

    manager->clear();
    MSG_disconnect_undo_called(hearsUndo);
    MSG_disconnect_redo_called(hearsUndo);
}

TEST_F(Bus, SentReferencesAreUsedUp) {
    struct Curve : qx::ReferenceCount {};
    qxRTB::Signal<int, qx::Reference<Curve>> signal;
    qxRTB::SignalClient client;
    qx::Reference<Curve> kept;
    signal.connect(&client, [&](int, qx::Reference<Curve> curve) { kept = curve; });

    qx::Reference<Curve> curve = new Curve;
    const qx::Reference<Curve> other = curve;
    MSG_sendReference(signal, 173, curve);
    EXPECT_FALSE(curve);
    EXPECT_EQ(kept, other);
    EXPECT_EQ(other->refCount(), 2);
}

}  // namespace
