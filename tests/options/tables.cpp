/*
 * Checks tables of named option values through their public calls, from single symbols up to
 * variables bound to options. A table is held by a counting reference, symbols are put in with or
 * without ownership, and each test then compares lookups, return codes and signals. The join tests
 * tie the values of two tables together. The later tests pass a null table or none and so work on
 * one global set that outlives each test, which is why their option names carry prefixes of their
 * own, and why whatever they close or install is undone before they end.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "options/arrays.h"
#include "options/bindings.h"
#include "options/global.h"
#include "options/joins.h"
#include "options/references.h"
#include "options/values.h"

using testing::ElementsAre;

namespace {

// Keeps the kind of each event in the order of arrival. The connected function holds the address
// of this object, so an instance has to stay where it was built.
struct Events {
    explicit Events(TuiSymbolTable& table) {
        table.changed.connect(&client,
                              [this](const TuiSymbolTableEvent& event) { kinds.push_back(event.kind); });
    }
    std::vector<unsigned> kinds;
    qxRTB::SignalClient client;
};

// Names in order of position, so that a test can compare the whole order after a move.
std::vector<std::string> names(const TuiSymbolTable& table) {
    std::vector<std::string> result;
    for (unsigned i = 0; i < table.numSymTables(); ++i) result.push_back(table.symTableAt(int(i))->name());
    return result;
}

TEST(Tables, OwnedSymbolsGoWithTheTableAndOthersLeaveWhenTheyDie) {
    TuiTableReference table = new TuiSymbolTable("t");
    int deleted = 0;
    qxRTB::SignalClient client;
    auto* owned = new TuiIntegerSymbol("owned");
    owned->deleted.connect(&client, [&](TuiSymbol*) { ++deleted; });
    table->addSymbol(owned, true);
    {
        // The constructor lists the symbol in the table by itself, and the end of the block
        // destroys it. It lives on the stack, so the table must not own it, and the lookup after
        // the block would find a dead object if the destructor didn't take it out.
        TuiIntegerSymbol listed(table.get(), "listed", 4);
        EXPECT_EQ(table->intValue("listed"), 4);
    }
    EXPECT_EQ(table->findSymbol("listed"), nullptr);
    // This clears the reference, not the table as `table->clear()` would. The last holder lets go,
    // the table dies and the owned symbol goes with it, which raises the count from 0 to 1.
    table.clear();
    EXPECT_EQ(deleted, 1);
}

TEST(Tables, ASecondSymbolOfANameIsListedButNotFound) {
    TuiTableReference table = new TuiSymbolTable("t");
    auto *first = new TuiIntegerSymbol("x", 1), *second = new TuiIntegerSymbol("x", 2);
    table->addSymbol(first, true);
    table->addSymbol(second, true);
    EXPECT_EQ(table->findSymbol("x"), first);
    EXPECT_EQ(table->symbols().size(), 2u);
    // Removal by name takes the one symbol that lookup finds, so the result is 1 although two
    // symbols bear the name. The second then moves up and is found in its place.
    EXPECT_EQ(table->removeSymbol("x"), 1);
    EXPECT_EQ(table->findSymbol("x"), second);
}

TEST(Tables, ASymbolListedTwiceOrRenamedLeavesNothingBehind) {
    TuiTableReference table = new TuiSymbolTable("t");
    auto* symbol = new TuiIntegerSymbol("x");
    table->addSymbol(symbol, false);
    // Adding a listed symbol again makes no second entry, whatever is passed for ownership.
    table->addSymbol(symbol, true);
    EXPECT_EQ(table->symbols().size(), 1u);
    symbol->setName("y");
    // Lookup still knows the symbol by the name it had when it was added.
    EXPECT_EQ(table->findSymbol("x"), symbol);
    table->setInteger("y", 1);
    table->removeSymbol("y");  // the renamed one answers to both names now
    // The result of 1 shows that the renamed symbol was still listed, so the removal by name
    // before it took the one that `setInteger` had made.
    EXPECT_EQ(table->removeSymbol(symbol), 1);
    EXPECT_EQ(table->findSymbol("x"), nullptr);
    EXPECT_EQ(table->findSymbol("y"), nullptr);
    // Once it is out of the table the symbol belongs to the caller again. Any name still leading
    // to it would now point at freed memory, hence the two lookups before.
    delete symbol;
}

TEST(Tables, AnOwnerMayDeleteASymbolWhenItHearsOfItsRemoval) {
    TuiTableReference table = new TuiSymbolTable("t");
    auto symbol = std::make_unique<TuiIntegerSymbol>("x");
    table->addSymbol(symbol.get(), false);
    qxRTB::SignalClient client;
    // The symbol dies inside the signal, while `removeSymbol` is still running, so the table can't
    // touch it any more after telling of the removal.
    table->changed.connect(&client, [&](const TuiSymbolTableEvent&) { symbol.reset(); });
    EXPECT_EQ(table->removeSymbol("x"), 1);
    EXPECT_EQ(symbol, nullptr);
}

/// One symbol of every kind that has a saved value, some with a range.
TuiTableReference allKinds() {
    // Both arrays end with this function while the table lives on, so the symbols need copies of
    // the numbers.
    const float triple[3] = {1, 2, 3};
    const double array[2] = {4, 5};
    TuiTableReference table = new TuiSymbolTable("all");
    // There are two texts because a string option may hold a text or none at all, and both states
    // have to survive a copy and a revert.
    for (TuiSymbol* symbol : std::initializer_list<TuiSymbol*>{
             new TuiIntegerSymbol("integer", 2, 9), new TuiBoolSymbol("bool", true),
             new TuiDoubleSymbol("double", 0.3, 0.1, 0.7, TUI_LINEAR), new TuiStringSymbol("text", "x"),
             new TuiStringSymbol("null"), new TuiTripleSymbol("triple", triple),
             new TuiDoubleArraySymbol("array", array, 2)})
        table->addSymbol(symbol, true);
    return table;
}

TEST(Tables, OneDeletionMayCauseAnother) {
    TuiTableReference table = new TuiSymbolTable("t");
    TuiSymbol *first = new TuiIntegerSymbol("first", 1), *second = new TuiIntegerSymbol("second", 2);
    // Declared after the table reference and outside the table, this symbol is a further place
    // that can hold a table.
    TuiTableRefSymbol late("late");
    qxRTB::SignalClient client;
    // Deleting the first symbol deletes the second while `removeAllSymbols` is at work, so the
    // table can't rely on a list of symbols it noted beforehand.
    first->deleted.connect(&client, [&](TuiSymbol*) { delete second; });
    // The handler tries to store a table that is already being destroyed. The symbol must end up
    // empty, for a reference taken now would outlive its target.
    table->deleted.connect(&client, [&](TuiSymbolTable* going) { late.set(going); });
    table->addSymbol(first, true);
    table->addSymbol(second, true);
    table->removeAllSymbols();
    EXPECT_TRUE(table->isEmpty());
    table.clear();
    EXPECT_EQ(late.symbolTable(), nullptr);
}

TEST(Tables, CommitAndRevertBringBackEveryValue) {
    // The copy is taken before any change and serves as the measure for all later comparisons.
    const TuiTableReference table = allKinds(), before = table->copy();
    const auto change = [&] {
        // Every kind gets a value other than its first one. The array also grows from 2 to 3
        // numbers, so a revert has to bring back the length too, and the null text becomes a real
        // one.
        const float triple[3] = {0, 0, 7};
        const double array[3] = {1, 2, 3};
        table->setInteger("integer", 5);
        table->setBool("bool", false);
        table->setDouble("double", 0.5);
        table->setString("text", "");
        table->setString("null", "no longer");
        table->setTriple("triple", triple);
        setDoubleArrayValue(table->findSymbol("array"), array, 3);
    };
    const auto differing = [&](const TuiSymbolTable& other) {
        return table->forEachSymbol(
            [&](TuiSymbol* s) { return s->compare(*other.findSymbol(s->nameView())) != 0; });
    };
    change();
    // Without this check a kind that `change` failed to alter would pass the revert test for no
    // reason.
    for (TuiSymbol* symbol : table->symbols())
        EXPECT_NE(symbol->compare(*before->findSymbol(symbol->name())), 0);
    table->forEachSymbol(&TuiSymbol::revert);
    EXPECT_FALSE(differing(*before));

    change();
    const TuiTableReference changed = table->copy();
    table->forEachSymbol(&TuiSymbol::commit);
    // The commit has made the changed values the saved ones. Copying the old values over them
    // alters the current values alone, so the revert below has to lead to `changed` and not to
    // `before`.
    for (TuiSymbol* symbol : table->symbols()) symbol->copyValue(before->findSymbol(symbol->name()));
    EXPECT_FALSE(differing(*before));
    table->forEachSymbol(&TuiSymbol::revert);
    EXPECT_FALSE(differing(*changed));
}

TEST(Tables, AClosedTableTakesOnlyTitleStates) {
    TuiTableReference table = new TuiSymbolTable("t");
    table->setInteger("x", 1);
    table->setClosed(true);
    // Both are declared after the table and so are destroyed before the reference to it. The title
    // is accepted for the beginning of its name.
    TuiIntegerSymbol other("other"), title("UI_TITLE_STATE_main");
    EXPECT_EQ(table->addSymbol(&other, false), 0);
    EXPECT_EQ(table->addSymbol(&title, false), 1);
    // The codes differ: 0 for a symbol that exists but can't be changed, -1 for one that doesn't
    // exist and can't be made.
    EXPECT_EQ(table->setInteger("x", 2), 0);
    EXPECT_EQ(table->setInteger("late", 2), -1);
    EXPECT_EQ(table->removeSymbol("x"), 0);
    table->clear();
    // Clearing a closed table does nothing, so `x` and the title are both still there.
    EXPECT_EQ(table->numSymbols(), 2u);
}

TEST(Tables, NestedTablesMoveAndAreFoundByPath) {
    TuiTableReference table = new TuiSymbolTable("t");
    for (const char* name : {"A", "B", "C"}) table->addSymTable(new TuiSymbolTable(name));
    // Connected after the three tables were added, so the list starts with the first move.
    Events events(*table);
    // The position is the one the table has afterwards: C goes from 2 to 0 and pushes A and B
    // back, then to 2 again, which restores the first order.
    table->moveSymTable(table->findSymTable("C").get(), 0);
    EXPECT_THAT(names(*table), ElementsAre("C", "A", "B"));
    table->moveSymTable(table->findSymTable("C").get(), 2);
    EXPECT_THAT(names(*table), ElementsAre("A", "B", "C"));
    EXPECT_THROW(table->removeSymTableAt(3), std::out_of_range);

    // Nested tables alone don't count as content. One symbol in any of them does, as the next
    // lines show.
    EXPECT_TRUE(table->isEmpty());
    table->findSymTable("B")->setInteger("deep", 3);
    EXPECT_FALSE(table->isEmpty());
    // All parts but the last name nested tables, and the last names the symbol. A missing table on
    // the way gives null, just as a missing symbol does.
    EXPECT_EQ(table->findSymbol(std::vector<std::string>{"B", "deep"})->type(), TUI_INTEGER);
    EXPECT_EQ(table->findSymbol(std::vector<std::string>{"X", "deep"}), nullptr);

    table->clear();
    // Clearing is told as one swap instead of a removal for each table. Neither the refused
    // removal nor the symbol set inside B shows up here.
    EXPECT_THAT(events.kinds,
                ElementsAre(TuiSymbolTableEvent::kSymTableMoved, TuiSymbolTableEvent::kSymTableMoved,
                            TuiSymbolTableEvent::kSwapped));
    EXPECT_EQ(table->name(), "t");
}

TEST(Tables, SwappedTablesHearTheirNewSymbols) {
    TuiTableReference a = new TuiSymbolTable("a"), b = new TuiSymbolTable("b");
    a->setInteger("x", 1);
    TuiSymbol* symbol = a->findSymbol("x");
    // The symbols themselves change places, so the pointer fetched before stays valid and now
    // belongs to `b`. Its signals have to follow it there.
    a->swap(*b);
    int heardA = 0, heardB = 0;
    qxRTB::SignalClient client;
    a->symbolModified.connect(&client, [&](TuiSymbol*, bool) { ++heardA; });
    b->symbolModified.connect(&client, [&](TuiSymbol*, bool) { ++heardB; });
    symbol->valueChanged(false, true);
    EXPECT_EQ(heardA, 0);
    EXPECT_EQ(heardB, 1);
    EXPECT_EQ(symbol->table(), b.get());
    // Blocking silences the table and not the symbol: the value still changes, but the count of
    // `b` stays at 1.
    b->blockModificationSignals(true);
    symbol->valueChanged(false, true);
    EXPECT_EQ(heardB, 1);
}

TEST(Joins, TheSecondTablesValuesWinAndStayInStep) {
    TuiTableReference a = new TuiSymbolTable("a"), b = new TuiSymbolTable("b");
    a->setInteger("x", 1);
    a->setInteger("onlyA", 7);
    b->setInteger("x", 2);
    // For `x`, found in both, the 2 of `b` replaces the 1 of `a`. What just one table has is added
    // to the other, so `b` gains `onlyA` with 7.
    TuiJoinSymbolTable(a.get(), b.get(), true);
    EXPECT_EQ(a->intValue("x"), 2);
    EXPECT_EQ(b->intValue("onlyA"), 7);
    b->setInteger("x", 3);
    EXPECT_EQ(a->intValue("x"), 3);
    TuiDisjoinSymbolTable(a.get(), b.get());
    b->setInteger("x", 4);
    // Parting keeps the values reached so far, so `a` stays at 3 while `b` goes on to 4.
    EXPECT_EQ(a->intValue("x"), 3);
}

TEST(Joins, ACopiedTableFollowsTheSameSymbols) {
    TuiTableReference table = new TuiSymbolTable("t");
    TuiIntegerSymbol followed("s", 9);
    table->setInteger("x", 1);
    TuiSymbolLink link = TuiSymbolLink::create("link", "x", "elsewhere");
    link.setTargetSymbol(&followed);
    table->addSymTable(link.table());

    // The copy has to take over the connection to the followed symbol as well as the values. Its
    // `x` reads 9 and later 10, while the `x` of the first table keeps its own 1.
    const TuiTableReference copy = table->copy();
    EXPECT_EQ(copy->intValue("x"), 9);
    followed.set(10);
    followed.valueChanged(false, false);
    EXPECT_EQ(copy->intValue("x"), 10);
    EXPECT_EQ(table->intValue("x"), 1);
}

TEST(GlobalOptions, AreReadAndSetByName) {
    double number = -5;
    // A null table stands for the global options. A missing name gives 0 and leaves the variable
    // as it was, so callers can put their default in it beforehand.
    EXPECT_EQ(tuiGetDouble(nullptr, "g_number", &number), 0);
    EXPECT_EQ(number, -5);
    EXPECT_EQ(tuiSetDouble(nullptr, "g_number", 0.1), 1);
    EXPECT_EQ(tuiSetDouble(nullptr, "g_number", 0.2), 1);
    EXPECT_EQ(tuiGetDouble(nullptr, "g_number", &number), 1);
    EXPECT_EQ(number, 0.2);
    // An option keeps its kind: setting a number with decimals as an integer is refused with 0.
    EXPECT_EQ(tuiSetInteger(nullptr, "g_number", 3), 0);
    // The two calls answer differently for a missing option, -1 here and 0 in the next line, so
    // one can't stand in for the other.
    EXPECT_EQ(tuiIntegerOption("g_absent"), -1);
    EXPECT_EQ(tuiGetIntegerValue("g_absent"), 0);
    EXPECT_STREQ(tuiStringOption("g_absent"), "");

    const double values[] = {1, 2};
    tuiSetDoubleArray(nullptr, "g_array", values, 2);
    EXPECT_TRUE(tuiSetDoubleArrayElement("g_array", 1, 5));
    // With two elements the last index is 1. Writing beyond it fails instead of making the array
    // longer, and reading outside it gives 0.
    EXPECT_FALSE(tuiSetDoubleArrayElement("g_array", 2, 5));
    EXPECT_EQ(tuiDoubleArrayElement("g_array", 1), 5);
    EXPECT_EQ(tuiDoubleArrayElement("g_array", -1), 0);

    tuiSetGlobalSymbolsClosed(1);
    EXPECT_EQ(tuiSetInteger(nullptr, "g_late", 3), 0);
    // The global set is shared by the whole process, so left closed it would refuse the new
    // options of later tests.
    tuiSetGlobalSymbolsClosed(0);
}

TEST(GlobalOptions, AreMadeOnceOnFirstUse) {
    TuiSymbol* number = tuiDefineFloat("d_number", 2.5);
    // A second definition gives back the symbol of the first, and its other default doesn't count
    // as a modification.
    EXPECT_EQ(tuiDefineFloat("d_number", 3.5), number);
    EXPECT_FALSE(number->isModified());
    EXPECT_EQ(tuiDefineInteger("d_number", 1), nullptr);
    // The call has to return an integer, so it makes a symbol apart from the one listed under this
    // name. Asking again returns the same one, and a search by name still leads to the first.
    TuiIntegerSymbol* integer = tuiGlobalIntegerSymbol("d_number");  // the name is taken by another kind
    EXPECT_EQ(tuiGlobalIntegerSymbol("d_number"), integer);
    EXPECT_EQ(tuiFindGlobalSymbol("d_number"), number);
    EXPECT_EQ(tuiGlobalFloatSymbol("d_number"), number);
}

TEST(GlobalOptions, AnInstalledArrayShadowsThem) {
    tuiSetInteger(nullptr, "tol", 1);
    TuiIntegerSymbol symbol("tol", 2);
    // The null at the end marks where the array stops, as no length is passed.
    TuiSymbol* array[] = {&symbol, nullptr};
    setCurrentSymbolArray(array);
    EXPECT_EQ(tuiIntegerOption("tol"), 2);
    // The installed array is a local variable, so it has to be taken out before the function
    // returns. The global value 1 was hidden meanwhile, not overwritten.
    setCurrentSymbolArray(nullptr);
    EXPECT_EQ(tuiIntegerOption("tol"), 1);
}

TEST(Bindings, CarryOptionsIntoVariablesAndBack) {
    int integer = 0;
    float colour[3] = {12.9f, 0.5f, 255};
    // Reading a binding may replace this text, and the test frees whatever is there at the end, so
    // it has to start out as allocated memory and not as a literal.
    char* text = strdup("before");
    std::vector<double> vector{1};
    const TuiOptionBinding list[] = {{"b_int", kBindInteger, 0, &integer},
                                     {"b_colour", kBindColour, 0, colour},
                                     {"b_text", kBindString, 0, &text},
                                     {"b_vector", kBindDoubleVector, 0, &vector},
                                     {nullptr, kBindInteger, 0, nullptr}};
    // None of these options exists yet. Numbers and colours then become -1 and the vector is
    // emptied, while the text keeps its old value.
    tuiReadBindings(list);
    EXPECT_EQ(integer, -1);
    EXPECT_EQ(colour[2], -1);
    EXPECT_STREQ(text, "before");
    EXPECT_TRUE(vector.empty());

    // One colour stands for three integer options, named after the binding with R, G and B added.
    for (const char* name : {"b_int", "b_colourR", "b_colourG", "b_colourB"}) tuiSetInteger(nullptr, name, 0);
    tuiSetString(nullptr, "b_text", "after");
    integer = 8;
    colour[0] = 12.9f, colour[1] = 0.5f, colour[2] = 255;
    tuiWriteBindings(list, nullptr);
    // Colour parts lose their fraction and aren't rounded: 12.9 becomes 12 and 0.5 becomes 0.
    EXPECT_EQ(tuiIntegerOption("b_colourR"), 12);
    EXPECT_EQ(tuiIntegerOption("b_colourG"), 0);
    EXPECT_STREQ(tuiStringOption("b_text"), "before");
    tuiSetString(nullptr, "b_text", "after");
    tuiReadBindings(list);
    EXPECT_EQ(integer, 8);
    EXPECT_STREQ(text, "after");
    free(text);
}

}  // namespace
