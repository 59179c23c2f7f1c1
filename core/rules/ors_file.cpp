#include "rules/ors_file.h"

#include <zstd.h>
#include <zstd_errors.h>

#include <algorithm>
#include <bit>
#include <cassert>
#include <memory>

#include "base/big_endian.h"
#include "base/byte_budget.h"

namespace torvale {
namespace {

constexpr std::string_view kMagic("ORS\x01", 4);
constexpr char kDomains = 0;
constexpr char kNetworks = 1;
constexpr char kContentVersion = 1;
constexpr int kLargestWindow = 27;  // as a power of two: 128 MiB

std::unexpected<Error> invalid(const char* message) {
    return fail(ErrorKind::InvalidData, message);
}

std::unexpected<Error> cut() {
    return fail(ErrorKind::UnexpectedEof, "unexpected EOF");
}

class Writer {
  public:
    Writer(char behavior, uint64_t rule_count) : out_(kMagic) {
        out_ += behavior;
        number(rule_count);
        number<uint64_t>(0);  // no extra data
        out_ += kContentVersion;
    }

    template <class Number>
    void number(Number value) {
        uint8_t bytes[sizeof value];
        write_big_endian(value, bytes);
        out_ += as_text(bytes);
    }
    void words(const std::vector<uint64_t>& words) {
        number<uint64_t>(words.size());
        for (uint64_t word : words)
            number(word);
    }
    void bytes(const std::vector<uint8_t>& bytes) {
        number<uint64_t>(bytes.size());
        out_.append(bytes.begin(), bytes.end());
    }

    std::string compress() && {
        std::unique_ptr<ZSTD_CCtx, decltype(&ZSTD_freeCCtx)> context(ZSTD_createCCtx(),
                                                                     ZSTD_freeCCtx);
        ZSTD_CCtx_setParameter(context.get(), ZSTD_c_checksumFlag, 1);
        ZSTD_CCtx_setParameter(context.get(), ZSTD_c_contentSizeFlag, 0);
        std::string file(ZSTD_compressBound(out_.size()), 0);
        size_t size =
            ZSTD_compress2(context.get(), file.data(), file.size(), out_.data(), out_.size());
        assert(!ZSTD_isError(size));
        file.resize(size);
        return file;
    }

  private:
    std::string out_;
};

Result<std::string> decompress(std::string_view file, uint64_t limit) {
    uint64_t declared = ZSTD_getFrameContentSize(file.data(), file.size());
    if (declared < ZSTD_CONTENTSIZE_ERROR) TRY(ByteBudget(limit).spend(declared));

    std::unique_ptr<ZSTD_DCtx, decltype(&ZSTD_freeDCtx)> context(ZSTD_createDCtx(), ZSTD_freeDCtx);
    int window = std::clamp<int>(std::bit_width(limit) - 1, 10, kLargestWindow);
    ZSTD_DCtx_setParameter(context.get(), ZSTD_d_windowLogMax, window);

    ByteBudget budget(limit);
    std::string content;
    std::string chunk(ZSTD_DStreamOutSize(), 0);
    ZSTD_inBuffer in{file.data(), file.size(), 0};
    for (size_t left = 1; left != 0 || in.pos < in.size;) {
        ZSTD_outBuffer out{chunk.data(), chunk.size(), 0};
        left = ZSTD_decompressStream(context.get(), &out, &in);
        if (ZSTD_getErrorCode(left) == ZSTD_error_checksum_wrong)
            return invalid("zstd content checksum mismatch");
        if (ZSTD_getErrorCode(left) == ZSTD_error_frameParameter_unsupported)
            return invalid("zstd frame reserved bit set");
        if (ZSTD_isError(left)) return invalid(ZSTD_getErrorName(left));
        TRY(budget.spend(out.pos));
        content.append(chunk, 0, out.pos);
        if (left != 0 && out.pos == 0 && in.pos == in.size) return cut();
    }
    return content;
}

// Takes one thing after the other off the unpacked content.
class Reader {
  public:
    explicit Reader(std::string_view content) : rest_(content) {}

    bool is_at_end() const { return rest_.empty(); }

