import { isHexKey, isRecord, isWholeNumber } from '../../../../lib/check.ts';
import { randomBytes, toHex } from '../../../../lib/crypto/bytes.ts';
import { type Clock, nowSeconds, type Seconds } from '../../../../lib/flow/clock.ts';
import { createListeners } from '../../../../lib/flow/listeners.ts';
import type { Lock } from '../../../../lib/flow/lock.ts';
import { readRecord, writeRecord } from '../../records/records.ts';
import type { PersonStore } from '../../records/stores.ts';
import {
  accepts,
  type CheckAcceptance,
  type CheckMessage,
  type CheckRequest,
  type CheckReveal,
  checkedMessage,
  checkWords,
  commitmentTo,
  LONGEST_CHECK_SECONDS,
  messageHash,
  readCheckMessage,
  reveals,
} from './check-messages.ts';

/** One comparison of words, as far as it has come. Each message binds those before it. */
export type ChannelCheck = {
  readonly request: CheckRequest;
  /** What this person's device has given to it. Missing as long as they have not accepted somebody's request. */
  readonly nonce?: string | undefined;
  readonly acceptance?: CheckAcceptance | undefined;
  readonly reveal?: CheckReveal | undefined;
  readonly declined?: boolean;
  /** The hash of the last own message that has left. */
  readonly sent?: string | undefined;
  /** When the person found that the words match. */
  readonly checkedAt?: Seconds | undefined;
};

/** What somebody does to learn whether the others of a room are who they seem to be. Each operation throws the sentence to show. */
export interface ChannelChecks {
  /** With this person, the oldest first. */
  with(peer: string): readonly ChannelCheck[];
  /** The same with everybody. */
  byPeer(): ReadonlyMap<string, readonly ChannelCheck[]>;
  /** Null until both have given their part. */
  wordsOf(check: ChannelCheck): { readonly youSay: string; readonly theySay: string } | null;
  isOver(check: ChannelCheck): boolean;
  start(peer: string): Promise<void>;
  accept(id: string): Promise<void>;
  decline(id: string): Promise<void>;
  /** Sends the last message once more. */
  retry(id: string): Promise<void>;
  confirm(id: string): Promise<void>;
  /** What the person with this key has written. */
  receive(sender: string, text: string): Promise<void>;
  onChange(listener: () => void): () => void;
}

export type ChannelChecksNeeds = {
  readonly roomId: string;
  /** The person's own key there. */
  readonly own: string;
  readonly store: PersonStore;
  readonly lock: Lock;
  readonly clock: Clock;
  isBlocked(participant: string): boolean;
  /** Says it to the room. */
  send(text: string): Promise<void>;
};

const CHECKS = 'quendle.channel-checks.v1.';
const MOST_PENDING = 16;
const MOST_PENDING_WITH_ONE = 2;
const MOST_CHECKED = 240;
/** Clocks differ by as much. */
const AHEAD_SECONDS = 60;

