#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace torvale::anytls {

// How the first writes of a session are cut up and filled, so that their sizes don't tell what they
// are. Servers may send another one, as they like it.
class PaddingScheme {
  public:
    static constexpr std::string_view kDefault =
        "stop=8\n"
        "0=30-30\n"
        "1=100-400\n"
        "2=400-500,c,500-1000,c,500-1000,c,500-1000,c,500-1000\n"
        "3=9-9,500-1000\n"
        "4=500-1000\n"
        "5=500-1000\n"
        "6=500-1000\n"
        "7=500-1000";

    // No write is filled up with more than this.
    static constexpr size_t kMost = 0xffff;

    // Null for a text that doesn't tell where it stops.
    static std::shared_ptr<const PaddingScheme> parse(std::string_view text);

    const std::string& text() const { return text_; }
    const std::string& digest() const { return digest_; }
    bool covers(uint32_t write) const { return write < stop_; }

    // The sizes of the records that this write leaves in, drawn anew each time. After a 0, more of
    // them follow only while there is something to say.
    std::vector<size_t> sizes(uint32_t write) const;

    // Cuts the frames of a write into its records.
    std::vector<std::vector<uint8_t>> cut(uint32_t write, std::vector<uint8_t> frames) const;

  private:
    struct Range {
        size_t low;  // 0: a mark
        size_t high;
    };

    std::string text_;
    std::string digest_;
    uint32_t stop_ = 0;
    std::map<std::string, std::vector<Range>, std::less<>> lines_;
};

}  // namespace torvale::anytls
