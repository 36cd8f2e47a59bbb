import { isRecord } from '../check.ts';
import { utf8 } from '../crypto/bytes.ts';
import type { Seconds } from '../flow/clock.ts';
import type { EventSigner, NostrEvent } from '../nostr/event.ts';
import { isSameTags, readEvent } from '../nostr/event.ts';
import type { EventCheck } from '../nostr/event-verifier.ts';
import { signExactly } from '../nostr/sign-exactly.ts';
import { parseJson } from '../parse-json.ts';

/** The keeper of a context, with a signer that also encrypts: for one other person, or for themselves. */
export type ContextIdentity = EventSigner & {
  encrypt(peer: string, text: string): Promise<string>;
  decrypt(peer: string, payload: string): Promise<string>;
};

/** The kinds of context events. Each has its own label, so that none can be taken for another. */
export type ContextDomain = 'policy' | 'record' | 'snapshot' | 'access' | 'cache';

type ContextBody = Readonly<Record<string, unknown>>;
export type ContextEvent = { readonly event: NostrEvent; readonly body: ContextBody };

/** In bytes. */
export const CONTEXT_TEXT_LIMIT = 1_048_576;
const KIND = 30_078;

const tagsOf = (domain: ContextDomain) => [['d', `quendle/context/v1/${domain}`]];

export async function writeContextEvent(
  identity: EventSigner,
  domain: ContextDomain,
  body: object,
  at: Seconds,
): Promise<NostrEvent> {
  const content = JSON.stringify(body);
  if (utf8(content).length >= CONTEXT_TEXT_LIMIT) {
    throw new Error('Context collection is full; create another collection.');
  }
  const asked = { kind: KIND, created_at: at, tags: tagsOf(domain), content };
  return signExactly(identity, asked, 'Signer changed the context request.');
}

/** Throws the sentence that says why this is not such an event. */
export function readContextEvent(value: unknown, domain: ContextDomain, verify: EventCheck): ContextEvent {
  if (!isRecord(value)) throw new Error('Invalid context object.');
  const event = readEvent(value);
  // a text that is too long is refused before it is hashed
  if (!event || JSON.stringify(event).length > CONTEXT_TEXT_LIMIT || !verify(event)) {
    throw new Error('Invalid context signature.');
  }
  if (event.kind !== KIND || !isSameTags(event.tags, tagsOf(domain))) {
    throw new Error('Wrong context event domain.');
  }
  return { event, body: readContextJson(event.content) };
}

export function readContextJson(text: string, limit = CONTEXT_TEXT_LIMIT): ContextBody {
  if (text.length > limit || utf8(text).length > limit) throw new Error('Context input is too large.');
  const value = parseJson(text);
  if (value === undefined) throw new Error('Invalid context JSON.');
  if (!isRecord(value)) throw new Error('Invalid context object.');
  return value;
}

/** A written or sealed text, without control characters other than tabs and line ends. */
export const isContextText = (value: unknown, limit: number): value is string =>
  // biome-ignore lint/suspicious/noControlCharactersInRegex: they are what is looked for
  typeof value === 'string' && value.length > 0 && value.length <= limit && !/(?![\t\n\r])[\0-\x1f]/.test(value);
