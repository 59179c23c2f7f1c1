/*
 * Checks the crypto code against published vectors where there are some, and against its own other
 * paths elsewhere. Most inputs and expected values are written in hex, read by hex() and compared
 * through to_hex, so that a failure shows readable digits. Several tests also feed the same data
 * in uneven pieces, which shows whether an object carries its state correctly from call to call.
 * The tests share no state and can run in any order.
 */
#include <gtest/gtest.h>

#include <map>

#include "base/hex.h"
#include "crypto/aead.h"
#include "crypto/aes.h"
#include "crypto/blake3.h"
#include "crypto/hkdf.h"
#include "crypto/replay_filter.h"
#include "crypto/stream_cipher.h"
#include "crypto/uuid.h"
#include "crypto/x25519.h"

namespace torvale {
namespace {

std::vector<uint8_t> hex(std::string_view digits) {
    return from_hex(digits).value();
}

TEST(Hash, GivesThePublishedDigests) {
    // A map, so that the SHA-256 digest can be looked up again for the piecewise check below.
    const std::map<Hash, std::string> digests = {
        {Hash::Md5, "900150983cd24fb0d6963f7d28e17f72"},
        {Hash::Sha1, "a9993e364706816aba3e25717850c26c9cd0d89d"},
        {Hash::Sha224, "23097d223405d8228642a477bda255b32aadbce4bda0b3f7e36c9da7"},
        {Hash::Sha256, "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad"},
        {Hash::Sha384,
         "cb00753f45a35e8bb5a03d699ac65007272c32ab0eded1631a8b605a43ff5bed"
         "8086072ba1e7cc2358baeca134c825a7"},
        {Hash::Sha512,
         "ddaf35a193617abacc417349ae20413112e6fa4e89a97ea20a9eeee64b55d39a"
         "2192992a274fc1a836ba3c23a3feebbd454d4423643ce80e2a9ac94fa54ca49f"},
    };
    for (const auto& [hash, digest] : digests)
        EXPECT_EQ(to_hex(hash_of(hash, as_bytes("abc"))), digest);

    Hasher pieces(Hash::Sha256);
    pieces.add(as_bytes("a"));
    // Taken after "a" and left alone while the original goes on to "abc"; the last check shows
    // that the two don't share a context.
    const Hasher copy = pieces;
    // finish must not close the hasher, as the next line adds "bc" to the same object and expects
    // the digest of "abc".
    EXPECT_EQ(to_hex(pieces.finish()), to_hex(hash_of(Hash::Sha256, as_bytes("a"))));
    EXPECT_EQ(to_hex(pieces.add(as_bytes("bc")).finish()), digests.at(Hash::Sha256));
    EXPECT_EQ(to_hex(copy.finish()), to_hex(hash_of(Hash::Sha256, as_bytes("a"))));
}

TEST(Hmac, GivesThePublishedCodes) {  // RFC 4231, case 2
    const Bytes key = as_bytes("Jefe"), data = as_bytes("what do ya want for nothing?");
    const std::string code = "5bdcc146bf60754e6a042426089575c75a003f089d2739839dec58b964ec3843";
    EXPECT_EQ(to_hex(hmac_of(Hash::Sha256, key, data)), code);
    Hmac pieces(Hash::Sha256, key);
    // A code over the first 4 bytes has to differ from the full one, and asking for it must not
    // keep the other 24 from being added.
    EXPECT_NE(to_hex(pieces.add(data.first(4)).finish()), code);
    EXPECT_EQ(to_hex(pieces.add(data.subspan(4)).finish()), code);
    // An empty key is a valid one, and the class has to treat it as the one-shot function does.
    EXPECT_EQ(to_hex(Hmac(Hash::Sha1, {}).add(data).finish()),
              to_hex(hmac_of(Hash::Sha1, {}, data)));
}

TEST(Hkdf, GivesThePublishedKeys) {
    // 42 bytes are more than one SHA-256 output, so the expansion has to run a second round and
    // cut it to 10 bytes.
    uint8_t key[42];  // RFC 5869, case 1
    hkdf(Hash::Sha256, hex("000102030405060708090a0b0c"), std::vector<uint8_t>(22, 0x0b),
         hex("f0f1f2f3f4f5f6f7f8f9"), key);
    EXPECT_EQ(
        to_hex(key),
        "3cb25f25faacd57a90434f64d0362f2a2d2d0a90cf1a5a4c5db02d56ecc4c5bf34007208d5b887185865");

    // The client's first keys of RFC 9001, and what they make of its sample of a header.
    const Digest initial = hkdf_extract(
        Hash::Sha256, hex("38762cf7f55934b34d179ae6a4c80cadccbb7f0a"), hex("8394c8f03e515708"));
    uint8_t client[32], header[16];
    // Two steps: the initial secret gives the client's secret, and that one gives the key for
    // masking headers.
    hkdf_expand_label(Hash::Sha256, initial, "client in", {}, client);
    hkdf_expand_label(Hash::Sha256, client, "quic hp", {}, header);
    EXPECT_EQ(to_hex(header), "9f50449e04a0e810283a1e9933adedd2");
    auto sample = hex("d1b1c98dd7689fb8ec11d242b123dc9b");
    AesBlockCipher(header).encrypt(std::span(sample).first<16>());
    // QUIC masks a header with just the first 5 bytes of the encrypted sample, hence 10 hex
    // digits.
    EXPECT_EQ(to_hex(sample).substr(0, 10), "437b9aec36");
}

TEST(Aes, GivesThePublishedTexts) {  // NIST SP 800-38A, F.1, F.3.13 and F.5.5
    const std::string text = "6bc1bee22e409f96e93d7e117393172aae2d8a571e03ac9c9eb76fac45af8e51";
    const auto key = hex("2b7e151628aed2a6abf7158809cf4f3c");
    auto block = hex("3ad77bb40d7a3660a89ecaf32466ef97");
    // Decrypts in place, so `block` holds the clear text afterwards.
    AesBlockDecipher(key).decrypt(std::span(block).first<16>());
    EXPECT_EQ(to_hex(block), text.substr(0, 32));

    const auto start = hex("000102030405060708090a0b0c0d0e0f");
    // Kept unused, so that copies of it start from the same point: one encrypts, and another
    // decrypts from the beginning.
    const AesFeedbackCipher fresh(key, std::span(start).first<16>());
    auto pieces = hex(text);
    AesFeedbackCipher cipher = fresh;
    // The cut after 5 bytes falls inside a 16-byte block, so the second call has to go on in the
    // middle of it.
    cipher.encrypt(std::span(pieces).first(5));
    cipher.encrypt(std::span(pieces).subspan(5));
    EXPECT_EQ(to_hex(pieces), "3b3fd92eb72dad20333449f8e83cfb4ac8a64537a0b3a93fcde3cdad9f1ce58b");
    AesFeedbackCipher(fresh).decrypt(pieces);
    EXPECT_EQ(to_hex(pieces), text);

    const auto counter = hex("f0f1f2f3f4f5f6f7f8f9fafbfcfdfeff");
    AesCounterCipher row(hex("603deb1015ca71be2b73aef0857d77811f352c073b6108d72d9810a30914dff4"),
                         std::span(counter).first<16>());
    // `pieces` is clear text again after the decryption above, and the counter mode check depends
    // on that. The cut falls inside a block here too.
    row.apply(std::span(pieces).first(5));
    row.apply(std::span(pieces).subspan(5));
    EXPECT_EQ(to_hex(pieces), "601ec313775789a5b7a7f504bbf3d228f443e3ca4d62b59aca84e990cacaf5c5");
}

TEST(StreamCipher, GoesOnFromCallToCall) {
    std::string text = "Plaintext";
    Rc4Cipher(as_bytes("Key")).apply({reinterpret_cast<uint8_t*>(text.data()), text.size()});
    EXPECT_EQ(to_hex(as_bytes(text)), "bbf316e8d940af0ad3");

    const std::string zero_key_stream =
        "76b8e0ada0f13d90405d6ae55386bd28bdd219b8a08ded1aa836efcc8b770dc7";
    for (const char* name :
         {"rc4-md5", "aes-192-ctr", "aes-256-cfb", "chacha20-ietf", "chacha20", "xchacha20"}) {
        // The result is dereferenced unchecked, so each name in the list has to be one that find
        // knows.
        const StreamCipher::Method& method = *StreamCipher::find(name);
        // `clear` is 1000 zeros, so encrypting it in a mode that XORs a key stream leaves that
        // stream itself.
        const std::vector<uint8_t> key(method.key_size), nonce(method.nonce_size), clear(1000);
        auto whole = clear, pieces = clear;
        StreamCipher(method, key, nonce).encrypt(whole);
        // A 24-byte nonce goes through a key derivation first, so xchacha20 gives another stream
        // and is left out here.
        if (method.kind == StreamCipher::Kind::ChaCha && method.nonce_size != 24)
            EXPECT_EQ(to_hex(Bytes(whole).first(32)), zero_key_stream);
        StreamCipher cipher(method, key, nonce);
        size_t at = 0;
        // The sizes add up to 1000 and meet 64-byte blocks in different ways: 1 and 62 stop a byte
        // short of the first block's end, the next 1 completes it, 3 opens another, and 64 then
        // runs from 67 to 131, across a boundary.
        for (const size_t size : {1, 62, 1, 3, 64, 130, 739}) {
            cipher.encrypt(std::span(pieces).subspan(at, size));
            at += size;
        }
        EXPECT_EQ(pieces, whole) << name;
        // Uses a new object, because decryption has to start from the beginning of the stream.
        StreamCipher(method, key, nonce).decrypt(whole);
        EXPECT_EQ(whole, clear) << name;
    }
}

TEST(Aead, SealsAndOpensPublishedMessages) {
    const std::string gcm_text =
        "d9313225f88406e5a55909c5aff5269a86a7a9531534f7da2e4c303d8a318a72"
        "1c3c0c95956809532fcf0e2449a6b525b16aedf5aa0de657ba637b39";
    const std::string gcm_nonce = "cafebabefacedbaddecaf888";
    const std::string gcm_associated = "feedfacedeadbeeffeedfacedeadbeefabaddad2";
    const std::string half = "feffe9928665731c6d6a8f9467308308";
    const std::string sunscreen = to_hex(as_bytes(
        "Ladies and Gentlemen of the class of '99: If I could offer you only one tip for the "
        "future, sunscreen would be it."));
    const std::string long_key = "808182838485868788898a8b8c8d8e8f909192939495969798999a9b9c9d9e9f";
    // All fields are hex. `sealed` is the encrypted text with the 16-byte tag right behind it.
    struct Case {
        Aead::Kind kind;
        std::string key, nonce, associated, text, sealed;
    };
    // The 192-bit key is the 16 bytes of `half` and its first 8 again, which is 16 hex digits.
    // Every case has associated data, and the check that leaves it out below relies on this.
    const Case cases[] = {
        {Aead::Kind::Aes128Gcm, half, gcm_nonce, gcm_associated, gcm_text,
         "42831ec2217774244b7221b784d0d49ce3aa212f2c02a4e035c17e2329aca12e"
         "21d514b25466931c7d8f6a5aac84aa051ba30b396a0aac973d58e091"
         "5bc94fbc3221a5db94fae95ae7121a47"},
        {Aead::Kind::Aes192Gcm, half + half.substr(0, 16), gcm_nonce, gcm_associated, gcm_text,
         "3980ca0b3c00e841eb06fac4872a2757859e1ceaa6efd984628593b40ca1e19c"
         "7d773d00c144c525ac619d18c84a3f4718e2448b2fe324d9ccda2710"
         "2519498e80f1478f37ba55bd6d27618c"},
        {Aead::Kind::Aes256Gcm, half + half, gcm_nonce, gcm_associated, gcm_text,
         "522dc1f099567d07f47f37a32a84427d643a8cdcbfe5c0c97598a2bd2555d1aa"
         "8cb08e48590dbb3da7b08b1056828838c5f61e6393ba7a0abcc9f662"
         "76fc6ece0f4e1768cddf8853bb2d551b"},
        {Aead::Kind::ChaCha20Poly1305, long_key, "070000004041424344454647",
         "50515253c0c1c2c3c4c5c6c7", sunscreen,
         "d31a8d34648e60db7b86afbc53ef7ec2a4aded51296e08fea9e2b5a736ee62d6"
         "3dbea45e8ca9671282fafb69da92728b1a71de0a9e060b2905d6a5b67ecd3b36"
         "92ddbd7f2d778b8c9803aee328091b58fab324e4fad675945585808b4831d7bc"
         "3ff4def08e4b7a9de576d26586cec64b6116"
         "1ae10b594f09e26a7e902ecbd0600691"},
        {Aead::Kind::XChaCha20Poly1305, long_key,
         "404142434445464748494a4b4c4d4e4f5051525354555657", "50515253c0c1c2c3c4c5c6c7", sunscreen,
         "bd6d179d3e83d43b9576579493c0e939572a1700252bfaccbed2902c21396cbb"
         "731c7f1b0b4aa6440bf3a82f4eda7e39ae64c6708c54c216cb96b72e1213b452"
         "2f8c9ba40db5d945b11b69b982c1bb9e3f3fac2bc369488f76b2383565d3fff9"
         "21f9664c97637da9768812f615c68b13b52e"
         "c0875924c1c7987947deafd8780acf49"},
        {Aead::Kind::Aes128GcmSiv, "01" + std::string(30, '0'), "03" + std::string(22, '0'), "01",
         "0200000000000000", "1e6daba35669f4273b0a1a2560969cdf790d99759abd1508"},
    };
    for (const Case& c : cases) {
        const auto key = hex(c.key), nonce = hex(c.nonce), associated = hex(c.associated);
        // The two size checks catch a wrong size table as well as a mistyped vector.
        EXPECT_EQ(key.size(), Aead::key_size(c.kind));
        EXPECT_EQ(nonce.size(), Aead::nonce_size(c.kind));
        const Aead aead(c.kind, key);
        // The 32 zero digits make room for the 16 tag bytes, since seal works in place and puts
        // the tag at the end.
        auto message = hex(c.text + std::string(32, '0'));
        aead.seal(nonce, associated, message);
        EXPECT_EQ(to_hex(message), c.sealed);
        auto forged = message;
        // The last byte belongs to the tag, so this is a single wrong bit there with the text
        // untouched.
        forged.back() ^= 1;
        EXPECT_FALSE(aead.open(nonce, associated, forged));
        // The assignment starts again from the true message, so only the missing associated data
        // can be the cause of the refusal.
        EXPECT_FALSE(aead.open(nonce, {}, std::span(forged = message)));
        // Opens in place. It is an ASSERT because the next comparison means nothing if this fails.
        ASSERT_TRUE(aead.open(nonce, associated, message));
        EXPECT_EQ(to_hex(message).substr(0, c.text.size()), c.text);
        // 15 bytes can't even hold a tag, and open has to refuse them rather than compute a
        // negative text length.
        EXPECT_FALSE(aead.open(nonce, associated, std::span(message).first(15)));
    }
}

TEST(X25519, AgreesAsPublished) {  // RFC 7748, 5.2
    const auto scalar = hex("a546e36bf0527c9d3b16154b82465edd62144c0ac1fc5a18506a2244ba449ac4");
    const auto point = hex("e6db6867583030db3594c1a424b15f7c726624ec26b3353b10a903a6d0ab1c4c");
    X25519PublicKey peer;
    std::ranges::copy(point, peer.begin());
    // agree gives a result that may be empty; the star takes it for granted that this published
    // point is accepted.
    EXPECT_EQ(to_hex(*X25519PrivateKey(std::span(scalar).first<32>()).agree(peer)),
              "c3da55379de9c6908e94ea4df28d084f32eccf03491c71f754b4075577a28552");

    const auto a = X25519PrivateKey::generate(), b = X25519PrivateKey::generate();
    // Each side combines its own private key with the other's public one, and both must reach the
    // same secret.
    EXPECT_EQ(*a.agree(b.public_key()), *b.agree(a.public_key()));
    EXPECT_NE(a.public_key(), b.public_key());
    // A peer key that can't be used is reported by an empty result, so callers have to look before
    // they dereference.
    EXPECT_FALSE(a.agree({}));
}

TEST(Blake3, GivesThePublishedHashes) {
    struct Case {
        size_t length;
        const char* hash;
        const char* derived;  // null: not looked at
    };
    // The lengths sit at the edges of the tree: 0 is a single empty block, 1024 one full chunk,
    // 1025 the first parent, and 2049 splits into 2048 and 1. 31744 bytes are 31 chunks, which
    // part into 16, 8, 4, 2 and 1.
    const Case cases[] = {
        {0, "af1349b9f5f9a1a6a0404dea36dcc9499bcb25c9adc112b7cc9a93cae41f3262",
         "2cc39783c223154fea8dfb7c1b1660f2ac2dcbd1c1de8277b0b0dd39b7e50d7d"},
        {1, "2d3adedff11b61f14c886e35afa036736dcd87a74d27b5c1510225d0f592e213",
         "b3e2e340a117a499c6cf2398a19ee0d29cca2bb7404c73063382693bf66cb06c"},
        {1024, "42214739f095a406f3fc83deb889744ac00df831c10daa55189b5d121c855af7", nullptr},
        {1025, "d00278ae47eb27b34faecf67b4fe263f82d5412916c1ffd97c8cb7fb814b8444",
         "effaa245f065fbf82ac186839a249707c3bddf6d3fdda22d1b95a3c970379bcb"},
        {2049, "5f4d72f40d7a5f82b15ca2b2e44b1de3c2ef86c426c95c1af0b6879522563030", nullptr},
        {31744, "62b6960e1a44bcc1eb1a611a8d6235b6b4b78f32e7abc4fb4c6cdcce94895c47", nullptr},
    };
    for (const Case& c : cases) {
        // The pattern repeats every 251 bytes, which shares no factor with 64 or 1024, so
        // neighbouring blocks and chunks differ and a mixed-up order would show.
        std::vector<uint8_t> input(c.length);
        for (size_t i = 0; i < input.size(); ++i)
            input[i] = i % 251;
        EXPECT_EQ(to_hex(blake3(input)), c.hash);
        if (!c.derived) continue;
        uint8_t derived[32];
        blake3_derive_key(as_bytes("BLAKE3 2019-12-27 16:29:52 test vectors context"), input,
                          derived);
        EXPECT_EQ(to_hex(derived), c.derived);
    }
}

TEST(Uuid, ReadsEveryFormAndNamesTheRest) {
    const std::string text = "00112233-4455-6677-8899-aabbccddeeff";
    const Uuid uuid = *Uuid::parse(text);
    // Upper case without dashes, braces, and the URN prefix all have to give the same UUID; text()
    // then writes it in lower case with dashes.
    for (std::string form :
         {std::string("00112233445566778899AABBCCDDEEFF"), "{" + text + "}", "urn:uuid:" + text}) {
        EXPECT_EQ(Uuid::parse(form), uuid) << form;
        EXPECT_EQ(Uuid::from_user_text(form).text(), text);
    }
    // In order: nothing, a word, one digit too few, a missing dash, a dash one place early in a
    // text of the right length, and braces around the form without dashes.
    for (const char* other :
         {"", "hello", "00112233-4455-6677-8899-aabbccddeef", "00112233-4455-6677-8899aabbccddeeff",
          "0011223-34455-6677-8899-aabbccddeeff", "{00112233445566778899aabbccddeeff}"})
        EXPECT_FALSE(Uuid::parse(other)) << other;
    // Text that is no UUID is turned into one that depends on the text alone, so the value can be
    // fixed here. Its version digit is 5, for a name-based UUID.
    EXPECT_EQ(Uuid::from_user_text("hello").text(), "b7502f40-1152-59f2-ba10-69aeed522cdf");

    const std::string random = Uuid::random().text();
    // Character 14 is the version digit, 4 for a random UUID. Character 19 holds the variant,
    // whose top two bits are 10, which leaves 8, 9, a or b.
    EXPECT_EQ(random[14], '4');
    EXPECT_TRUE(std::string_view("89ab").contains(random[19]));
    EXPECT_NE(Uuid::random(), Uuid::random());
}

TEST(ReplayFilter, KnowsHundredsOfThousandsAndForgetsTheOldest) {
    ReplayFilter filter;
    // Inserts the number's four raw bytes; true means that the filter took it as new.
    const auto insert = [&](uint32_t number) {
        return filter.insert({reinterpret_cast<const uint8_t*>(&number), sizeof number});
    };
    // All the numbers differ, so a single refusal would be a false alarm. ASSERT stops at the
    // first one instead of reporting a great many.
    for (uint32_t i = 0; i < 2 * ReplayFilter::kLeast; ++i)
        ASSERT_TRUE(insert(i));
    // The oldest and the newest of the last kLeast numbers; both must still be known.
    EXPECT_FALSE(insert(ReplayFilter::kLeast));
    EXPECT_FALSE(insert(2 * ReplayFilter::kLeast - 1));
    EXPECT_TRUE(insert(UINT32_MAX));
    // 0 was the very first number, and by now the filter must have forgotten it and take it as
    // new.
    EXPECT_TRUE(insert(0));
}

TEST(Secret, IsComparedWhole) {
    EXPECT_TRUE(is_equal_secret(as_bytes("abc"), as_bytes("abc")));
    EXPECT_FALSE(is_equal_secret(as_bytes("abc"), as_bytes("abd")));
    // A shorter text that matches as far as it goes is still unequal.
    EXPECT_FALSE(is_equal_secret(as_bytes("abc"), as_bytes("ab")));
}

}  // namespace
}  // namespace torvale
