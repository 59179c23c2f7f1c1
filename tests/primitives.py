"""BLAKE3, ChaCha8-Poly1305 and ML-KEM-768, plain and slow, for peers that share no code with the core."""
import hashlib
import os
import struct

START = (0x6a09e667, 0xbb67ae85, 0x3c6ef372, 0xa54ff53a,
         0x510e527f, 0x9b05688c, 0x1f83d9ab, 0x5be0cd19)
ORDER = (2, 6, 3, 10, 7, 0, 4, 13, 1, 11, 12, 5, 9, 14, 15, 8)
MIXES = ((0, 4, 8, 12), (1, 5, 9, 13), (2, 6, 10, 14), (3, 7, 11, 15),
         (0, 5, 10, 15), (1, 6, 11, 12), (2, 7, 8, 13), (3, 4, 9, 14))


def compress(key, block, chunk, length, flags):
    v = [*key, *START[:4], chunk & 0xffffffff, chunk >> 32, length, flags]
    words = list(struct.unpack("<16I", block.ljust(64, b"\0")))
    for _ in range(7):
        for i, (a, b, c, d) in enumerate(MIXES):
            for word, right, left in (words[2 * i], 16, 12), (words[2 * i + 1], 8, 7):
                v[a] = (v[a] + v[b] + word) & 0xffffffff
                v[d] ^= v[a]
                v[d] = (v[d] >> right | v[d] << 32 - right) & 0xffffffff
                v[c] = (v[c] + v[d]) & 0xffffffff
                v[b] ^= v[c]
                v[b] = (v[b] >> left | v[b] << 32 - left) & 0xffffffff
        words = [words[i] for i in ORDER]
    return [v[i] ^ v[i + 8] for i in range(8)]


