/*
 * Decides whether a box's signed status can be believed and reads from it how long it holds and
 * where messages can be left. `readBoxStatus` first ties the status to the endorsed claim and the
 * pinned machine, then checks time and replay, the enclosed node card and the remaining tags. The
 * first thing wrong is thrown as a short reason, which the checker shows. Nothing is stored here:
 * the caller supplies the last status and highest serial and has to remember the new ones.
 */
import { type NodeCard, readNodeCard } from '../../../../lib/contact-cards/node-card.ts';
import { fromBase64url, toBase64url, toHex } from '../../../../lib/crypto/bytes.ts';
import type { Seconds } from '../../../../lib/flow/clock.ts';
import type { NostrEvent } from '../../../../lib/nostr/event.ts';
import { fromBase32 } from '../../../../lib/nostr/onion-host.ts';
import type { BoxClaim } from './claim.ts';
import { AHEAD_SECONDS, checkedEvent, isLongerThan, onlyTag, onlyValue, tagAtMostOnce } from './signed-event.ts';

/** What a contact's card has said of a machine, and what was heard of it since. */
export type PinnedBox = {
  readonly p: string;
  readonly claim: string;
  readonly nodeId: string;
  /**
   * The floor for cards: one with a lower serial is refused.
   */
  readonly highestSerial: number;
  /** The newest card, in base64url. */
  readonly card: string;
  /** The last status that was believed. */
  readonly last: Pick<NostrEvent, 'id' | 'created_at'> | null;
};

export type BoxStatus = {
  readonly id: string;
  readonly createdAt: Seconds;
  /**
   * The earliest end of the status, its card and its own expiration.
   */
  readonly validUntil: Seconds;
  readonly card: string;
  readonly node: NodeCard;
  readonly takesMessages: boolean;
  /** Where messages for its keeper can be left. */
  readonly endpoint: string | null;
};

export const STATUS_KIND = 10_640;
const LIFE_SECONDS = 10_800;
/**
 * A bigint, since the sizes are read as bigints and the two kinds can't be mixed in arithmetic.
 */
const GIB = 1024n ** 3n;
const LONGEST_ENDPOINT = 256;
const CLASSES = ['working', 'circle', 'vital', 'open'];
const RETAINED = ['blobs', 'drops', 'logs'];

/** Throws why the status is not to be trusted. */
export function readBoxStatus(value: unknown, pin: PinnedBox, claim: BoxClaim, now: Seconds): BoxStatus {
  // Ties three things together: the claim must be the one on the contact's card and speak of the
  // same machine. The status has to name it as well, further down.
  if (claim.id !== pin.claim || claim.node !== pin.p) throw new Error('claim is not the contact-endorsed claim');
  if (claim.isRetired) throw new Error('claim is not active');
  const event = checkedEvent(value, STATUS_KIND);
  const { id, created_at: createdAt } = event;
  if (event.pubkey !== pin.p || onlyValue(event, 'claim') !== claim.id) throw new Error('status claim binding');
  // A status of second 1000 is accepted from 700 on, thanks to the 300 seconds of tolerance, up to
  // 11,799. At 11,800 it is stale.
  const isTimely = createdAt <= now + AHEAD_SECONDS && createdAt > now - LIFE_SECONDS;
  if (event.content !== '' || !isTimely) throw new Error('status is stale or has invalid time/content');
  const { last } = pin;
  // The last believed status may be read again, as happens at each regular look. Another one of
  // the same second, or an older one, is refused.
  if (last && (createdAt < last.created_at || (createdAt === last.created_at && id !== last.id)))
    throw new Error('status replay');

  const node = onlyValue(event, 'node');
  // 52 letters of five bits make 260 bits, four more than the 32 bytes of a key. Allowing just `a`
  // or `q` at the end keeps those four at zero, so a key has one spelling.
  if (!/^[a-z2-7]{51}[aq]$/.test(node)) throw new Error('node encoding');
  if (toHex(fromBase32(node)) !== pin.nodeId) throw new Error('node pin mismatch');
  const { card, read } = readCard(event, pin, now);
  checkCapacity(event);
  checkOptional(event);
  const drops = readDrops(event);
  // Without the tag the expiration is infinite and doesn't limit the minimum below.
  const expiration = Number(tagAtMostOnce(event, 'expiration')?.[0] ?? Number.POSITIVE_INFINITY);
  // Created at 1000 with a card that expires at 9000 and no expiration, the status holds until
  // 9000 and not 11,800.
  const validUntil = Math.min(createdAt + LIFE_SECONDS, read.expiresAt, expiration);
  // Written as a negation to catch NaN too: an expiration that is no number makes the minimum NaN,
  // which is not greater than `now`.
  if (!(validUntil > now)) throw new Error('status expired');
  return { id, createdAt, validUntil, card, node: read, ...drops };
}