    Result<std::string_view> take(uint64_t size) {
        if (size > rest_.size()) return cut();
        std::string_view bytes = rest_.substr(0, size);
        rest_.remove_prefix(size);
        return bytes;
    }
    template <class Number>
    Result<Number> number() {
        return big_endian<Number>(as_bytes(TRY(take(sizeof(Number)))));
    }
    Result<> version() {
        if (is_at_end() || TRY(number<uint8_t>()) != kContentVersion)
            return invalid("version is invalid");
        return {};
    }
    // How many items follow: at least one.
    Result<uint64_t> count() {
        uint64_t count = TRY(number<uint64_t>());
        if (count == 0 || count > INT64_MAX) return invalid("length is invalid");
        return count;
    }
    Result<uint64_t> count(size_t item_size) {
        uint64_t count = TRY(this->count());
        if (count > rest_.size() / item_size) return invalid("unexpected end of data");
        return count;
    }
    Result<std::vector<uint64_t>> words() {
        std::vector<uint64_t> words(TRY(count(8)));
        for (uint64_t& word : words)
            word = TRY(number<uint64_t>());
        return words;
    }

  private:
    std::string_view rest_;
};

Result<DomainSet> read_domains(Reader& reader) {
    TRY(reader.version());
    DomainSet::Trie trie;
    trie.ends = TRY(reader.words());
    trie.edges = TRY(reader.words());
    std::string_view labels = TRY(reader.take(TRY(reader.count())));
    trie.labels.assign(labels.begin(), labels.end());
    return DomainSet::from_trie(std::move(trie));
}

using Address = unsigned __int128;

// IPv4 addresses are written as IPv6 ones that begin with this.
constexpr Address kMappedPrefix = Address{0xFFFF} << 32;

bool is_mapped(Address address) {
    return address >> 32 == kMappedPrefix >> 32;
}

Result<IpRangeSet> read_networks(Reader& reader) {
    TRY(reader.version());
    IpRanges ranges;
    for (uint64_t left = TRY(reader.count(32)); left > 0; left--) {
        auto first = TRY(reader.number<Address>());
        auto last = TRY(reader.number<Address>());
        if (first > last || is_mapped(first) != is_mapped(last)) return invalid("invalid ip range");
        if (is_mapped(first))
            ranges.v4.push_back({static_cast<uint32_t>(first), static_cast<uint32_t>(last)});
        else
            ranges.v6.push_back({first, last});
    }
    return IpRangeSet(std::move(ranges));
}

}  // namespace

std::string write_ors(const DomainSet& domains, uint64_t rule_count) {
    Writer writer(kDomains, rule_count);
    writer.words(domains.trie().ends);
    writer.words(domains.trie().edges);
    writer.bytes(domains.trie().labels);
    return std::move(writer).compress();
}

std::string write_ors(const IpRangeSet& addresses, uint64_t rule_count) {
    Writer writer(kNetworks, rule_count);
    const IpRanges& ranges = addresses.ranges();
    writer.number<uint64_t>(ranges.v4.size() + ranges.v6.size());
    for (auto [first, last] : ranges.v4) {
        writer.number(kMappedPrefix | first);
        writer.number(kMappedPrefix | last);
    }
    for (auto [first, last] : ranges.v6) {
        writer.number(first);
        writer.number(last);
    }
    return std::move(writer).compress();
}

Result<RuleSet> read_ors(std::string_view file, std::optional<RuleSetBehavior> expected,
                         uint64_t size_limit) {
    const std::string content = TRY(decompress(file, size_limit));
    Reader reader(content);
    std::string_view header = TRY(reader.take(21));
    if (!header.starts_with(kMagic)) return invalid("invalid OrsMagic bytes");
    const char behavior = header[4];
    const bool is_wanted = !expected || behavior == static_cast<char>(*expected);
    if ((behavior != kDomains && behavior != kNetworks) || !is_wanted)
        return invalid("invalid behavior");

    Reader numbers(header.substr(5));
    auto rule_count = static_cast<int64_t>(TRY(numbers.number<uint64_t>()));
    auto extra = TRY(numbers.number<uint64_t>());
    if (extra > INT64_MAX) return invalid("length is invalid");
    ByteBudget budget(size_limit);
    TRY(budget.spend(header.size()));
    TRY(budget.spend(extra));
    TRY(reader.take(extra));

    RuleSet set{.rule_count = static_cast<uint64_t>(std::max<int64_t>(rule_count, 0))};
    if (behavior == kDomains)
        set.content = TRY(read_domains(reader));
    else
        set.content = TRY(read_networks(reader));
    if (!reader.is_at_end()) return invalid("trailing bytes in ORS payload");
    return set;
}

}  // namespace torvale
