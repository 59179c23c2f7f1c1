#include "dns/upstream_options.h"

#include <algorithm>
#include <optional>
#include <set>
#include <utility>

#include "base/big_endian.h"
#include "base/number.h"
#include "base/text.h"
#include "dns/record_data.h"
#include "log/log.h"

namespace torvale::dns {
namespace {

constexpr std::string_view kDisableType = "disable-qtype-";
constexpr uint16_t kClientSubnet = 8;  // the EDNS option

// Answers questions for some types itself: there is nothing.
class TypeFilter final : public Upstream {
  public:
    TypeFilter(std::shared_ptr<Upstream> upstream, std::set<Type> types)
        : upstream_(std::move(upstream)), types_(std::move(types)) {}

    Task<Result<Message>> exchange(Message query, Asker asker) override {
        for (const Question& question : query.questions)
            if (types_.contains(question.type)) co_return respond_empty(query);
        Message answer = CO_TRY(co_await upstream_->exchange(std::move(query), std::move(asker)));
        for (auto* section : {&answer.answers, &answer.authorities, &answer.additionals})
            std::erase_if(*section,
                          [&](const Record& record) { return types_.contains(record.type); });
        co_return answer;
    }
    std::string name() const override { return upstream_->name(); }
    void drop_connections() override { upstream_->drop_connections(); }

  private:
    const std::shared_ptr<Upstream> upstream_;
    const std::set<Type> types_;
};

// Takes an option off the front: its number and the whole of it.
std::optional<std::pair<uint16_t, Bytes>> take_option(Bytes& options) {
    if (options.size() < 4) return {};
    const size_t size = size_t{4} + big_endian<uint16_t>(options.subspan(2, 2));
    if (options.size() < size) return {};
    const std::pair option(big_endian<uint16_t>(options.first(2)), options.first(size));
    options = options.subspan(size);
    return option;
}

// Tells the server for which network the answer is meant.
class SubnetUpstream final : public Upstream {
  public:
    SubnetUpstream(std::shared_ptr<Upstream> upstream, const IpNetwork& subnet, bool overrides)
        : upstream_(std::move(upstream)), option_(encode_option(subnet)), overrides_(overrides) {}

    Task<Result<Message>> exchange(Message query, Asker asker) override {
        if (!query.edns) query.edns = Edns{.payload_size = 512};
        std::vector<uint8_t>& options = query.edns->options;
        std::vector<uint8_t> others;
        bool has_subnet = false;
        for (Bytes left = options; const auto option = take_option(left);) {
            if (option->first == kClientSubnet)
                has_subnet = true;
            else
                others.insert(others.end(), option->second.begin(), option->second.end());
        }
        if (!has_subnet || overrides_) {
            others.insert(others.end(), option_.begin(), option_.end());
            options = std::move(others);
        }
        return upstream_->exchange(std::move(query), std::move(asker));
    }
    std::string name() const override { return upstream_->name(); }
    void drop_connections() override { upstream_->drop_connections(); }

  private:
    static std::vector<uint8_t> encode_option(const IpNetwork& subnet) {
        const uint8_t bits = subnet.prefix_length;
        const Bytes octets = subnet.address.octets().first((bits + 7) / 8);
        std::vector<uint8_t> option{0,    kClientSubnet,
                                    0,    uint8_t(4 + octets.size()),
                                    0,    uint8_t(subnet.address.is_v4() ? 1 : 2),
                                    bits, 0};
        option.insert(option.end(), octets.begin(), octets.end());
        if (bits % 8) option.back() &= uint8_t(0xFF << (8 - bits % 8));
        return option;
    }

    const std::shared_ptr<Upstream> upstream_;
    const std::vector<uint8_t> option_;
    const bool overrides_;
};

std::optional<IpNetwork> parse_subnet(std::string_view text) {
    if (const auto address = IpAddress::parse(text)) return IpNetwork::of_one(*address);
    const auto parts = split_once(text, "/");
    const auto address = parts ? IpAddress::parse(parts->first) : std::nullopt;
    const auto bits = parts ? parse_written_number<uint8_t>(parts->second) : std::nullopt;
    if (!address || !bits || *bits > 8 * address->octets().size()) return {};
    return IpNetwork{*address, *bits};
}

std::optional<Type> disabled_type(std::string_view parameter) {
    if (parameter == "disable-ipv4") return Type::A;
    if (parameter == "disable-ipv6") return Type::Aaaa;
    if (!parameter.starts_with(kDisableType)) return {};
    const auto number = parse_written_number<uint16_t>(parameter.substr(kDisableType.size()));
    if (!number || !is_known(Type(*number))) return {};
    return Type(*number);
}

}  // namespace

bool is_option(std::string_view parameter) {
    return is_one_of(parameter, {"ecs", "ecs-override", "disable-ipv4", "disable-ipv6"}) ||
           parameter.starts_with(kDisableType);
}

std::shared_ptr<Upstream> with_options(std::shared_ptr<Upstream> upstream,
                                       const DnsUpstream& config) {
    std::set<Type> disabled;
    std::string subnet;
    bool overrides = false;
    for (const auto& [name, value] : config.parameters) {
        const auto type = disabled_type(name);
        if (type && value == "true") disabled.insert(*type);
        if (name == "ecs") subnet = value;
        if (name == "ecs-override") overrides = value == "true";
    }
    if (!disabled.empty())
        upstream = std::make_shared<TypeFilter>(std::move(upstream), std::move(disabled));
    if (subnet.empty()) return upstream;
    if (const auto network = parse_subnet(subnet))
        return std::make_shared<SubnetUpstream>(std::move(upstream), *network, overrides);
    log_warning("DNS [{}] config with invalid ecs: not an address or prefix", upstream->name());
    return upstream;
}

}  // namespace torvale::dns
