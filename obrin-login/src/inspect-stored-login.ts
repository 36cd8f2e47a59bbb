/*
 * Checks a snapshot of storage for sign-in records and counts them, or throws a single kind of
 * error. The context is tested first, then the name and size of each entry, and only then the
 * records themselves: client key, pending sign-ins and session. The inner checks end the
 * inspection by throwing, and the exported function turns whatever was thrown into
 * OrdinaryStateHold, so a caller gets either complete counts or no counts. Nothing is written to
 * storage, and keys that are decoded for a check are wiped afterwards.
 */
import { isHexKey, isHexKeyInAnyCase, isRecord } from '../../lib/check.ts';
import { fromHex, wipe } from '../../lib/crypto/bytes.ts';
import { publicKeyOf } from '../../lib/crypto/nostr-keys.ts';
import { verifyAuthEvent } from './login-proof.ts';
import { OBRIN_LOGIN_KEYS, SESSION_FIELDS, type SessionTexts } from './login-storage.ts';
import { parseBunkerLink } from './remote/signer-links.ts';
import { parseStoredSession } from './stored-session.ts';

/** Records of a sign-in are there, but they are not what this program would have written. */
export class OrdinaryStateHold extends Error {
  override readonly name = 'OrdinaryStateHold';

  /**
   * Takes no reason, so the error does not tell which check failed or what was stored.
   */
  constructor() {
    super('Protected browser storage could not be verified.');
  }
}

export type LoginContext = {
  /** Sign-in writes nothing into the storage of a single tab. */
  readonly kind: 'browser' | 'tab';
  readonly origin: string;
  /**
   * Compared exactly with the stored names, and may not be empty.
   */
  readonly appName: string;
  /** Whose sign-in it must be. */
  readonly account?: string;
};

/** How many there are of each: none or one. */
export type LoginCounts = {
  /**
   * One session is spread over several storage keys, but counts once.
   */
  readonly sessions: number;
  readonly clientKeys: number;
  readonly pendingRedirects: number;
  readonly pendingRelayAuths: number;
};

/**
 * Matches 'obrin:login' itself and what follows it after a dot, but not a longer word such as
 * 'obrin:logins'.
 */
const FAMILY = /^obrin:login(\.|$)/;
const KNOWN: readonly string[] = Object.values(OBRIN_LOGIN_KEYS);
/**
 * Lengths are counted in UTF-16 units, so this allows 2,097,152 of them for one stored text.
 */
const LONGEST_TEXT = 2 ** 21;
const MOST_TAGS = 128;
const MOST_TAG_PARTS = 32;
const LONGEST_TAG_PART = 1024;
/**
 * Limits the list of relays; the single relayUrl beside it is tested as well but not counted.
 */
const MOST_PENDING_RELAYS = 3;

/** The strict test of what a snapshot of storage holds, in the clear. Throws `OrdinaryStateHold` for anything odd. */
export function inspectStoredLogin(
  entries: Iterable<readonly [string, unknown]>,
  context: LoginContext,
): Readonly<LoginCounts> {
  try {
    return Object.freeze(inspect(new Map(entries), context));
  } catch {
    // Also stands in for errors of JSON.parse, whose messages can quote the text they failed on.
    throw new OrdinaryStateHold();
  }
}

/** For the checks below: what does not hold ends the inspection. */
function must(holds: unknown): asserts holds {
  if (!holds) throw new OrdinaryStateHold();
}

function inspect(entries: ReadonlyMap<string, unknown>, context: LoginContext): LoginCounts {
  const { kind, origin, appName, account } = context;
  // An opaque origin reads 'null' and cannot identify a page. A text that is no URL makes the
  // constructor throw, which also ends as a refusal.
  must(origin !== 'null' && new URL(origin).origin === origin && appName);
  must(account === undefined || isHexKey(account));

  const texts = new Map<string, string>();
  for (const [key, value] of entries) {
    // Has to come before the family test: these keys have the family name in the middle, so the
    // next line would pass over them.
    must(!(key.startsWith('quendle.account.') && key.includes('.obrin:login')));
    // Foreign entries are skipped without a look at their values, which may be of any type.
    if (!FAMILY.test(key)) continue;
    // A name of the family that is not in the list is refused, not ignored, and so is any such
    // record in a tab's storage.
    must(kind === 'browser' && KNOWN.includes(key));
    must(typeof value === 'string' && value.length <= LONGEST_TEXT);
    texts.set(key, value);
  }

  const { clientSk, pendingRedirect, pendingRelayAuth } = OBRIN_LOGIN_KEYS;
  // Only a missing key counts as absent. An empty text is there, so it is handed to the check.
  const inspectIfThere = (key: string, check: (text: string) => void) => {
    const text = texts.get(key);
    if (text !== undefined) check(text);
    return text === undefined ? 0 : 1;
  };
  return {
    clientKeys: inspectIfThere(clientSk, (text) => must(isSecretKey(text))),
    pendingRedirects: inspectIfThere(pendingRedirect, (text) => inspectPendingRedirect(text, context)),
    pendingRelayAuths: inspectIfThere(pendingRelayAuth, (text) => inspectPendingApproval(text, context)),
    sessions: inspectSession(
      Object.fromEntries(SESSION_FIELDS.map((field) => [field, texts.get(OBRIN_LOGIN_KEYS[field])])),
      context,
    ),
  };
}

