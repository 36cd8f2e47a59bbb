/*
 * Reads a machine's signed address card from raw bytes, or answers which check refused it. parse
 * takes the fixed fields from fixed offsets, lets readHints walk the variable part, and then
 * checks the signature, the times and the serial. A failed check throws Refused from any depth,
 * and readNodeCard turns it into an answer. The format is checked before the signature, so the
 * parsed values count for nothing until parse returns. The caller brings the clock and the highest
 * known serial, as nothing is remembered here.
 */
import { fromUtf8, toHex, utf8 } from '../crypto/bytes.ts';
import { verifyEd25519 } from '../crypto/ed25519.ts';
import type { Seconds } from '../flow/clock.ts';
import { readOnionHost } from '../nostr/onion-host.ts';
import { cleanRelayUrl } from '../nostr/relay-url.ts';

/** The addresses of one of a person's own machines, signed by the machine. */
export type NodeCard = {
  /** Its Ed25519 key. */
  readonly nodeId: string;
  readonly issuedAt: Seconds;
  readonly expiresAt: Seconds;
  /** Rises with each card. */
  readonly serial: number;
  readonly relays: readonly string[];
  /** Names with their ports. */
  readonly onions: readonly string[];
};

/** `rule` is the number of the failed check, in this order. */
export type NodeCardAnswer =
  | { readonly ok: true; readonly card: NodeCard }
  | { readonly ok: false; readonly rule: 1 | 2 | 3 | 4 | 5 | 6 | 7 | 8; readonly reason: string };

/**
 * 62 bytes before the hints and 64 of signature: a card without hints.
 */
const SHORTEST = 126;
const LONGEST = 4096;
const HINTS_AT = 62;
const SIGNATURE_BYTES = 64;
const MOST_HINTS = 16;
const PURPOSE = utf8('tavrick-tovrel/card/v1\0');
/** Clocks may differ by this much. */
const AHEAD_SECONDS = 300;
const LONGEST_LIFE_SECONDS = 7 * 24 * 60 * 60;
const HINT = { RELAY: 1, UDP: 2, ONION: 3, EPHEMERAL: 4 } as const;
const UDP_BYTES = 18;
const ONION_NAME_BYTES = 56;
const EPHEMERAL_BYTES = 33;

class Refused extends Error {
  constructor(
    readonly rule: Extract<NodeCardAnswer, { readonly ok: false }>['rule'],
    readonly reason: string,
  ) {
    super(reason);
  }
}

/** `highestSerial` is the serial of the newest known card of the machine, because an older one may lead elsewhere. */
export function readNodeCard(bytes: Uint8Array, now: Seconds, highestSerial?: number): NodeCardAnswer {
  try {
    return { ok: true, card: parse(bytes, now, highestSerial) };
  } catch (error) {
    if (error instanceof Refused) return { ok: false, rule: error.rule, reason: error.reason };
    // An error of another kind says nothing about the card, so it is not reported as a refusal.
    throw error;
  }
}

/**
 * The default of -1 lies below every serial, so even serial 0 passes when no card is known.
 */