export function createChannelChecks(needs: ChannelChecksNeeds): ChannelChecks {
  const { roomId, own, store, clock, isBlocked, send } = needs;
  const record = `${CHECKS}${own}.${roomId}`;
  const changes = createListeners('word checks');
  const now = () => nowSeconds(clock);
  const inTurn = (work: () => Promise<void>) => needs.lock(record, work).finally(changes.tell);

  const peerOf = ({ request: { from, to } }: ChannelCheck) => (from === own ? to : from);
  const isOver = ({ request, declined }: ChannelCheck) => declined === true || now() >= request.expiresAt;
  /** Whoever asked has only shown their number once it was sent. */
  const isComplete = ({ request, reveal, sent }: ChannelCheck): boolean =>
    reveal !== undefined && (request.to === own || sent === messageHash(reveal));
  const read = () => readRecord(store, record, readChecks) ?? [];
  const find = (id: string) => read().find(({ request }) => request.id === id);

  /** What ran out without an end leaves, and so does all but the last comparison with somebody. */
  function write(checks: readonly ChannelCheck[]): void {
    const complete = new Map(checks.filter(isComplete).map((check) => [peerOf(check), check]));
    const kept = new Set([...complete.values()].slice(-MOST_CHECKED));
    writeRecord(
      store,
      record,
      checks.filter((check) => kept.has(check) || now() < check.request.expiresAt),
    );
  }

  function change(id: string, next: (check: ChannelCheck) => ChannelCheck): ChannelCheck {
    const checks = read();
    const before = checks.find(({ request }) => request.id === id);
    if (!before) throw new Error('This check could not finish. Try again.');
    const after = next(before);
    write(checks.map((check) => (check === before ? after : check)));
    return after;
  }

  async function deliver(check: ChannelCheck): Promise<void> {
    const { request, nonce, acceptance, reveal, sent } = check;
    if (nonce === undefined || isOver(check)) return;
    if (isBlocked(peerOf(check))) throw new Error('This person is blocked');
    const message = request.to === own ? acceptance : (reveal ?? request);
    if (!message || messageHash(message) === sent) return;
    await send(JSON.stringify(message));
    change(request.id, (latest) => ({ ...latest, sent: messageHash(message) }));
  }

  /** Begun by the person. What others ask for takes no place from it. */
  function addOwn(check: ChannelCheck): void {
    const checks = read();
    const pending = checks.filter((each) => each.request.from === own && !isOver(each) && !isComplete(each));
    if (pending.length >= MOST_PENDING) throw new Error('Too many pending checks');
    write([...checks, check]);
  }

  /** People may ask under as many names as they like: the oldest request gives way, but for those that were accepted. */
  function addRequest(request: CheckRequest): void {
    const checks = [...read(), { request }];
    const waiting = checks
      .filter((check) => check.nonce === undefined && !isOver(check))
      .sort((a, b) => a.request.createdAt - b.request.createdAt);
    const fromSame = waiting.filter((check) => peerOf(check) === request.from);
    const [oldest] = fromSame.length > MOST_PENDING_WITH_ONE ? fromSame : waiting.length > MOST_PENDING ? waiting : [];
    write(checks.filter((check) => check !== oldest));
  }

  /** A check with an answer that fits; the first one counts. */
  function answered(check: ChannelCheck, message: CheckMessage): ChannelCheck {
    const { request, nonce, acceptance, reveal } = check;
    if (isOver(check) || nonce === undefined) return check;
    if (message.type === 'channel-check-accept') {
      if (acceptance || request.from !== own || !accepts(message, request)) return check;
      const { v, id, context, from, to } = request;
      return {
        ...check,
        acceptance: message,
        reveal: {
          v,
          id,
          context,
          from,
          to,
          createdAt: Math.max(now(), message.createdAt),
          type: 'channel-check-reveal',
          requestHash: messageHash(request),
          acceptanceHash: messageHash(message),
          nonce,
        },
      };
    }
    const fits = message.type === 'channel-check-reveal' && acceptance && reveals(message, request, acceptance);
    return fits && !reveal && request.to === own ? { ...check, reveal: message } : check;
  }

  return {
    with: (peer) => read().filter((check) => peerOf(check) === peer),
    byPeer: () => Map.groupBy(read(), peerOf),
    isOver,
    wordsOf(check) {
      const { reveal } = check;
      if (!reveal || !isComplete(check) || isBlocked(peerOf(check))) return null;
      const words = checkWords(reveal);
      return { youSay: words.get(own) as string, theySay: words.get(peerOf(check)) as string };
    },
    start: (peer) =>
      inTurn(async () => {
        if (!isHexKey(peer) || peer === own || isBlocked(peer)) throw new Error('Invalid check recipient');
        const isRunning = (check: ChannelCheck) =>
          check.request.from === own && check.request.to === peer && !isOver(check) && !isComplete(check);
        const running = read().find(isRunning);
        if (running) return deliver(running);
        const between = { v: 1, id: toHex(randomBytes(16)), context: roomId, from: own, to: peer } as const;
        const nonce = toHex(randomBytes(32));
        const request: CheckRequest = {
          ...between,
          createdAt: now(),
          type: 'channel-check-request',
          expiresAt: now() + LONGEST_CHECK_SECONDS,
          commitment: commitmentTo(nonce, between),
        };
        addOwn({ request, nonce });
        await deliver({ request, nonce });
      }),
    accept: (id) =>
      inTurn(async () => {
        const accepted = change(id, (check) => {
          const { request } = check;
          if (request.to !== own || isOver(check) || isBlocked(request.from)) {
            throw new Error('This check cannot be accepted');
          }
          if (check.acceptance) return check;
          const nonce = toHex(randomBytes(32));
          const acceptance: CheckAcceptance = {
            v: 1,
            id,
            context: roomId,
            from: own,
            to: request.from,
            // this clock may be behind the other one
            createdAt: Math.max(now(), request.createdAt),
            type: 'channel-check-accept',
            requestHash: messageHash(request),
            nonce,
          };
          return { ...check, nonce, acceptance };
        });
        await deliver(accepted);
      }),
    decline: (id) =>
      inTurn(async () => {
        change(id, (check) => {
          if (check.request.to !== own || check.nonce) throw new Error('This check has already started');
          return { ...check, declined: true };
        });
      }),
    retry: (id) =>
      inTurn(async () => {
        await deliver(change(id, (check) => (isComplete(check) ? check : { ...check, sent: undefined })));
      }),
    confirm: (id) =>
      inTurn(async () => {
        change(id, (check) => {
          if (!isComplete(check)) throw new Error('The exchange is not complete');
          return { ...check, checkedAt: now() };
        });
      }),
    async receive(sender, text) {
      const message = readCheckMessage(text);
      const isForUs = message?.from === sender && message.to === own && message.context === roomId;
      if (!message || !isForUs || message.createdAt > now() + AHEAD_SECONDS || isBlocked(sender)) return;
      const isRequest = message.type === 'channel-check-request';
      // all that was ever said in the room comes by here
      if (isRequest ? now() >= message.expiresAt : !find(message.id)) return;
      await inTurn(async () => {
        const known = find(message.id);
        if (isRequest) {
          if (!known) addRequest(message);
        } else if (known) {
          const next = answered(known, message);
          if (next !== known) await deliver(change(message.id, () => next));
        }
      });
    },
    onChange: changes.add,
  };
}

const readChecks = (value: unknown): readonly ChannelCheck[] | null =>
  Array.isArray(value) ? value.flatMap((each) => readCheck(each) ?? []) : null;

function readCheck(value: unknown): ChannelCheck | null {
  if (!isRecord(value)) return null;
  const { nonce, declined, sent, checkedAt } = value;
  const [request, acceptance, reveal] = [value.request, value.acceptance, value.reveal].map(checkedMessage);
  if (request?.type !== 'channel-check-request') return null;
  return {
    request,
    nonce: isHexKey(nonce) ? nonce : undefined,
    acceptance: acceptance?.type === 'channel-check-accept' ? acceptance : undefined,
    reveal: reveal?.type === 'channel-check-reveal' ? reveal : undefined,
    declined: declined === true,
    sent: isHexKey(sent) ? sent : undefined,
    checkedAt: isWholeNumber(checkedAt) ? checkedAt : undefined,
  };
}