function readCard(event: NostrEvent, pin: PinnedBox, now: Seconds): { readonly card: string; readonly read: NodeCard } {
  let bytes: Uint8Array;
  try {
    // Accepts the ordinary base64 alphabet and padding too. A missing tag also ends as an encoding
    // error, as it is read inside the `try`.
    bytes = fromBase64url(onlyValue(event, 'card').replaceAll('+', '-').replaceAll('/', '_').replace(/=+$/, ''));
  } catch {
    throw new Error('card encoding');
  }
  // Encoding the bytes again gives one spelling, so the comparison with the pinned card doesn't
  // depend on how the box wrote it.
  const card = toBase64url(bytes);
  // the very card that is known already is no older one
  const read = readNodeCard(bytes, now, card === pin.card ? pin.highestSerial - 1 : pin.highestSerial);
  if (!read.ok) throw new Error(`Tovrel card: ${read.reason}`);
  const expires = onlyValue(event, 'card-exp');
  // The card must belong to the pinned machine, and the expiry written beside it must equal the
  // signed one.
  if (read.card.nodeId !== pin.nodeId || readUnsigned(expires) !== BigInt(read.card.expiresAt))
    throw new Error('card binding');
  return { card, read: read.card };
}

function readUnsigned(text: string | undefined): bigint {
  // One spelling for each number: no sign, no leading zero, at most 20 digits. That exceeds what a
  // Number holds exactly, hence the bigint.
  if (!/^(?:0|[1-9]\d{0,19})$/.test(text ?? '')) throw new Error('number encoding');
  return BigInt(text as string);
}

/** Rounded, so that nobody watches single files come and go. */
function checkCapacity(event: NostrEvent): void {
  const [free, pool] = ['free', 'pool'].map((name) => readUnsigned(onlyValue(event, name))) as [bigint, bigint];
  // With a pool of 4 GiB, 3 GiB free passes, while 5 GiB or 1.5 GiB is refused. Zero counts as
  // rounded.
  if (free > pool || free % GIB !== 0n || pool % GIB !== 0n) throw new Error('capacity rounding');
  readUnsigned(onlyValue(event, 'max-blob'));
  const classes = onlyTag(event, 'classes');
  // At least one class, no repetition and no unknown name; their order is free.
  const areKnown =
    classes.length > 0 && new Set(classes).size === classes.length && classes.every((each) => CLASSES.includes(each));
  if (!areKnown) throw new Error('classes value');
  mustBeOneOf(event, 'charge-control', ['internal', 'external-plug', 'none', 'mains']);
  mustBeOneOf(event, 'policy', ['introductions', 'open']);
  const [bytes, people, ...more] = onlyTag(event, 'sheltered').map(readUnsigned);
  // Exactly two numbers: whole GiB and people in hundreds. 300 people pass, 250 don't.
  const isRounded = bytes !== undefined && people !== undefined && bytes % GIB === 0n && people % 100n === 0n;
  if (!isRounded || more.length > 0) throw new Error('sheltered aggregates');
}

function mustBeOneOf(event: NostrEvent, name: string, values: readonly string[]): void {
  if (!values.includes(onlyValue(event, name))) throw new Error(`${name} value`);
}

function checkOptional(event: NostrEvent): void {
  const [bridge] = tagAtMostOnce(event, 'bridge') ?? [];
  // Text that can't be parsed gives null, has no protocol and is refused like any other scheme.
  if (bridge !== undefined && URL.parse(bridge)?.protocol !== 'https:') throw new Error('bridge value');
  const [lan] = tagAtMostOnce(event, 'lan') ?? [];
  if (lan !== undefined && (lan === '' || isLongerThan(lan, 63))) throw new Error('lan value');
  // The tag may be absent, but once it is there it needs exactly one value.
  if (tagAtMostOnce(event, 'relaying')) mustBeOneOf(event, 'relaying', ['on', 'off']);
  const retention = tagAtMostOnce(event, 'retention');
  // Keeps the name before the equals sign; an entry of another form becomes undefined and fails
  // the test below.
  const kept = retention?.map((each) => /^([a-z]+)=[a-z0-9-]{1,32}$/.exec(each)?.[1]);
  // Three entries that include all three names means each occurs once, in any order. `blobs=30d`
  // alone is refused.
  if (kept && (kept.length !== RETAINED.length || !RETAINED.every((each) => kept.includes(each))))
    throw new Error('retention value');
}

function readDrops(event: NostrEvent): Pick<BoxStatus, 'takesMessages' | 'endpoint'> {
  // A status without the tag reads as off, so a box has to say expressly that it takes messages.
  const [state, endpoint, ...more] = tagAtMostOnce(event, 'drops') ?? ['off'];
  const takesMessages = state === 'on';
  if ((!takesMessages && state !== 'off') || more.length > 0) throw new Error('drops value');
  // A box may be on without naming an endpoint; it then counts as proved but not as a place for
  // messages.
  if (endpoint === undefined) return { takesMessages, endpoint: null };
  const url = URL.parse(endpoint);
  // An endpoint beside `off` is a contradiction and is refused as well. The last test keeps out
  // blanks, control characters, user names before an `@` and fragments, and it looks at the text
  // as written because parsing may drop some of these.
  const isSound =
    takesMessages &&
    url?.protocol === 'wss:' &&
    url.hostname !== '' &&
    !isLongerThan(endpoint, LONGEST_ENDPOINT) &&
    !/[\s\p{C}@#]/u.test(endpoint);
  if (!isSound) throw new Error('drops endpoint');
  return { takesMessages, endpoint };
}
