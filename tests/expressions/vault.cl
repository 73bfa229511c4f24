// Opens vaults by their passwords, with hashes that are written out and called in several places. So the
// kernel has thousands of instructions.
#define FOUR(MACRO, i) MACRO(i) MACRO(i + 1) MACRO(i + 2) MACRO(i + 3)
#define SIXTEEN(MACRO, i) FOUR(MACRO, i) FOUR(MACRO, i + 4) FOUR(MACRO, i + 8) FOUR(MACRO, i + 12)

inline uint turned(uint x, uint count) { return x << count | x >> (32 - count); }
inline ulong turned_long(ulong x, uint count) { return x << count | x >> (64 - count); }

// Each hash mixes a block of 16 words into a state of 8.
void mix_by_choices(uint* state, const uint* block) {
  uint w[16], a = state[0], b = state[1], c = state[2], d = state[3], e = state[4], t;
#define TAKE(i) w[i] = block[i];
  SIXTEEN(TAKE, 0);
#define STEP(i, choice, added)                                                                              \
  if (i >= 16) w[(i) % 16] = turned(w[(i + 13) & 15] ^ w[(i + 8) & 15] ^ w[(i + 2) & 15] ^ w[(i) % 16], 1); \
  t = turned(a, 5) + (choice) + e + added + w[(i) % 16];                                                    \
  e = d, d = c, c = turned(b, 30), b = a, a = t;
#define EARLY(i) STEP(i, (b & c) | (~b & d), 0x5A827999)
#define MIDDLE(i) STEP(i, b ^ c ^ d, 0x6ED9EBA1)
  SIXTEEN(EARLY, 0);
  SIXTEEN(MIDDLE, 16);
  state[0] += a, state[1] += b, state[2] += c, state[3] += d, state[4] += e;
}

void mix_longs(uint* state, const uint* block) {
  ulong v[16];
#define WIDEN(i) v[i] = (ulong)block[i] << 32 | state[(i)&7];
  SIXTEEN(WIDEN, 0);
#define CROSS(a, b, c, d)                                                  \
  v[a] += v[b], v[d] = turned_long(v[d] ^ v[a], 32), v[c] += v[d];         \
  v[b] = turned_long(v[b] ^ v[c], 40), v[a] += v[b] + block[(a + b) & 15]; \
  v[d] = turned_long(v[d] ^ v[a], 48), v[c] += v[d], v[b] = turned_long(v[b] ^ v[c], 1);
  for (int round = 0; round < 2; ++round) {
    CROSS(0, 4, 8, 12);
    CROSS(1, 5, 9, 13);
    CROSS(2, 6, 10, 14);
    CROSS(3, 7, 11, 15);
    CROSS(0, 5, 10, 15);
    CROSS(1, 6, 11, 12);
    CROSS(2, 7, 8, 13);
    CROSS(3, 4, 9, 14);
  }
  for (int i = 0; i < 8; ++i) state[i] ^= (uint)(v[i] >> 32) ^ (uint)v[i + 8];
}

void mix_block(int kind, uint* state, const uint* block) {
  if (kind)
    mix_by_choices(state, block);
  else
    mix_longs(state, block);
}

void make_key(int kind, const uint* password, uint salt, int rounds, uint* key) {
  uint outer[16], block[16];
  for (int i = 0; i < 16; ++i) {
    outer[i] = password[i & 3] ^ 0x5C5C5C5C;
    block[i] = i ? 0 : salt;
  }
  for (int i = 0; i < 8; ++i) key[i] = 0x6A09E667u * (i + 1);
  for (int round = 0; round < rounds; ++round) {
    mix_block(kind, key, outer);
    for (int i = 0; i < 8; ++i) block[i] ^= key[i];
    mix_block(kind, key, block);
  }
}

// More numbers than the chip has registers go around the loop.
void stretch_key(int rounds, uint* key) {
  uint pool[272];
#define POUR(i) pool[i] = key[(i) % 8] + i;
#define STIR(i) pool[i] += turned(pool[(i + 37) % 272], 7) ^ round;
#define DRAIN(i) key[(i) % 8] ^= pool[i];
#define POOL(MACRO) \
  SIXTEENS(MACRO, 0) SIXTEENS(MACRO, 64) SIXTEENS(MACRO, 128) SIXTEENS(MACRO, 192) SIXTEEN(MACRO, 256)
#define SIXTEENS(MACRO, i) \
  SIXTEEN(MACRO, i) SIXTEEN(MACRO, i + 16) SIXTEEN(MACRO, i + 32) SIXTEEN(MACRO, i + 48)
  POOL(POUR);
  for (int round = 0; round < rounds; ++round) {
    POOL(STIR);
  }
  POOL(DRAIN);
}

void decipher(const uint* key, uchar* bytes, int size) {
  uchar s[64];
  int i, j = 0;
  for (i = 0; i < 64; ++i) s[i] = i;
  for (i = 0; i < 64; ++i) {
    j = (j + s[i] + (key[i >> 2 & 7] >> 8 * (i & 3))) & 63;
    uchar t = s[i];
    s[i] = s[j], s[j] = t;
  }
  for (i = 0; i < size; ++i) {
    j = (j + s[i & 63]) & 63;
    bytes[i] ^= s[(s[i & 63] + s[j]) & 63];
  }
}

// Entries have a tag, a length and so many bytes, which may be entries again.
uint read_entries(const uchar* bytes, int size) {
  uint sum = 0;
  int depth = 0, ends[4];
  for (int i = 0; i < size;) {
    while (depth && i >= ends[depth - 1]) --depth, sum = sum * 3 + 1;
    int tag = bytes[i++] & 7, length = i < size ? bytes[i++] & 15 : 0;
    if (i + length > size) return -sum - i;
    switch (tag) {
      case 0:
        continue;
      case 1:
      case 2:
        if (depth == 4) return -sum;
        ends[depth++] = i + length;
        continue;
      case 3:
        for (int k = 0; k < length; ++k) {
          if (bytes[i + k] == 13) break;
          sum += (uint)bytes[i + k] << (k & 3) * 8;
        }
        break;
      case 4:
        if (length > 9) return sum;
        sum ^= length << depth;
        break;
      default:
        sum += tag;
    }
    i += length;
  }
  return sum;
}

uint open_vault(uint id) {
  uint password[4], key[8];
  uchar bytes[48];
  for (int i = 0; i < 4; ++i) password[i] = id * 0x01010101 + i;
  make_key(id % 2, password, id >> 2, 1 + id % 4, key);
  stretch_key(id % 5, key);
  for (int i = 0; i < 48; ++i) bytes[i] = i * 7 + id;
  decipher(key, bytes, 48);
  uint sum = read_entries(bytes, 48);
  for (int i = 0; i < 8; ++i) sum ^= key[i];
  return sum;
}
