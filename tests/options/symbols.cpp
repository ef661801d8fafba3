/*
 * Checks the symbols that hold option values: ranges, locks, saved values and clones, then links,
 * references and functions. The tests of links set a value and then announce it, and linked
 * symbols take it over while listeners hear of it. Much of the care goes to listeners that
 * interfere during such a pass, by announcing again, throwing, relinking or deleting symbols. What
 * has to hold afterwards is that connected symbols agree and that no reference points to a deleted
 * target.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "options/references.h"
#include "options/table.h"
#include "options/values.h"

namespace {

TEST(Symbols, ANumberStaysInItsRange) {
    // `first` is what a start value of 0 becomes within the range: 10 for 10 to 20, -10 for -20 to
    // -10. A minimum above the maximum means no range, so -7 stays as it is.
    struct {
        int minimum, maximum, first, assigned, after;
    } cases[] = {{10, 20, 10, 99, 20}, {-20, -10, -10, -99, -20}, {5, 3, 0, -7, -7}};
    for (auto& c : cases) {
        TuiIntegerSymbol symbol("n", c.minimum, c.maximum);
        EXPECT_EQ(symbol.value(), c.first);
        symbol.setValue(c.assigned);
        EXPECT_EQ(symbol.value(), c.after);
    }
    TuiFloatSymbol none("f", 7, 1, 1, TUI_NO_UNITS);
    EXPECT_FALSE(none.hasRange());
    EXPECT_EQ(none.value(), 7);

    TuiIntegerSymbol later("n", 15);
    later.setLocked(1);
    // While locked, a new range leaves the value of 15 alone; the same call after unlocking brings
    // it down to 10.
    later.setRange(0, 10);
    EXPECT_EQ(later.value(), 15);
    later.setLocked(0);
    later.setRange(0, 10);
    EXPECT_EQ(later.value(), 10);
}

TEST(Symbols, CommitAndRevertMoveTheSavedValue) {
    TuiStringSymbol text("t", nullptr);
    text.setValue("");
    EXPECT_TRUE(text.isModified());  // null and empty differ
    text.revert();
    EXPECT_EQ(text.value(), nullptr);
    text.set("kept");
    text.setLocked(1);
    // A lock refuses the new value but not the commit, which still saves the one that was set
    // before.
    text.set("refused");
    text.commit();
    EXPECT_STREQ(text.savedValue(), "kept");

    TuiFloatSymbol number("f", 1.0);
    // Differences up to some limit between 5e-10 and 2e-9 don't count as a change. Single
    // precision couldn't tell either number from 1.
    number.setValue(1 + 5e-10);
    EXPECT_FALSE(number.isModified());
    number.setValue(1 + 2e-9);
    EXPECT_TRUE(number.isModified());
}

TEST(Symbols, AClonedSymbolIsItsEqual) {
    const float triple[3] = {1, 2, 3};
    const double array[2] = {4, 5};
    TuiIntegerSymbol integer("a", 2, 9);
    TuiBoolSymbol boolean("b", true);
    TuiDoubleSymbol number("c", 0.3, 0.1, 0.7, TUI_LINEAR);
    TuiStringSymbol text("d", "x");
    TuiTripleSymbol three("e", triple);
    TuiDoubleArraySymbol many("f", array, 2);
    for (TuiSymbol* symbol :
         std::initializer_list<TuiSymbol*>{&integer, &boolean, &number, &text, &three, &many}) {
        const auto copy = symbol->clone();
        // Dereferenced, so that the dynamic types are compared and a clone of some base type would
        // be noticed.
        EXPECT_EQ(typeid(*copy), typeid(*symbol));
        EXPECT_EQ(copy->compare(*symbol), 0) << symbol->name();
        EXPECT_EQ(copy->hasRange(), symbol->hasRange());
    }
}

/// A ring of linked integers that notes who announced what.
struct Ring {
    Ring() {
        for (auto* symbol : {&a, &b, &c, &d})
            symbol->modified.connect(&client, [this](TuiSymbol* s, bool) { heard += s->name(); });
        // The last link closes the ring, so a change can come back to where it began.
        b.link(a), c.link(b), d.link(c), a.link(d);
    }
    TuiIntegerSymbol a{"a"}, b{"b"}, c{"c"}, d{"d"};
    std::string heard;
    // Declared last and thus destroyed first, before the text and the symbols that its listeners
    // use.
    qxRTB::SignalClient client;
};

TEST(Links, AChangeRunsThroughARingOnce) {
    Ring ring;
    ring.a.set(5);
    ring.a.valueChanged(false, false);
    // Three times 5: each of the others took the value over, and each was heard once. The symbol
    // that began isn't told of its own change.
    EXPECT_EQ(ring.b.value() + ring.c.value() + ring.d.value(), 15);
    EXPECT_EQ(ring.heard.size(), 3u);
    EXPECT_EQ(ring.heard.find('a'), std::string::npos);
}

TEST(Links, AChangeEndsAlthoughEveryListenerAnnouncesItAgain) {
    Ring ring;
    qxRTB::SignalClient client;
    for (auto* symbol : {&ring.a, &ring.b, &ring.c, &ring.d})
        symbol->modified.connect(&client, [&](TuiSymbol* changed, bool) {
            // Nothing has a new value here, so these announcements must end by themselves instead
            // of going round the ring for ever.
            changed->valueChanged(false, false);
            ring.a.valueChanged(false, false);
        });
    ring.a.set(5);
    ring.a.valueChanged(false, false);
    EXPECT_EQ(ring.heard.size(), 3u);
}

TEST(Links, AListenerThatThrowsLeavesTheLinksWorking) {
    Ring ring;
    {
        qxRTB::SignalClient client;
        ring.c.modified.connect(&client, [](TuiSymbol*, bool) { throw std::runtime_error("no"); });
        ring.a.set(5);
        EXPECT_THROW(ring.a.valueChanged(false, false), std::runtime_error);
    }
    // The throwing listener went with its client. This pass shows that the exception left no
    // half-finished state behind that would stop the next change.
    ring.a.set(6);
    ring.a.valueChanged(false, false);
    EXPECT_EQ(ring.c.value(), 6);
}

TEST(Links, AChangeIsPassedOnFromTheFarEnd) {
    TuiIntegerSymbol a("a"), b("b"), c("c"), late("late");
    b.link(a), c.link(b);
    std::string heard;
    qxRTB::SignalClient client;
    for (auto* symbol : {&b, &c})
        symbol->modified.connect(&client, [&](TuiSymbol* s, bool) { heard += s->name(); });
    c.modified.connect(&client, [&](TuiSymbol*, bool) { late.link(b); });  // while b still has its old value
    a.set(7);
    a.valueChanged(false, false);
    // The far end is told first. That lets the listener of c link `late` to b in the middle of the
    // pass, and `late` still has to end up with the new value.
    EXPECT_EQ(heard, "cb");
    EXPECT_EQ(late.value(), 7);
}

TEST(Links, ALockedSymbolKeepsItsValueAndPassesTheChangeOn) {
    TuiIntegerSymbol a("a"), b("b"), c("c");
    b.link(a), c.link(b);
    b.setLocked(1);
    a.set(3);
    a.propagate(false, true);
    EXPECT_EQ(b.value(), 0);
    EXPECT_EQ(c.value(), 3);
}

TEST(Links, AListenerMayChangeUnlinkAndDeleteWhatIsLinked) {
    Ring ring;
    qxRTB::SignalClient client;
    // One listener holds b at ten at most: its correction reaches everybody.
    ring.b.modified.connect(&client, [&](TuiSymbol*, bool) {
        // Ends the recursion: the announcement below comes back here with b at 10. The correction
        // also has to replace the 50 in a, where the change started.
        if (ring.b.value() <= 10) return;
        ring.b.set(10);
        ring.b.valueChanged(false, false);
    });
    ring.a.set(50);
    ring.a.valueChanged(false, false);
    EXPECT_EQ(ring.a.value(), 10);
    EXPECT_EQ(ring.c.value(), 10);

    TuiIntegerSymbol source("s");
    auto first = std::make_unique<TuiIntegerSymbol>("x"), second = std::make_unique<TuiIntegerSymbol>("y");
    auto removeOther = [](std::unique_ptr<TuiIntegerSymbol>& other) {
        // `other` is itself a reference, so the returned listener refers to the caller's pointer
        // and not to a parameter that is gone by then.
        return [&](TuiSymbol*, bool) { other.reset(); };
    };
    first->link(source), second->link(source);
    first->modified.connect(&client, removeOther(second));
    second->modified.connect(&client, removeOther(first));
    source.set(1);
    source.valueChanged(false, false);
    // Whichever is told first deletes the other before its turn comes, so exactly one is left.
    EXPECT_NE(first == nullptr, second == nullptr);
}

/// Symbols whose listeners change, link, unlink and delete one another. Few values, so that equal ones meet.
struct RestlessWeb {
    using Symbol = std::unique_ptr<TuiIntegerSymbol>;

    RestlessWeb() {
        for (Symbol& symbol : symbols) renew(symbol);
    }
    void renew(Symbol& symbol) {
        symbol = std::make_unique<TuiIntegerSymbol>("s", int(random() % 3));
        symbol->modified.connect(&client, [this](TuiSymbol*, bool) {
            // No edits happen during construction, when some of the slots are still empty, because
            // the count starts at 0.
            if (editsLeft > 0) edit();
        });
    }
    void edit() {
        // Counted down before anything else, as the edit may call listeners that edit in turn; the
        // count is what bounds the nesting.
        --editsLeft;
        // References to the slots, not to the symbols, so they stay valid when a nested edit
        // renews one. Both may be the same slot. Of eight choices, three link, two unlink, one
        // renews and two announce a new value.
        Symbol &a = symbols[random() % symbols.size()], &b = symbols[random() % symbols.size()];
        const unsigned choice = random() % 8;
        if (choice < 3) return a->link(*b);
        if (choice < 5) return a->unlink(*b);
        if (choice == 5) return renew(a);
        a->set(int(random() % 3));
        a->valueChanged(false, false);
    }

    // Seeded by default, so each run goes through the same sequence.
    std::mt19937 random;
    std::array<Symbol, 12> symbols;
    int editsLeft = 0;
    qxRTB::SignalClient client;
};

TEST(Links, LinkedSymbolsAgreeWhateverTheirListenersDo) {
    RestlessWeb web;
    for (int round = 0; round < 2000; ++round) {
        // One to five edits a round. The web isn't reset in between, so links pile up over the
        // rounds.
        web.editsLeft = 1 + round % 5;
        web.edit();
        for (auto& a : web.symbols)
            for (auto& b : web.symbols)
                ASSERT_TRUE(!a->isConnectedTo(*b) || a->value() == b->value()) << "in round " << round;
    }
}

TEST(References, ADeletedTargetIsForgotten) {
    auto first = std::make_unique<TuiIntegerSymbol>("1");
    TuiIntegerSymbol second("2");
    TuiSymbolRefSymbol kept("k", first.get()), moved("m", first.get());
    moved.set(&second);
    first.reset();
    EXPECT_EQ(kept.symbol(), nullptr);
    EXPECT_EQ(moved.symbol(), &second);
    // A reference to itself, which has to survive its own destruction at the end of the test.
    moved.set(&moved);
    std::unique_ptr<TuiSymbol> late;  // a reference made by a listener that hears of the deletion first
    {
        qxRTB::SignalClient client;
        // Declared after the client and so destroyed before it, while the listener is still
        // connected.
        TuiIntegerSymbol third("3");
        third.deleted.connect(&client, [&](TuiSymbol*) { late = kept.clone(); });
        kept.set(&third);
    }
    EXPECT_EQ(static_cast<TuiSymbolRefSymbol&>(*late).symbol(), nullptr);

    TuiTableReference table = new TuiSymbolTable("t");
    TuiTableRefSymbol reference("r", table.get());
    // Gives up the only counted reference to the table. The symbol's own reference doesn't keep
    // the table alive and reads as null from then on.
    table.clear();
    EXPECT_EQ(reference.symbolTable(), nullptr);
}

TEST(Functions, AnActionIsCopiedWithItsSymbol) {
    int runs = 0;
    TuiFunctionSymbol action("go", [&] { ++runs; });
    const auto copy = action.clone();
    action.set({});
    action.call();
    static_cast<TuiFunctionSymbol&>(*copy).call();
    // One run from each symbol: set({}) leaves the action in place, and only clear() takes it
    // away.
    EXPECT_EQ(runs, 2);
    action.clear();
    EXPECT_FALSE(action.get());
    EXPECT_THROW(action.invoke({}), std::bad_function_call);
}

}  // namespace
