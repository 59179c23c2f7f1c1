/*
 * Opens connections through a VMess node. Each one draws an Opening with fresh random keys: they
 * go into the request head, seal what is sent and, through answer_key(), yield the key for what
 * comes back. open() sets up the stream below and wraps it so that the request head and the
 * server's answer are dealt with around the payload. TCP then runs in chunks, or bare if the
 * cipher is none. UDP runs as frames inside such a stream or with one datagram in each chunk,
 * depending on the datagram setting.
 */
#include "proxy/vmess/client.h"

#include <utility>

#include "base/clock_offset.h"
#include "base/random.h"
#include "base/text.h"
#include "datagram/mux_datagrams.h"
#include "net/answered_stream.h"
#include "net/headed_stream.h"
#include "net/reserved_names.h"
#include "outbound/node_stack.h"
#include "proxy/vmess/body.h"
#include "proxy/vmess/head.h"
#include "proxy/vmess/node.h"

namespace torvale {
namespace {

using namespace vmess;

// Case does not matter. `auto` means AES-GCM here, and `zero` is treated just like `none`.
Result<Cipher> parse_cipher(std::string_view word) {
    const std::string cipher = to_lower(word);
    if (cipher == "aes-128-cfb") return Cipher::AesFeedback;
    if (cipher == "aes-128-gcm" || cipher == "auto") return Cipher::AesGcm;
    if (cipher == "chacha20-poly1305") return Cipher::ChaCha20;
    if (cipher == "none" || cipher == "zero") return Cipher::None;
    return fail(ErrorKind::InvalidInput, "vmess: unsupported security type " + std::string(word));
}

class VmessOutbound final : public Outbound {
  public:
    // An alter id other than 0 selects the old head and answer for every connection of this node.
    VmessOutbound(const NodeConfig& node, NodeStack stack, const VmessOptions& options,
                  Cipher cipher)
        : stack_(std::move(stack)),
          info_(node_info_of(node, stack_, node.udp)),
          user_(options.user),
          datagrams_(options.datagrams),
          cipher_(cipher),
          is_old_way_(options.alter_id != 0),
          pads_(options.global_padding),
          seals_lengths_(options.authenticated_length) {}

    const NodeInfo& node_info() const override { return info_; }
    void on_network_changed() override { stack_.reset(); }
    // False where a session would be tied to its first address, although open_udp() can still open
    // such a one.
    bool supports_udp(const Address& first) const override { return !is_for_one(first); }

    Task<Result<std::unique_ptr<Stream>>> dial_tcp(DialContext context, Address to) override {
        // Lives in the frame of this coroutine, so the pointer given to open() holds until that is
        // done.
        const Opening opening(*this, Command::Connect, std::move(to));
        co_return opening.carry_bytes(CO_TRY(co_await open(std::move(context), &opening)));
    }

    Task<Result<std::unique_ptr<PacketSession>>> open_udp(DialContext context,
                                                          Address first) override {
        if (datagrams_ == VmessOptions::Datagrams::Xudp) {
            // Has to come before open(), which takes the context with its source away.
            auto framing = std::make_unique<MuxClientFraming>(std::move(first), context.source);
            // The frames name their own peers, so the request has no destination.
            const Opening opening(*this, Command::Frames, {});
            auto stream = CO_TRY(co_await open(std::move(context), &opening));
            co_return std::make_unique<StreamDatagrams>(opening.carry_bytes(std::move(stream)),
                                                        std::move(framing));
        }
        std::optional<Address> peer;
        // `first` is moved from only here; from now on a set `peer` means that the session has a
        // single destination and its chunks carry no addresses.
        if (is_for_one(first)) peer = std::move(first);
        const auto& [host, port] = kAddressedPackets;
        // Without a single peer, the request names a reserved host instead of a real destination.
        // value_or() copies, so `peer` is still whole for the framing below.
        const Opening opening(*this, Command::Datagrams,
                              peer.value_or(DomainAddress{std::string(host), port}));
        auto stream = CO_TRY(co_await open(std::move(context), &opening));
        // The stream is not passed through carry_bytes(), because ChunkFraming makes the chunks
        // itself and they would be cut twice.
        co_return std::make_unique<StreamDatagrams>(
            std::move(stream),
            std::make_unique<ChunkFraming>(opening.writer(), opening.chunks, std::move(peer)));
    }

