#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "account/account.h"
#include "json/value.h"

namespace torvale {

// A picture with a gap, and the piece that fits it and is slid there: people can, programs hardly.
// Places are in the picture's own pixels.
struct Puzzle {
    std::string id;
    std::vector<uint8_t> background, piece;  // image files
    int64_t width = 0, height = 0;
    int64_t piece_width = 0, piece_height = 0, piece_y = 0;

    static std::optional<Puzzle> read(const json::Value& answer);

    int64_t range() const { return width - piece_width; }  // how far the piece can go
};

// How the piece was slid, which the service judges too.
class PuzzleTrack {
  public:
    void begin(double x, double now);  // seconds
    void move(double x, double now, bool by_key = false);
    void end(double x, double now);  // the last point is always kept

    bool has_begun() const { return !points_.empty(); }
    void clear() { points_.clear(); }
    const std::vector<CheckAnswer::Point>& points() const { return points_; }

  private:
    void add(double x, double now);

    std::vector<CheckAnswer::Point> points_;
    double began_ = 0;
};

}  // namespace torvale