function parse(bytes: Uint8Array, now: Seconds, highestSerial = -1): NodeCard {
  if (bytes.length < SHORTEST || bytes.length > LONGEST) throw new Refused(1, 'length');
  // The bytes may be a view into a larger buffer. Without the offset, the numbers would be read
  // from that buffer's start.
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  if (fromLatin(bytes.subarray(0, 4)) !== 'TVT1' || bytes[4] !== 1) throw new Refused(2, 'magic or version');
  // Times too large for exact numbers are capped, not refused here. With an ordinary clock, a
  // capped issue time then fails rule 5 and a capped expiry rule 7.
  const [issuedAt, expiresAt] = [37, 45].map((at) =>
    Math.min(Number(view.getBigUint64(at)), Number.MAX_SAFE_INTEGER),
  ) as [number, number];
  const end = bytes.length - SIGNATURE_BYTES;
  const hints = readHints(bytes.subarray(HINTS_AT, end), bytes[HINTS_AT - 1] as number);
  const serial = Number(view.getBigUint64(53));
  // Larger serials would be rounded, so two different ones could compare as equal.
  if (serial > Number.MAX_SAFE_INTEGER) throw new Refused(3, 'serial too large');

  const key = bytes.subarray(5, 37);
  // The signature covers the purpose text and every byte before the signature, so one made over
  // the card's bytes alone does not fit.
  const signed = new Uint8Array([...PURPOSE, ...bytes.subarray(0, end)]);
  if (!verifyEd25519(bytes.subarray(end), signed, key)) throw new Refused(4, 'signature');
  if (issuedAt > now + AHEAD_SECONDS) throw new Refused(5, 'issued in the future');
  if (expiresAt <= now) throw new Refused(6, 'expired');
  const life = expiresAt - issuedAt;
  // The clock allowance makes a negative life possible: issued at now + 200 and expiring at now +
  // 100 passes rules 5 and 6, but gives -100.
  if (life <= 0 || life > LONGEST_LIFE_SECONDS) throw new Refused(7, 'expiry window');
  // An equal serial is refused too, so the newest known card does not pass a second time.
  if (serial <= highestSerial) throw new Refused(8, 'stale serial');
  return { nodeId: toHex(key), issuedAt, expiresAt, serial, ...hints };
}

function readHints(bytes: Uint8Array, count: number): Pick<NodeCard, 'relays' | 'onions'> {
  if (count > MOST_HINTS) throw new Refused(3, 'hint count');
  const relays: string[] = [];
  const onions: string[] = [];
  let at = 0;
  for (let index = 0; index < count; index++) {
    const [kind, high = 0, low = 0] = bytes.subarray(at, at + 3);
    // Big-endian: the bytes 1 and 2 give 258.
    const length = high * 256 + low;
    const value = bytes.subarray(at + 3, at + 3 + length);
    // subarray silently stops at the end, so only this comparison notices a hint that is cut
    // short. It also catches an incomplete header, whose missing length bytes count as 0.
    if (at + 3 + length > bytes.length) throw new Refused(3, 'hint runs past the signature');
    at += 3 + length;
    // Only relay and onion hints are returned. UDP and ephemeral ones are checked for their shape,
    // and unknown kinds are skipped by their length.
    if (kind === HINT.RELAY) relays.push(readRelay(value));
    if (kind === HINT.UDP && length !== UDP_BYTES) throw new Refused(3, 'udp hint length');
    if (kind === HINT.ONION) onions.push(readOnion(value));
    if (kind === HINT.EPHEMERAL && length !== EPHEMERAL_BYTES) throw new Refused(3, 'ephemeral hint length');
    if (kind === HINT.EPHEMERAL && value[0] !== 2 && value[0] !== 3) throw new Refused(3, 'ephemeral hint prefix');
  }
  if (at !== bytes.length) throw new Refused(3, 'hints do not end at the signature');
  return { relays, onions };
}

function readRelay(value: Uint8Array): string {
  if (value.length < 1 || value.length > 255) throw new Refused(3, 'relay hint length');
  let text: string;
  try {
    text = fromUtf8(value);
  } catch {
    throw new Refused(3, 'relay hint utf-8');
  }
  // the byte order mark, which text decoders drop
  if (value[0] === 0xef && value[1] === 0xbb && value[2] === 0xbf) throw new Refused(3, 'relay hint utf-8');
  // Used only as a check: the caller gets the text as it was signed.
  if (!cleanRelayUrl(text)) throw new Refused(3, 'relay hint url');
  return text;
}

function readOnion(value: Uint8Array): string {
  if (value.length !== ONION_NAME_BYTES + 2) throw new Refused(3, 'onion hint length');
  const host = readOnionHost(`${fromLatin(value.subarray(0, ONION_NAME_BYTES))}.onion`);
  // The port follows the name, high byte first: 1 and 187 give 443.
  const port = (value[ONION_NAME_BYTES] as number) * 256 + (value[ONION_NAME_BYTES + 1] as number);
  if (!host || port === 0) throw new Refused(3, 'onion hint');
  return `${host}:${port}`;
}

const fromLatin = (bytes: Uint8Array): string => String.fromCharCode(...bytes);