  private:
    // What is drawn anew for each connection.
    struct Opening {
        Opening(const VmessOutbound& node, Command command, std::optional<Address> to)
            : request{.command = command, .destination = std::move(to)} {
            Body& body = request.body;
            fill_random(body.key.key);
            fill_random(body.key.start);
            fill_random({&request.echo, 1});
            body.cipher = node.cipher_;
            body.options = node.options_for(command);
            // Needs the random keys above, and the reader below needs this and the options, so the
            // order matters.
            answer = answer_key(body.key, node.is_old_way_);
            // Shared, because the reader of an old answer and the reader of the chunks may have to
            // use the same cipher state.
            chunks = std::make_shared<ChunkReader>(body, answer);
        }

        // Each call gives a writer that starts counting from the beginning, so a connection may
        // use just one.
        ChunkWriter writer() const { return {request.body, request.body.key}; }

        std::unique_ptr<Stream> carry_bytes(std::unique_ptr<Stream> stream) const {
            // The peer is told the same in the options of the head, so both ends leave the bytes
            // bare.
            if (!request.body.options.has(Options::kChunks)) return stream;
            return std::make_unique<ChunkStream>(writer(), chunks, std::move(stream));
        }

        Request request;
        Key answer;
        std::shared_ptr<ChunkReader> chunks;
    };

    // Frames with addresses have no room for names.
    bool is_for_one(const Address& first) const {
        return datagrams_ == VmessOptions::Datagrams::Plain ||
               (datagrams_ == VmessOptions::Datagrams::PacketAddress && first.domain());
    }

    Options options_for(Command command) const {
        // Without a cipher, a byte stream needs no chunks, but datagrams still do, to keep their
        // boundaries.
        if (cipher_ == Cipher::None)
            return {command == Command::Datagrams ? Options::kChunks : uint8_t{0}};
        if (cipher_ == Cipher::AesFeedback) return {Options::kChunks};
        // Masking is set even along with sealed lengths; ChunkLengths then leaves the mask out.
        return {uint8_t(Options::kChunks | Options::kMaskedLengths |
                        (pads_ ? Options::kPadding : 0) |
                        (seals_lengths_ ? Options::kSealedLengths : 0))};
    }

    // The functions returned hold copies of what they need, since the Opening may be gone when the
    // answer arrives.
    AnsweredStream::ReadAnswer answer_reader(const Opening& opening) const {
        if (!is_old_way_)
            return [key = opening.answer](Bytes bytes) { return read_answer(key, bytes); };
        return [cipher = AesFeedbackCipher(opening.answer.key, opening.answer.start),
                echo = opening.request.echo, chunks = opening.chunks](Bytes bytes) mutable {
            // With a feedback body, the answer and the chunks are one encrypted run. The chunk
            // reader's own cipher has to decrypt the answer, or the first length would come out
            // wrong. Other bodies use the separate cipher.
            AesFeedbackCipher* body = chunks->feedback();  // goes on behind the answer
            return read_old_answer(echo, bytes, body ? *body : cipher);
        };
    }

    Task<Result<std::unique_ptr<Stream>>> open(DialContext context, const Opening* opening) const {
        auto stream = CO_TRY(co_await stack_.open(std::move(context)));
        const auto write = is_old_way_ ? write_old_request : write_request;
        // The head contains the time, so it is written after the stream below has opened, which
        // can take a while.
        const auto head = CO_TRY(write(opening->request, user_, true_time()));
        co_return std::make_unique<HeadedStream>(
            Buffer::copy_of(head),
            std::make_unique<AnsweredStream>(answer_reader(*opening), std::move(stream)));
    }

    const NodeStack stack_;
    const NodeInfo info_;
    const Uuid user_;
    const VmessOptions::Datagrams datagrams_;
    const Cipher cipher_;
    const bool is_old_way_;
    const bool pads_;
    const bool seals_lengths_;
};

}  // namespace

Result<std::shared_ptr<Outbound>> build_vmess(const NodeConfig& node,
                                              const NodeSupplies& supplies) {
    // The cast is unchecked: the caller has to pass a node whose options are VmessOptions.
    const auto& options = static_cast<const VmessOptions&>(*node.options);
    const Cipher cipher = TRY(parse_cipher(options.cipher));
    NodeStack stack =
        TRY(build_stack(node, options.server, options.tls, options.transport, supplies));
    return std::make_shared<VmessOutbound>(node, std::move(stack), options, cipher);
}

}  // namespace torvale
