/*
 * Runs the client's end of an SSH connection over a byte stream: it swaps greetings, agrees on
 * keys with the server, then seals and opens packets. The reading task drives `begin`, `read` and
 * each key exchange, but puts its own steps only into `exchange_`. `write_messages` must therefore
 * run at the same time, or `begin` waits for a reply to packets that never left. While `proposal_`
 * is filled, messages given to `send` stay queued. Each direction has its own cipher, packet
 * number and byte count, and changes keys at its own NewKeys message.
 */
#include "ssh/transport.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "base/big_endian.h"
#include "base/byte_reader.h"
#include "base/random.h"
#include "base/text.h"
#include "crypto/secret.h"
#include "log/log.h"
#include "ssh/key_exchange.h"

namespace torvale::ssh {
namespace {

using namespace std::chrono_literals;

constexpr std::string_view kClientIsStrict = "kex-strict-c-v00@openssh.com";
constexpr std::string_view kServerIsStrict = "kex-strict-s-v00@openssh.com";
constexpr std::string_view kTakesExtensions = "ext-info-c";

// Compared with the length field, which counts neither its own four bytes nor the tag.
constexpr size_t kLongestPacket = 256 * 1024;
constexpr size_t kLongestGreeting = 16 * 1024;  // with the lines before it
constexpr size_t kBatch = 64 * 1024;
// Of bytes given to `send` that the stream below hasn't taken yet. `read` gives up beyond it.
constexpr size_t kMostWaiting = 4 * 1024 * 1024;

constexpr uint64_t kBytesPerKey = 1 << 30;
constexpr auto kTimePerKey = 1h;

std::string join(auto&& names) {
    std::string list;
    for (const std::string_view name : names)
        list += (list.empty() ? "" : ",") + std::string(name);
    return list;
}

// Compares whole names, so a name that merely begins another one in the list isn't found.
bool has(std::string_view list, std::string_view name) {
    for (const std::string_view one : Split(list, ','))
        if (one == name) return true;
    return false;
}

// The first of ours that the server has too.
Result<std::string_view> first_common(auto&& ours, std::string_view theirs, std::string_view what) {
    // Our order decides, not the server's: with "a,b" here and "b,a" there the result is "a". The
    // view returned points into our list, not into the server's message.
    for (const std::string_view name : ours)
        if (has(theirs, name)) return name;
    return fail(ErrorKind::Unsupported,
                "no common " + std::string(what) + ": the server has " + escape_controls(theirs));
}

// Needs a message of at least one byte, which `read_packet` ensures by its check of the padding.
Message kind_of(const Buffer& message) {
    return Message(message.data()[0]);
}

}  // namespace

// What both ends derive their keys from.
struct Transport::Secrets {
    Hash hash;
    std::vector<uint8_t> shared;
    Digest digest;
    std::vector<uint8_t> session;

    // Runs on every way out of `exchange_keys`, also when a later step fails.
    ~Secrets() { wipe(shared); }

