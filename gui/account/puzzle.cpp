/*
 * Reads a sliding puzzle from the service's JSON, whole or not at all, and records how the piece
 * is slid. In a track `begin` drops the old points and sets the time that later ones are counted
 * from, `move` thins them out and `end` adds the last one regardless.
 */
#include "account/puzzle.h"

#include <cmath>
#include <string_view>

#include "base/base64.h"
#include "base/text.h"

namespace torvale {
namespace {

constexpr int64_t kMostPixels = 2000, kLeastMilliseconds = 16;
constexpr size_t kMostPoints = 200;

std::vector<uint8_t> read_image(const json::Value& answer, std::string_view name) {
    const auto* url = answer.find<std::string>(name);
    const auto parts = url ? split_once(*url, ";base64,") : std::nullopt;
    if (!parts ||
        !is_one_of(parts->first, {"data:image/png", "data:image/jpeg", "data:image/webp"}))
        return {};
    return from_base64(parts->second).value_or(std::vector<uint8_t>());
}

}  // namespace

std::optional<Puzzle> Puzzle::read(const json::Value& answer) {
    bool is_whole = true;
    // One missing or out-of-range number clears `is_whole` for good, and the check after the
    // reading rejects the puzzle.
    const auto number = [&](std::string_view name) {
        const auto* found = answer.find<int64_t>(name);
        is_whole = is_whole && found && *found >= 0 && *found <= kMostPixels;
        return is_whole ? *found : 0;
    };
    const auto* id = answer.find<std::string>("captcha_id");
    Puzzle puzzle{.id = id ? *id : "",
                  .background = read_image(answer, "background"),
                  .piece = read_image(answer, "piece"),
                  .width = number("width"),
                  .height = number("height"),
                  .piece_width = number("piece_width"),
                  .piece_height = number("piece_height"),
                  .piece_y = number("piece_y")};
    if (!id || !is_whole || puzzle.background.empty() || puzzle.piece.empty() ||
        puzzle.height == 0 || puzzle.range() <= 0)
        return {};
    return puzzle;
}

void PuzzleTrack::begin(double x, double now) {
    points_.clear();
    began_ = now;
    add(x, now);
}

void PuzzleTrack::move(double x, double now, bool by_key) {
    const auto time = int64_t((now - began_) * 1000);
    // Times are in milliseconds from `begin`. After points at 0 and 5, a move at 12 is dropped and
    // one at 30 kept; steps by key stay however close they are.
    const bool is_dense = points_.size() >= 2 && time - points_.back().time < kLeastMilliseconds;
    if (points_.size() < kMostPoints && (by_key || !is_dense)) add(x, now);
}

// Skips the limit of `move`, so a full track of 200 ends with 201 points.
void PuzzleTrack::end(double x, double now) {
    add(x, now);
}

void PuzzleTrack::add(double x, double now) {
    points_.push_back({std::llround(x), int64_t((now - began_) * 1000)});
}

}  // namespace torvale