def blake3(data, key=START, mode=0, chunk=0, root=8):
    """The first 32 bytes; inner nodes have no root."""
    if len(data) > 1024:
        left = 1024
        while 2 * left < len(data):
            left *= 2
        both = b"".join((blake3(data[:left], key, mode, chunk, 0),
                         blake3(data[left:], key, mode, chunk + left // 1024, 0)))
        return struct.pack("<8I", *compress(key, both, 0, 64, mode | 4 | root))
    value = key
    for at in range(0, max(len(data), 1), 64):
        is_last = at + 64 >= len(data)
        flags = mode | (at == 0) | (2 | root if is_last else 0)
        value = compress(value, data[at:at + 64], chunk, len(data[at:at + 64]), flags)
    return struct.pack("<8I", *value)


def derive(context, material):
    return blake3(material, struct.unpack("<8I", blake3(context, mode=32)), 64)


def chacha(key, last):
    """The state before and after 8 rounds; `last` are the counter and the nonce."""
    start = struct.unpack("<16I", b"expand 32-byte k" + key + last)
    v = list(start)
    for _ in range(4):
        for a, b, c, d in MIXES:
            for x, y, z, bits in (a, b, d, 16), (c, d, b, 12), (a, b, d, 8), (c, d, b, 7):
                v[x] = (v[x] + v[y]) & 0xffffffff
                v[z] ^= v[x]
                v[z] = (v[z] << bits | v[z] >> 32 - bits) & 0xffffffff
    return start, v


class ChaCha8Poly1305:
    """With nonces of 12 bytes, or of 24."""

    def __init__(self, key):
        self.key = key

    def begin(self, nonce):
        """What each block of the key stream is."""
        key = self.key
        if len(nonce) == 24:
            _, v = chacha(key, nonce[:16])
            key, nonce = struct.pack("<8I", *v[:4], *v[12:]), bytes(4) + nonce[16:]

        def block(number):
            start, v = chacha(key, number.to_bytes(4, "little") + nonce)
            return struct.pack("<16I", *((a + b) & 0xffffffff for a, b in zip(start, v)))
        return block

    @staticmethod
    def mask(block, data):
        stream = b"".join(block(1 + i) for i in range((len(data) + 63) // 64))
        return bytes(a ^ b for a, b in zip(data, stream))

    @staticmethod
    def tag(block, data):
        key = block(0)[:32]
        factor = int.from_bytes(key[:16], "little") & 0x0ffffffc0ffffffc0ffffffc0fffffff
        text = data + bytes(-len(data) % 16) + struct.pack("<QQ", 0, len(data))
        value = 0
        for at in range(0, len(text), 16):
            piece = int.from_bytes(text[at:at + 16] + b"\1", "little")
            value = (value + piece) * factor % ((1 << 130) - 5)
        value += int.from_bytes(key[16:], "little")
        return (value & (1 << 128) - 1).to_bytes(16, "little")

    def encrypt(self, nonce, data, _):
        block = self.begin(nonce)
        sealed = self.mask(block, data)
        return sealed + self.tag(block, sealed)

    def decrypt(self, nonce, data, _):
        block = self.begin(nonce)
        if self.tag(block, data[:-16]) != data[-16:]:
            raise ValueError("forged")
        return self.mask(block, data[:-16])


Q, RANK = 3329, 3
BITS = [int(f"{i:07b}"[::-1], 2) for i in range(128)]


def transform(f):
    f, k, half = f[:], 1, 128
    while half >= 2:
        for start in range(0, 256, 2 * half):
            zeta, k = pow(17, BITS[k], Q), k + 1
            for j in range(start, start + half):
                t = zeta * f[j + half]
                f[j], f[j + half] = (f[j] + t) % Q, (f[j] - t) % Q
        half //= 2
    return f


def transform_back(f):
    f, k, half = f[:], 127, 2
    while half <= 128:
        for start in range(0, 256, 2 * half):
            zeta, k = pow(17, BITS[k], Q), k - 1
            for j in range(start, start + half):
                f[j], f[j + half] = (f[j] + f[j + half]) % Q, zeta * (f[j + half] - f[j]) % Q
        half *= 2
    return [3303 * x % Q for x in f]


def product(rows, columns):
    total = [0] * 256
    for f, g in zip(rows, columns):
        for i in range(128):
            a, b, c, d = f[2 * i], f[2 * i + 1], g[2 * i], g[2 * i + 1]
            total[2 * i] += a * c + b * d * pow(17, 2 * BITS[i] + 1, Q)
            total[2 * i + 1] += a * d + b * c
    return [x % Q for x in total]


def add(*polynomials):
    return [sum(x) % Q for x in zip(*polynomials)]


def pack(f, bits):
    return sum(x << bits * i for i, x in enumerate(f)).to_bytes(32 * bits, "little")


def unpack(data, bits):
    number = int.from_bytes(data, "little")
    return [number >> bits * i & (1 << bits) - 1 for i in range(256)]


def shrink(f, bits):
    return [((x << bits) + Q // 2) // Q % (1 << bits) for x in f]


def grow(f, bits):
    return [(x * Q + (1 << bits - 1)) >> bits for x in f]


def matrix(seed):
    def entry(i, j):
        data, numbers = hashlib.shake_128(seed + bytes([j, i])).digest(3000), []
        for at in range(0, 3000, 3):
            a, b, c = data[at:at + 3]
            numbers += [x for x in (a | (b & 15) << 8, b >> 4 | c << 4) if x < Q]
        return numbers[:256]

    return [[entry(i, j) for j in range(RANK)] for i in range(RANK)]


def noise(seed, first, count):
    def one(n):
        bits = unpack(hashlib.shake_256(seed + bytes([n])).digest(128), 4)
        return [((x & 1) + (x >> 1 & 1) - (x >> 2 & 1) - (x >> 3)) % Q for x in bits]

    return [one(first + i) for i in range(count)]


class MlKem:
    """A key pair from its 64-byte seed. It trusts what it is sent."""

    def __init__(self, seed):
        made = hashlib.sha3_512(seed[:32] + bytes([RANK])).digest()
        self.own = [transform(f) for f in noise(made[32:], 0, RANK)]
        errors = [transform(f) for f in noise(made[32:], RANK, RANK)]
        self.public = b"".join(pack(add(product(row, self.own), error), 12)
                               for row, error in zip(matrix(made[:32]), errors)) + made[:32]

    def open(self, sealed):
        u = [transform(grow(unpack(sealed[320 * i:320 * i + 320], 10), 10)) for i in range(RANK)]
        w = transform_back(product(self.own, u))
        message = pack(shrink([(a - b) % Q for a, b in zip(grow(unpack(sealed[960:], 4), 4), w)], 1), 1)
        return hashlib.sha3_512(message + hashlib.sha3_256(self.public).digest()).digest()[:32]


def ml_kem_seal(public):
    """A secret, and what tells it to the owner of the key."""
    message = os.urandom(32)
    made = hashlib.sha3_512(message + hashlib.sha3_256(public).digest()).digest()
    keys = [unpack(public[384 * i:384 * i + 384], 12) for i in range(RANK)]
    *errors, last = noise(made[32:], RANK, RANK + 1)
    own = [transform(f) for f in noise(made[32:], 0, RANK)]
    u = [add(transform_back(product(column, own)), error)
         for column, error in zip(zip(*matrix(public[1152:])), errors)]
    v = add(transform_back(product(keys, own)), last, grow(unpack(message, 1), 1))
    return made[:32], b"".join(pack(shrink(f, 10), 10) for f in u) + pack(shrink(v, 4), 4)
