/** SHA-256 (FIPS 180-4) without any platform facility, for pages and for a Node built without crypto. */
export function portableDigest(data: string | Uint8Array): Uint8Array {
  const message = typeof data === "string" ? new TextEncoder().encode(data) : data;
  // A copy for each call, because compress adds to the state in place and the next digest must
  // start from the same words.
  const state = Uint32Array.from(INITIAL_STATE);
  const schedule = new Uint32Array(64);
  const whole = message.length - (message.length % 64);
  // A message may be a view into a larger buffer, so its own offset and length must go along.
  const view = new DataView(message.buffer, message.byteOffset, message.byteLength);
  for (let offset = 0; offset < whole; offset += 64) compress(state, schedule, view, offset);

  const rest = message.length - whole;
  // After the rest come the byte 0x80 and eight bytes of length. A rest of 55 just fills 64 bytes
  // (55 + 1 + 8); one of 56 needs 65, hence a second block.
  const padded = new Uint8Array(rest < 56 ? 64 : 128);
  padded.set(message.subarray(whole));
  padded[rest] = 0x80;
  const tail = new DataView(padded.buffer);
  // The length counts bits, big-endian, and BigInt keeps it exact.
  tail.setBigUint64(padded.length - 8, BigInt(message.length) * 8n);
  for (let offset = 0; offset < padded.length; offset += 64) compress(state, schedule, tail, offset);

  const digest = new Uint8Array(32);
  const words = new DataView(digest.buffer);
  for (let index = 0; index < 8; index += 1) words.setUint32(index * 4, state[index]!);
  return digest;
}

function compress(state: Uint32Array, schedule: Uint32Array, block: DataView, offset: number): void {
  for (let index = 0; index < 16; index += 1) schedule[index] = block.getUint32(offset + index * 4);
  for (let index = 16; index < 64; index += 1) {
    const early = schedule[index - 15]!;
    const late = schedule[index - 2]!;
    const small0 = rotate(early, 7) ^ rotate(early, 18) ^ (early >>> 3);
    const small1 = rotate(late, 17) ^ rotate(late, 19) ^ (late >>> 10);
    // The sum may exceed 32 bits or be negative; storing it in a Uint32Array reduces it modulo
    // 2^32.
    schedule[index] = schedule[index - 16]! + small0 + schedule[index - 7]! + small1;
  }
  let [a, b, c, d, e, f, g, h] = state as unknown as [number, number, number, number, number, number, number, number];
  for (let index = 0; index < 64; index += 1) {
    const big1 = rotate(e, 6) ^ rotate(e, 11) ^ rotate(e, 25);
    const choice = (e & f) ^ (~e & g);
    const first = (h + big1 + choice + ROUND_CONSTANTS[index]! + schedule[index]!) | 0;
    const big0 = rotate(a, 2) ^ rotate(a, 13) ^ rotate(a, 22);
    const majority = (a & b) ^ (a & c) ^ (b & c);
    [h, g, f, e, d, c, b, a] = [g, f, e, (d + first) | 0, c, b, a, (first + big0 + majority) | 0];
  }
  const worked = [a, b, c, d, e, f, g, h];
  for (let index = 0; index < 8; index += 1) state[index] = state[index]! + worked[index]!;
}

function rotate(word: number, by: number): number {
  // The result is signed, which does no harm: callers use it in sums that are cut to 32 bits. It
  // expects 0 < by < 32.
  return (word >>> by) | (word << (32 - by));
}

const PRIMES = firstPrimes(64);
const INITIAL_STATE = PRIMES.slice(0, 8).map((prime) => fractionBits(Math.sqrt(prime)));
const ROUND_CONSTANTS = Uint32Array.from(PRIMES, (prime) => fractionBits(Math.cbrt(prime)));

/** The first 32 bits of the fractional part, from which the standard takes its constants. */
function fractionBits(value: number): number {
  // For the prime 2, the root 1.41421356… leaves 0.41421356…, which gives 0x6a09e667. The whole
  // parts stay below 8, so a double has bits enough for 32 exact ones.
  return ((value - Math.floor(value)) * 2 ** 32) >>> 0;
}

function firstPrimes(count: number): number[] {
  const primes: number[] = [];
  for (let candidate = 2; primes.length < count; candidate += 1) {
    // With no primes yet, every() is true, so 2 gets in.
    if (primes.every((prime) => candidate % prime !== 0)) primes.push(candidate);
  }
  return primes;
}
