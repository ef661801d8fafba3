// Which side of a line is its left one, and which end its first, where the panel below is mirrored. What a command has made is mirrored
// with the panel. Older versions went by what was seen instead, and users chose their sides by that: where a panel was mirrored when such a
// scene is read, its commands keep left and right as they were seen there.
#pragma once
#include "commands/command.h"

enum class Hand : int32_t {
    Unknown,  ///< while a file is read that doesn't tell
    AsDrawn,
    AsSeen  ///< on the mirrored panel: the other way round than it was drawn
};

/// `struct SymmetricFillet final : WithHand<CommandOf<SymmetricFillet>>`. The kind lists `hand` among its fields.
template <class Base>
struct WithHand : Base {
    Hand hand = Hand::AsDrawn;

    bool areSidesAsSeen() const { return hand == Hand::AsSeen; }
    void read(ioReadContext& io) override {
        hand = Hand::Unknown;
        Base::read(io);
        settleHand();
    }
    void readFormer(ioReadContext& io, int list) override {
        hand = Hand::Unknown;
        Base::readFormer(io, list);
        settleHand();
    }

 protected:
    /// Sides are the other ones now than they were when the file was stored. The first input tells for all.
    virtual bool wouldChangeSides() const {
        const std::vector<CommandThing> read = this->things().constructors;
        const CommandThing first = read.empty() ? CommandThing() : read.front();
        bool isOther = DagNodeInstance(first.node, first.path()).isMirrored();
        // Turned round, it took the height to the other side, but not left and right.
        if constexpr (requires { this->turnedGrounds; }) isOther ^= this->turnedGrounds.has(first.node);
        return isOther;
    }

 private:
    void settleHand() {
        if (hand == Hand::Unknown) hand = wouldChangeSides() ? Hand::AsSeen : Hand::AsDrawn;
    }
};
