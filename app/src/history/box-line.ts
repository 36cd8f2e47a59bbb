import { isHexKey, isRecord } from '../../../lib/check.ts';
import { utf8 } from '../../../lib/crypto/bytes.ts';
import { type Clock, nowSeconds, type Seconds } from '../../../lib/flow/clock.ts';
import type { Rumor } from '../../../lib/gift-wrap/layers.ts';
import { type SealingSigner, sealCopy } from '../../../lib/gift-wrap/seal-copy.ts';
import { eventId, type NostrEvent } from '../../../lib/nostr/event.ts';
import { parseJson } from '../../../lib/parse-json.ts';

/** What a person's box at home is asked to do. */
export type BoxOperation =
  | { readonly op: 'retain'; readonly events: readonly NostrEvent[] }
  /** It forgets the event, and never takes it again. */
  | { readonly op: 'delete'; readonly id: string };

/** What it says to that: one outcome for each event, or how the deletion went. */
export type BoxReply =
  | { readonly ok: true; readonly outcomes: readonly string[] }
  | { readonly ok: false; readonly code: string; readonly message: string };

/** The box has not answered in time. It may have done what it was asked for. */
export class BoxSilentError extends Error {
  override readonly name = 'BoxSilentError';

  constructor() {
    super('Private migration request timed out waiting for the box receipt.');
  }
}

export type MigrationNeeds = {
  readonly signer: SealingSigner;
  /** The key of the box. */
  readonly node: string;
  /** Sixteen digits, another one for each request. */
  readonly nonce: string;
  readonly clock: Clock;
  readonly random: () => number;
  readonly timeoutMs?: number;
  /** Rejects when no relay takes it. */
  publish(event: NostrEvent): Promise<unknown>;
  /** Told everything that boxes answer the account. Gives the end of that. */
  onAnswer(listener: (answer: Rumor) => void): () => void;
};

const REQUEST_KIND = 24_644;
const TIMEOUT_MS = 30_000;
const MOST_EVENTS = 8;
/** Of the request before it is sealed, in bytes. Sealed twice, it has 55,121: with more, widespread relays refuse it. */
const LARGEST_REQUEST = 28_672;
/** Some relays take more, for an event that is as large by itself. */
const LARGEST_ALONE = 40_960;
const NO_NONCE = '0'.repeat(16);

function requestRumor(pubkey: string, node: string, operation: BoxOperation, nonce: string, createdAt: Seconds): Rumor {
  const { op, ...about } = operation;
  const content = JSON.stringify({ v: 1, op, nonce, ...about });
  const rumor = { pubkey, created_at: createdAt, kind: REQUEST_KIND, tags: [['p', node]], content };
  return { id: eventId(rumor), ...rumor };
}

/** Divides events into requests that relays carry. `tooLarge` are those that fit into none. */
export function packRequests(events: readonly NostrEvent[]): {
  readonly requests: readonly (readonly NostrEvent[])[];
  readonly tooLarge: readonly NostrEvent[];
} {
  const requests: NostrEvent[][] = [];
  const tooLarge: NostrEvent[] = [];
  for (const event of events) {
    const last = requests.at(-1);
    if (last && last.length < MOST_EVENTS && requestBytes([...last, event]) <= LARGEST_REQUEST) last.push(event);
    else if (requestBytes([event]) <= LARGEST_ALONE) requests.push([event]);
    else tooLarge.push(event);
  }
  return { requests, tooLarge };
}

function requestBytes(events: readonly NostrEvent[]): number {
  const { pubkey = '' } = events[0] ?? {};
  const rumor = requestRumor(pubkey, pubkey, { op: 'retain', events }, NO_NONCE, events[0]?.created_at ?? 0);
  return utf8(JSON.stringify(rumor)).length;
}

/** Asks a box for one thing, and waits for what it says. Nobody else can read either. */
export async function requestPrivateMigration(operation: BoxOperation, needs: MigrationNeeds): Promise<BoxReply> {
  const { signer, node, nonce, clock, random, timeoutMs = TIMEOUT_MS, publish, onAnswer } = needs;
  if (!isHexKey(node)) throw new Error('Invalid Yarnel public key.');
  if (!/^[0-9a-f]{16}$/.test(nonce)) throw new Error('Private migration nonce must be 16 lowercase hex characters.');
  const now = nowSeconds(clock);
  const rumor = requestRumor(signer.pubkey, node, operation, nonce, now);
  const wrap = await sealCopy(rumor, node, { signer, now, random, sealedAt: now });

  return new Promise((resolve, reject) => {
    const stopListening = onAnswer((answer) => {
      const reply = answer.pubkey === node ? readReply(answer, rumor, operation) : null;
      if (reply) end(() => resolve(reply));
    });
    const stopWaiting = clock.later(() => end(() => reject(new BoxSilentError())), timeoutMs);
    const end = (settle: () => void) => {
      stopListening();
      stopWaiting();
      settle();
    };
    publish(wrap).catch((error) => end(() => reject(error)));
  });
}

/** Null for the answer to anything else. */
function readReply({ content, tags }: Rumor, request: Rumor, operation: BoxOperation): BoxReply | null {
  const body = parseJson(content);
  const isOwn = tags.length === 1 && tags[0]?.length === 2 && tags[0][1] === request.pubkey;
  if (!isOwn || !isRecord(body) || body.re !== request.id || typeof body.ok !== 'boolean') return null;
  const { result, error } = body;
  if (!body.ok) {
    const { code, message } = isRecord(error) ? error : {};
    return { ok: false, code: String(code ?? ''), message: String(message ?? '') };
  }
  const { outcomes, outcome } = isRecord(result) ? result : {};
  const all = operation.op === 'retain' ? outcomes : [outcome];
  const count = operation.op === 'retain' ? operation.events.length : 1;
  const isWhole = Array.isArray(all) && all.length === count && all.every((each) => typeof each === 'string');
  return isWhole ? { ok: true, outcomes: all } : { ok: false, code: 'incomplete receipt', message: '' };
}
