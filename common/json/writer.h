#pragma once

#include <concepts>
#include <cstdint>
#include <string>
#include <string_view>

namespace torvale::json {

// Appends compact JSON text to a string, value by value, and sets the commas. Never writes invalid
// UTF-8: broken bytes of a text become replacement characters. Without a string it only counts.
class Writer {
  public:
    explicit Writer(std::string& out) : out_(&out) {}
    Writer() = default;

    void null() { token("null"); }
    void boolean(bool value) { token(value ? "true" : "false"); }
    void integer(std::integral auto value) {
        value < 0 ? signed_integer(int64_t(value)) : unsigned_integer(uint64_t(value));
    }
    void real(double value);  // null when it isn't finite
    void string(std::string_view text);
    void raw(std::string_view json) { token(json); }  // one value, ready-made

    void begin_object() { open('{'); }
    void key(std::string_view name);
    void end_object() { close('}'); }
    void begin_array() { open('['); }
    void end_array() { close(']'); }

    size_t size() const { return size_; }  // of what was written so far

  private:
    friend class Record;

    void add(std::string_view text) {
        size_ += text.size();
        if (out_) out_->append(text);
    }
    void separate() {
        if (comma_) add(",");
    }
    void token(std::string_view text) {
        separate();
        add(text);
        comma_ = true;
    }
    void open(char bracket) {
        separate();
        add({&bracket, 1});
        comma_ = false;
    }
    void close(char bracket) {
        add({&bracket, 1});
        comma_ = true;
    }
    void ready_key(std::string_view key_and_colon) {
        separate();
        add(key_and_colon);
        comma_ = false;
    }
    void quoted(std::string_view text);
    void signed_integer(int64_t value);
    void unsigned_integer(uint64_t value);

    std::string* out_ = nullptr;
    size_t size_ = 0;
    bool comma_ = false;  // the next value or key needs one before it
};

}  // namespace torvale::json
