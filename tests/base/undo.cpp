#include "base/undo.h"

#include <gtest/gtest.h>

namespace {

struct Append : qxUndo::Command {
    Append(qxUndo::Group* group, std::string& text, char c) : Command(group, "append"), text(text), c(c) {}
    bool apply() override { return text.push_back(c), true; }
    bool undo() override { return text.pop_back(), true; }
    std::string& text;
    char c;
};

TEST(Undo, NestedGroupsAreReplayedInOrder) {
    qxUndo::Manager manager;
    std::string text;
    auto add = [&](char c) { (new Append(manager.current(), text, c))->doIt(); };

    manager.openGroup("outer");
    add('a');
    manager.openGroup("inner");
    add('b');
    manager.openGroup("innermost");
    add('c');
    manager.closeGroup();
    manager.closeGroup();
    add('d');
    manager.closeGroup();
    manager.openGroup("second");
    add('e');
    manager.closeGroup();

    ASSERT_EQ(text, "abcde");
    EXPECT_TRUE(manager.undo());
    EXPECT_EQ(text, "abcd");
    EXPECT_TRUE(manager.undo());
    EXPECT_EQ(text, "");
    EXPECT_FALSE(manager.undo());
    EXPECT_TRUE(manager.redo());
    EXPECT_TRUE(manager.redo());
    EXPECT_EQ(text, "abcde");
    EXPECT_FALSE(manager.redo());
}

}  // namespace
