/**
 * SHA-256 (FIPS 180-4) for files that never lie in memory as a whole. The engine's own function takes only whole messages, and
 * the package's takes nearly three times as long as this one: cutting every sum to 32 bits at once lets the engine calculate
 * with whole numbers. Keys and events use the package.
 */
export type Sha256Stream = { update(bytes: Uint8Array): void; digest(): Uint8Array };

const BLOCK_BYTES = 64;
const LENGTH_BYTES = 8;

/** The fractions of the square roots of the first 8 primes. */
const START = [0x6a09e667, 0xbb67ae85, 0x3c6ef372, 0xa54ff53a, 0x510e527f, 0x9b05688c, 0x1f83d9ab, 0x5be0cd19];
/** The fractions of the cube roots of the first 64 primes. */
const ROUNDS = Int32Array.from([
  0x428a2f98, 0x71374491, 0xb5c0fbcf, 0xe9b5dba5, 0x3956c25b, 0x59f111f1, 0x923f82a4, 0xab1c5ed5, 0xd807aa98,
  0x12835b01, 0x243185be, 0x550c7dc3, 0x72be5d74, 0x80deb1fe, 0x9bdc06a7, 0xc19bf174, 0xe49b69c1, 0xefbe4786,
  0x0fc19dc6, 0x240ca1cc, 0x2de92c6f, 0x4a7484aa, 0x5cb0a9dc, 0x76f988da, 0x983e5152, 0xa831c66d, 0xb00327c8,
  0xbf597fc7, 0xc6e00bf3, 0xd5a79147, 0x06ca6351, 0x14292967, 0x27b70a85, 0x2e1b2138, 0x4d2c6dfc, 0x53380d13,
  0x650a7354, 0x766a0abb, 0x81c2c92e, 0x92722c85, 0xa2bfe8a1, 0xa81a664b, 0xc24b8b70, 0xc76c51a3, 0xd192e819,
  0xd6990624, 0xf40e3585, 0x106aa070, 0x19a4c116, 0x1e376c08, 0x2748774c, 0x34b0bcb5, 0x391c0cb3, 0x4ed8aa4a,
  0x5b9cca4f, 0x682e6ff3, 0x748f82ee, 0x78a5636f, 0x84c87814, 0x8cc70208, 0x90befffa, 0xa4506ceb, 0xbef9a3f7,
  0xc67178f2,
]);

export function startSha256(): Sha256Stream {
  const state = Int32Array.from(START);
  /** Bytes that do not fill a block yet. */
  const rest = new Uint8Array(BLOCK_BYTES);
  let length = 0;

  const update = (bytes: Uint8Array) => {
    const held = length % BLOCK_BYTES;
    const missing = held && Math.min(BLOCK_BYTES - held, bytes.length);
    rest.set(bytes.subarray(0, missing), held);
    if (held && held + missing === BLOCK_BYTES) addBlocks(state, rest);
    const blocksEnd = bytes.length - ((bytes.length - missing) % BLOCK_BYTES);
    addBlocks(state, bytes.subarray(missing, blocksEnd));
    rest.set(bytes.subarray(blocksEnd));
    length += bytes.length;
  };

  return {
    update,
    digest() {
      const bits = BigInt(length) * 8n;
      // one set bit, then zeros, so that the length ends a block
      const zeros = BLOCK_BYTES - ((length + 1 + LENGTH_BYTES) % BLOCK_BYTES);
      const end = new Uint8Array(1 + (zeros % BLOCK_BYTES) + LENGTH_BYTES);
      end[0] = 0x80;
      new DataView(end.buffer).setBigUint64(end.length - LENGTH_BYTES, bits);
      update(end);
      const digest = new DataView(new ArrayBuffer(4 * state.length));
      for (const [index, word] of state.entries()) digest.setInt32(4 * index, word);
      return new Uint8Array(digest.buffer);
    },
  };
}

const turn = (word: number, bits: number) => (word >>> bits) | (word << (32 - bits));

const W = new Int32Array(64);

/** `bytes` holds whole blocks. The names are those of the standard. */
function addBlocks(H: Int32Array, bytes: Uint8Array): void {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.length);
  const at = (list: Int32Array, index: number) => list[index] as number;
  for (let block = 0; block < bytes.length; block += BLOCK_BYTES) {
    for (let t = 0; t < 16; t++) W[t] = view.getInt32(block + 4 * t);
    for (let t = 16; t < 64; t++) {
      const w15 = at(W, t - 15);
      const w2 = at(W, t - 2);
      const s0 = turn(w15, 7) ^ turn(w15, 18) ^ (w15 >>> 3);
      const s1 = turn(w2, 17) ^ turn(w2, 19) ^ (w2 >>> 10);
      W[t] = (((s1 + at(W, t - 7)) | 0) + ((s0 + at(W, t - 16)) | 0)) | 0;
    }
    let a = at(H, 0);
    let b = at(H, 1);
    let c = at(H, 2);
    let d = at(H, 3);
    let e = at(H, 4);
    let f = at(H, 5);
    let g = at(H, 6);
    let h = at(H, 7);
    for (let t = 0; t < 64; t++) {
      const S1 = turn(e, 6) ^ turn(e, 11) ^ turn(e, 25);
      const choice = g ^ (e & (f ^ g));
      const T1 = (((S1 + choice) | 0) + ((((h + at(ROUNDS, t)) | 0) + at(W, t)) | 0)) | 0;
      const S0 = turn(a, 2) ^ turn(a, 13) ^ turn(a, 22);
      const majority = (a & b) | (c & (a | b));
      h = g;
      g = f;
      f = e;
      e = (d + T1) | 0;
      d = c;
      c = b;
      b = a;
      a = (T1 + ((S0 + majority) | 0)) | 0;
    }
    H[0] = at(H, 0) + a;
    H[1] = at(H, 1) + b;
    H[2] = at(H, 2) + c;
    H[3] = at(H, 3) + d;
    H[4] = at(H, 4) + e;
    H[5] = at(H, 5) + f;
    H[6] = at(H, 6) + g;
    H[7] = at(H, 7) + h;
  }
}