    // The first block hashes the shared secret, the digest, the letter and the session; each
    // further one hashes the secret, the digest and all the key so far. With a 32-byte hash, a key
    // of 48 bytes takes two blocks, and the last 16 bytes are cut off.
    std::vector<uint8_t> key(char letter, size_t size) const {
        const auto begin = [&] { return Hasher(hash).add(shared).add(digest); };
        std::vector<uint8_t> key;
        for (Digest next = begin().add(as_bytes({&letter, 1})).add(session).finish();
             key.size() < size; next = begin().add(key).finish())
            key.insert(key.end(), Bytes(next).begin(), Bytes(next).end());
        key.resize(size);
        return key;
    }
};

Transport::Transport(std::unique_ptr<Stream> below, Options options)
    : below_(std::move(below)), options_(std::move(options)), reader_(*below_) {}

Transport::~Transport() = default;

Task<Result<>> Transport::begin() {
    // Goes straight to the stream, not through the queue. `write_messages` has nothing to write
    // until `begin_exchange`, so no packet can overtake the greeting.
    CO_TRY(co_await below_->write(as_bytes(options_.name + "\r\n")));
    server_name_ = CO_TRY(co_await read_greeting());
    begin_exchange();
    Buffer first = CO_TRY(co_await read_packet());
    while (kind_of(first) != Message::KeyExchangeBegin) {
        // Whether anything may come before the proposal isn't known yet. `exchange_keys` finds out
        // afterwards, by the packet number.
        CO_TRY(take_own(kind_of(first), first.data()));
        first = CO_TRY(co_await read_packet());
    }
    co_return co_await exchange_keys(std::move(first));
}

// Other lines may stand before it.
Task<Result<std::string>> Transport::read_greeting() {
    // `read` counts the lines already consumed. Together with the unfinished line it is held to
    // the limit, so a peer that never ends a line is given up too.
    for (size_t read = 0;;) {
        const std::string_view text = as_text(reader_.buffered());
        const size_t end = text.find('\n');
        if (end == text.npos) {
            if (read + text.size() > kLongestGreeting)
                co_return fail(ErrorKind::InvalidData, "this is no SSH server");
            CO_TRY(co_await reader_.more());
            continue;
        }
        std::string line(text.substr(0, end));
        // The name goes into the exchange's digest without its line ending, so both characters
        // must be gone.
        if (line.ends_with('\r')) line.pop_back();
        reader_.consume(end + 1);
        read += end + 1;
        // A server that speaks both SSH 1 and 2 calls itself 1.99. Lines that don't begin with
        // "SSH-" are skipped.
        if (line.starts_with("SSH-2.0-") || line.starts_with("SSH-1.99-")) co_return line;
        if (line.starts_with("SSH-") || read > kLongestGreeting)
            co_return fail(ErrorKind::Unsupported, "this is no server of SSH 2");
    }
}

Task<Result<Buffer>> Transport::read_packet() {
    const size_t tag = in_.cipher->tag();
    // The four bytes stay in the reader until `consume`, so the later `need(size)` counts from
    // them again.
    const Bytes start = CO_TRY(co_await reader_.need(4)).first(4);
    const size_t length = in_.cipher->length(in_.number, start.first<4>());
    // The length isn't authenticated yet, so it is bounded before anything is awaited or allocated
    // by it. Two is the least: the padding's count and one byte of message.
    if (length < 2 || length > kLongestPacket)
        co_return fail(ErrorKind::InvalidData, "the server's packet has a wrong length");
    const size_t size = 4 + length + tag;
    const Bytes sealed = CO_TRY(co_await reader_.need(size)).first(size);
    // The cipher opens the packet in place, in a copy that the caller can keep after the reader
    // has moved on.
    Buffer message = Buffer::take(size);
    const auto packet = message.free_space().first(size);
    std::ranges::copy(sealed, packet.begin());
    reader_.consume(size);
    last_heard_ = Clock::now();
    if (!in_.cipher->open(in_.number, packet))
        co_return fail(ErrorKind::InvalidData, "the server's packet was changed on its way");
    // Advances once per opened packet and wraps to 0 after 2^32 - 1, as the sender's does.
    ++in_.number;
    in_.bytes += size;
    const size_t padding = packet[4];
    if (length < 2 + padding)
        co_return fail(ErrorKind::InvalidData, "the server's packet has a wrong padding");
    // With length 12 and padding 4, it fills 12 bytes and drops the first 5, the length and the
    // padding's count. That leaves 7 bytes of message.
    message.fill(4 + length - padding);
    message.consume(5);
    co_return message;
}

Task<Result<Buffer>> Transport::read() {
    for (;;) {
        if (waiting_ > kMostWaiting)
            co_return fail(ErrorKind::OutOfResources, "the server doesn't read");
        Buffer message = CO_TRY(co_await read_packet());
        if (kind_of(message) == Message::KeyExchangeBegin) {
            CO_TRY(co_await exchange_keys(std::move(message)));
            continue;
        }
        // Only queues our proposal. The message in hand still goes to the caller, and the exchange
        // goes on when the server's proposal is read.
        if (wants_new_keys()) begin_exchange();
        if (kind_of(message) >= Message::LoginRequest) co_return message;
        // Let through by name, because its number lies below those of the login.
        if (kind_of(message) == Message::ServiceAccepted) co_return message;
        CO_TRY(take_own(kind_of(message), message.data()));
    }
}

Result<> Transport::take_own(Message kind, Bytes message) {
    ByteReader reader(message.subspan(1));
    switch (kind) {
        case Message::Disconnect:
            // The reason's number is skipped; only the server's text is shown, with its control
            // characters escaped.
            reader.big(4);
            return fail(ErrorKind::ConnectionReset, "the server ended the connection: " +
                                                        escape_controls(as_text(reader.block(4))));
        case Message::Extensions:
            // The count is the server's claim. Stopping at the first failed read keeps a huge
            // count in a short message from looping on.
            for (uint32_t count = reader.big(4); count > 0 && !reader.has_failed(); --count) {
                const std::string_view name = as_text(reader.block(4));
                const std::string_view value = as_text(reader.block(4));
                if (name == "server-sig-algs") signature_methods_ = value;
            }
            return {};
        case Message::Ignore:
        case Message::Unimplemented:
        case Message::Debug:
            return {};
        default:
            return fail(ErrorKind::InvalidData, "the server said something out of turn");
    }
}

// Of a key exchange, which other messages may interrupt only where nobody is strict about it.
Task<Result<Buffer>> Transport::expect(Message kind) {
    for (;;) {
        Buffer message = CO_TRY(co_await read_packet());
        if (kind_of(message) == kind) co_return message;
        // `session_` is empty until the first exchange is through, so the strict rule holds for
        // that one alone. A Disconnect still passes, so that its text reaches the error.
        const bool may_interrupt = !is_strict_ || !session_.empty();
        if (!may_interrupt && kind_of(message) != Message::Disconnect)
            co_return fail(ErrorKind::InvalidData, "the server said something out of turn");
        CO_TRY(take_own(kind_of(message), message.data()));
    }
}

void Transport::begin_exchange() {
    // An exchange is already under way. Both tasks may thus call this, as often as they like.
    if (!proposal_.empty()) return;
    const bool is_first = session_.empty();
    std::string methods = join(KeyExchange::methods());
    methods += "," + std::string(kTakesExtensions);
    if (is_first) methods += "," + std::string(kClientIsStrict);
    const std::string ciphers = join(PacketCipher::ciphers()), macs = join(PacketCipher::macs());
    Writer proposal(Message::KeyExchangeBegin);
    fill_random(proposal.room(16));
    // The order is fixed by the protocol: key exchange, host keys, then ciphers, MACs, compression
    // and languages, each for both directions. The final byte says that no guessed packet follows.
    proposal.text(methods)
        .text(join(options_.host_key_algorithms))
        .text(ciphers)
        .text(ciphers)
        .text(macs)
        .text(macs)
        .text("none")
        .text("none")
        .text("")
        .text("")
        .byte(0)
        .count(0);
    // Kept as sent, since its exact bytes go into the digest later.
    proposal_ = proposal.take();
    exchange_.push_back({proposal_, nullptr});
    to_write_.wake_all();
}

void Transport::say(Writer message, std::unique_ptr<PacketCipher> next) {
    // `next` takes over only after this message has been sealed by the cipher before it.
    exchange_.push_back({message.take(), std::move(next)});
    to_write_.wake_all();
}

Result<Transport::Choice> Transport::choose(Bytes proposal) const {
    ByteReader reader(proposal.subspan(1));
    reader.bytes(16);
    std::string_view lists[10];
    for (std::string_view& list : lists)
        list = as_text(reader.block(4));
    const bool has_guessed = reader.byte();
    if (reader.has_failed())
        return fail(ErrorKind::InvalidData, "the server's proposal for the keys is broken");

    Choice choice;
    choice.method = TRY(first_common(KeyExchange::methods(), lists[0], "key exchange"));
    choice.host_key =
        TRY(first_common(options_.host_key_algorithms, lists[1], "host key algorithm"));
    // 0 is the direction to the server, 1 the one from it. A MAC stays empty where the cipher
    // needs none.
    for (size_t i = 0; i < 2; ++i) {
        choice.ciphers[i] = TRY(first_common(PacketCipher::ciphers(), lists[2 + i], "cipher"));
        if (PacketCipher::needs_mac(choice.ciphers[i]))
            choice.macs[i] = TRY(first_common(PacketCipher::macs(), lists[4 + i], "MAC"));
        if (!has(lists[6 + i], "none"))
            return fail(ErrorKind::Unsupported, "the server wants to compress");
    }
    const auto is_first = [](std::string_view name, std::string_view list) {
        return list.substr(0, list.find(',')) == name;
    };
    // A guess was right only if both ends put the same method and host key algorithm first. If the
    // server lists "b,a" and we list "a,b", "a" is chosen and its guessed packet must be dropped.
    choice.skips_guess =
        has_guessed && !(is_first(choice.method, lists[0]) && is_first(choice.host_key, lists[1]) &&
                         choice.method == KeyExchange::methods().front() &&
                         choice.host_key == options_.host_key_algorithms.front());
    return choice;
}

// Whoever of the two began.
Task<Result<>> Transport::exchange_keys(Buffer proposal) {
    const bool is_first = session_.empty();
    // Sends our proposal if the server began; does nothing if this end did.
    begin_exchange();
    if (is_first) {
        ByteReader reader(proposal.data().subspan(1));
        reader.bytes(16);
        is_strict_ = has(as_text(reader.block(4)), kServerIsStrict);
        // The proposal must have been packet 0, which leaves the number at 1. This catches
        // whatever `begin` passed over before it.
        if (is_strict_ && in_.number != 1)
            co_return fail(ErrorKind::InvalidData, "the server said something out of turn");
    }
    const Choice choice = CO_TRY(choose(proposal.data()));
    const auto exchange = KeyExchange::begin(choice.method);
    say(std::move(Writer(Message::KeyAgreement).text(exchange->offer())));
    // The wrong guess is read and dropped unseen, or `expect` would take it for the reply.
    if (choice.skips_guess) CO_TRY(co_await read_packet());

    const Buffer reply = CO_TRY(co_await expect(Message::KeyAgreementReply));
    ByteReader reader(reply.data().subspan(1));
    const Bytes host_key = reader.block(4), answer = reader.block(4), signature = reader.block(4);
    if (!reader.is_done())
        co_return fail(ErrorKind::InvalidData, "the server's part of the key exchange is wrong");
    const PublicKey server = CO_TRY(PublicKey::read(host_key));
    if (server.algorithm != choice.host_key)
        co_return fail(ErrorKind::InvalidData, "the server shows a key that it didn't announce");
    Secrets secrets{exchange->hash(), CO_TRY(exchange->agree(answer)), {}, {}};
    Writer all;
    // Both ends must hash the same bytes in the same order: names, proposals, host key, both
    // halves of the agreement and the shared secret. `proposal_` mustn't be cleared before this.
    all.text(options_.name).text(server_name_).text(proposal_).text(proposal.data());
    all.text(host_key).text(exchange->offer()).text(answer).bytes(secrets.shared);
    auto hashed = all.take();
    secrets.digest = hash_of(secrets.hash, hashed);
    // It contains the shared secret.
    wipe(hashed);
    // Shows that the server holds the private key, before anyone is asked about the public one.
    // The question is left out when a later exchange shows the same key again.
    CO_TRY(server.check(secrets.digest, signature));
    if (server != host_key_) CO_TRY(co_await options_.check_host_key(server));
    host_key_ = server;

    const Bytes digest = secrets.digest;
    // The first digest stays the session for the whole connection; later exchanges only mix it
    // into their keys.
    secrets.session = is_first ? std::vector(digest.begin(), digest.end()) : session_;
    const auto keys = [&](char letter, size_t size) { return secrets.key(letter, size); };
    auto to_server =
        PacketCipher::make(choice.ciphers[0], choice.macs[0], keys, PacketCipher::kFromClient);
    auto from_server =
        PacketCipher::make(choice.ciphers[1], choice.macs[1], keys, PacketCipher::kFromServer);
    say(Writer(Message::NewKeys), std::move(to_server));
    // NewKeys is in the queue by now, so the messages held back can only leave after it, under the
    // new keys.
    proposal_.clear();
    CO_TRY(co_await expect(Message::NewKeys));
    // The server's NewKeys still came under the old cipher; its next packet uses the new one. The
    // number restarts only when strict.
    in_ = {std::move(from_server), is_strict_ ? 0 : in_.number, 0};
    keys_since_ = Clock::now();
    // Set last: while it is empty, `expect` still treats this as the first exchange.
    session_ = secrets.session;
    log_debug("ssh: new keys by {} and {}", choice.method, choice.ciphers[0]);
    co_return Result<>{};
}

bool Transport::knows_signature(std::string_view method) const {
    return has(signature_methods_, method);
}

bool Transport::wants_new_keys() const {
    // False before the first keys, which `begin` sees to. The clock is looked at only when a
    // packet is read or the writer wakes, so a silent connection keeps its keys.
    return !session_.empty() && (in_.bytes >= kBytesPerKey || out_.bytes >= kBytesPerKey ||
                                 Clock::now() - keys_since_ >= kTimePerKey);
}

void Transport::send(Buffer message) {
    waiting_ += message.size();
    ++given_count_;
    messages_.push_back(std::move(message));
    to_write_.wake_all();
}

void Transport::seal(Bytes message, Buffer& batch) {
    const size_t padding = out_.cipher->padding(message.size());
    // A message of 10 bytes with padding 5 and a tag of 16 takes 36 bytes, and its length field
    // says 16.
    const auto packet = batch.append(5 + message.size() + padding + out_.cipher->tag());
    write_big_endian(1 + message.size() + padding, packet.first(4));
    packet[4] = uint8_t(padding);
    std::ranges::copy(message, packet.begin() + 5);
    fill_random(packet.subspan(5 + message.size(), padding));
    out_.cipher->seal(out_.number++, packet);
    out_.bytes += packet.size();
}

Task<Result<>> Transport::write_messages() {
    constexpr size_t kOverhead = 128;  // of a packet, at the most
    for (unsigned round = 1;; ++round) {
        // Lets other tasks run even if the queue never empties.
        if (round % 32 == 0) co_await Yield{};
        if (wants_new_keys()) begin_exchange();
        const bool may_speak = proposal_.empty();
        if (exchange_.empty() && (messages_.empty() || !may_speak)) {
            co_await to_write_.wait();
            continue;
        }
        const size_t first =
            exchange_.empty() ? messages_.front().size() : exchange_.front().message.size();
        // A message larger than a batch gets a buffer of its own size; otherwise it would never
        // fit and the loop would spin.
        Buffer batch = Buffer::take(std::max(kBatch, first + kOverhead));
        if (!exchange_.empty()) {
            Step step = std::move(exchange_.front());
            exchange_.pop_front();
            // One step a round, and its new cipher takes over at once. Messages may follow in the
            // same batch only when no other step waits.
            seal(step.message, batch);
            if (step.next) out_ = {std::move(step.next), is_strict_ ? 0 : out_.number, 0};
        }
        size_t count = 0, size = 0;
        while (exchange_.empty() && may_speak && !messages_.empty() &&
               messages_.front().size() + kOverhead <= batch.free_space().size()) {
            seal(messages_.front().data(), batch);
            size += messages_.front().size();
            ++count;
            messages_.pop_front();
        }
        CO_TRY(co_await below_->write_buffer(std::move(batch)));
        // Counted down only after the write, so `waiting` includes the bytes under way.
        waiting_ -= size;
        sent_count_ += count;
        sent_.wake_all();
    }
}

}  // namespace torvale::ssh