function inspectSession(texts: SessionTexts, { origin, appName, account }: LoginContext): number {
  // A single field is enough to go on: an expiresAt left alone is not counted as no session, but
  // has to pass as one.
  if (Object.values(texts).every((text) => text === undefined)) return 0;
  const session = parseStoredSession(texts);
  must(session && isHexKey(session.pubkey) && (account === undefined || session.pubkey === account));

  // The stored text is parsed again so that the field test sees the record just as it was written.
  // Without an authEvent the empty text makes JSON.parse throw.
  const proof: unknown = JSON.parse(texts.authEvent ?? '');
  must(hasExactly(proof, ['id', 'pubkey', 'kind', 'created_at', 'tags', 'content', 'sig']));
  const { created_at: createdAt, tags } = session.authEvent;
  must(isWholeNumber(createdAt) && tags.length <= MOST_TAGS);
  // Limits the number of parts in each tag and the length of each part, before the proof is
  // verified.
  must(tags.every((tag) => tag.length <= MOST_TAG_PARTS && tag.every((part) => part.length <= LONGEST_TAG_PART)));
  const tagsNamed = (name: string) => tags.filter((tag) => tag[0] === name);
  const [challenges, origins, apps] = [tagsNamed('challenge'), tagsNamed('origin'), tagsNamed('app')];
  must(challenges.length === 1 && origins.length === 1 && apps.length <= 1);
  // Name and value, nothing more: a third part in one of these tags would otherwise go unnoticed
  // here.
  must([...challenges, ...origins, ...apps].every((tag) => tag.length === 2));
  // The app tag may be missing, but if there is one it must name this program.
  must(apps.every((tag) => tag[1] === appName));
  const challenge = challenges[0]?.[1] ?? '';
  // how old the sign-in is plays no part
  const check = verifyAuthEvent(proof, { challenge, origin, pubkey: session.pubkey, nowMs: createdAt * 1000 });
  // The proof was judged at its own time, created_at in seconds times 1000, so an old sign-in
  // passes as a new one does.
  must(check.valid);

  // Tests only the form: '01800000000000' is refused because its number is written back without
  // the zero, while an end in the past passes.
  must(texts.expiresAt === undefined || isWholeNumber(Number(texts.expiresAt), texts.expiresAt));
  const { bunkerUri, bunkerClientSk } = texts;
  // Leftovers of a remote signer beside another method are refused, since the records then
  // contradict each other.
  if (session.method !== 'bunker') must(bunkerUri === undefined && bunkerClientSk === undefined);
  else must(bunkerUri && isRemoteSignerLink(bunkerUri) && isSecretKey(bunkerClientSk));
  return 1;
}

function inspectPendingRedirect(text: string, context: LoginContext): void {
  const record: unknown = JSON.parse(text);
  must(hasExactly(record, ['challenge', 'origin', 'appName', 'createdAt']));
  inspectQuestion(record, record.createdAt, context);
}

function inspectPendingApproval(text: string, context: LoginContext): void {
  const record: unknown = JSON.parse(text);
  const fields = ['challenge', 'origin', 'appName', 'relayUrl', 'sessionSkHex', 'issuedAt'];
  // The list of relays is optional, but no other field may be missing or added.
  must(hasExactly(record, fields) || hasExactly(record, [...fields, 'relayUrls']));
  inspectQuestion(record, record.issuedAt, context);
  must(isSecretKey(record.sessionSkHex));
  // Without a list the single address stands in for it, so the same limits hold for both forms.
  const relays = record.relayUrls ?? [record.relayUrl];
  must(Array.isArray(relays) && relays.length >= 1 && relays.length <= MOST_PENDING_RELAYS);
  must([record.relayUrl, ...relays].every(isPlainRelay));
}

/** What both kinds of pending sign-in have in common. */
function inspectQuestion(record: Readonly<Record<string, unknown>>, at: unknown, context: LoginContext): void {
  must(isHexKeyInAnyCase(record.challenge));
  must(record.origin === context.origin && record.appName === context.appName);
  must(isWholeNumber(at));
}

/**
 * Both lists of names are sorted, so the order of fields in the stored text does not matter.
 */
const hasExactly = (value: unknown, fields: readonly string[]): value is Readonly<Record<string, unknown>> =>
  isRecord(value) && Object.keys(value).sort().join() === [...fields].sort().join();

/** With a text, also whether it is the number's only way to be written. */
const isWholeNumber = (value: unknown, text = String(value)): boolean =>
  Number.isSafeInteger(value) && Number(value) >= 0 && String(value) === text;

/**
 * Hex digits alone do not make a key: the number must also be in the range of the curve, which
 * deriving the public key shows.
 */
export function isSecretKey(text: unknown): boolean {
  if (!isHexKeyInAnyCase(text)) return false;
  const secretKey = fromHex(text);
  try {
    return publicKeyOf(secretKey).length > 0;
  } catch {
    return false;
  } finally {
    // Runs on success and on failure alike, so the decoded bytes do not outlive the check.
    wipe(secretKey);
  }
}

/**
 * A text that cannot be read as a link gives false instead of an error.
 */
const isRemoteSignerLink = (text: string): boolean => parseBunkerLink(text)?.relays.every(isPlainRelay) ?? false;

/** An address with a name, a password or a fragment in it says more than where the relay is. */
function isPlainRelay(address: unknown): boolean {
  // The test comes first because the URL constructor throws on what it cannot parse.
  if (typeof address !== 'string' || !URL.canParse(address)) return false;
  const { protocol, username, password, hash } = new URL(address);
  return /^wss?:$/.test(protocol) && !username && !password && !hash;
}
