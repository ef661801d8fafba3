// Joining many pieces without copying the growing whole for each of them.
#pragma once
#include <iterator>
#include <span>
#include <vector>

/// Joins neighbours where `join(left, right)` answers true, which has then put the right one into the left one. Halves are
/// joined to halves.
template <class Piece, class Join>
std::vector<Piece> joinNeighbours(std::span<Piece> pieces, Join join) {
    std::vector<Piece> joined;
    if (pieces.size() < 2) {
        for (Piece& piece : pieces) joined.push_back(std::move(piece));
        return joined;
    }
    joined = joinNeighbours(pieces.first(pieces.size() / 2), join);
    std::vector<Piece> rest = joinNeighbours(pieces.subspan(pieces.size() / 2), join);
    const bool isOne = join(joined.back(), rest.front());
    joined.insert(joined.end(), std::make_move_iterator(rest.begin() + isOne),
                  std::make_move_iterator(rest.end()));
    return joined;
}
