import { isRecord, isWholeNumber } from '../check.ts';
import { conversationKey, encryptNip44, openNip44Object } from '../crypto/nip44.ts';
import { type Clock, nowSeconds, type Seconds } from '../flow/clock.ts';
import { type NostrEvent, readEvent, signEvent } from '../nostr/event.ts';
import { verifyEventUncached } from '../nostr/event-verifier.ts';
import type { RelayBackoff } from '../nostr/relay-backoff.ts';
import type { OpenSocket } from '../nostr/relay-client.ts';
import { isRateLimited, isRateLimitNotice } from '../nostr/relay-texts.ts';
import { readFrame } from '../nostr/sockets/frame.ts';
import { parseNodeAddress } from './node-address.ts';
import { WirrelRequestError } from './request-error.ts';

export type RelayRoadNeeds = {
  readonly clock: Clock;
  readonly openSocket: OpenSocket;
  /** Respects the pauses that relays asked for. */
  readonly backoff: Pick<RelayBackoff, 'writeHeld' | 'throttled'>;
};

type Answer = Readonly<Record<string, unknown>>;
type Question = { readonly request: NostrEvent; readonly secretKey: Uint8Array };
type LineEvents = {
  hear(event: unknown): void;
  ended(isThrottled: boolean): void;
};

const REQUEST = 24_181;
const ANSWER = 24_182;
const SIGN_IN = 22_242;
const SUBSCRIPTION = 'wirrel-reply';
const REQUEST_SECONDS = 30;
const ANSWER_MS = 10_000;
const AHEAD_SECONDS = 60;
const PAUSE_MS = 1000;
const MOST_PAUSES = 64;
const LONGEST_BODY = 8192;
const MOST_ANSWER_TAGS = 8;
const MOST_MESSAGES = 64;
const LONGEST_MESSAGE = 25_088;
const LONGEST_CHALLENGE = 256;
const MOST_TRIES = 4;

/** Sends a sealed request to each relay of the node, and returns the first answer. */
export function askOverRelays(needs: RelayRoadNeeds) {
  const { clock, backoff } = needs;
  /** When each relay may be asked again. */
  const nextTurns = new Map<string, number>();

  function waitFor(url: string): number {
    const now = clock.steadyMs();
    if (nextTurns.size > MOST_PAUSES) {
      for (const [each, at] of nextTurns) if (at <= now) nextTurns.delete(each);
    }
    const at = Math.max(now, nextTurns.get(url) ?? 0);
    nextTurns.set(url, at + PAUSE_MS);
    return at - now;
  }

  return (address: string, { path, body }: { path: string; body: object }, secretKey: Uint8Array): Promise<Answer> => {
    const { publicKey, relays } = parseNodeAddress(address);
    const free = relays.filter((url) => !backoff.writeHeld(url));
    if (JSON.stringify(body).length > LONGEST_BODY) return Promise.reject(new WirrelRequestError(0));
    if (free.length === 0) return Promise.reject(new WirrelRequestError(429));
    const key = conversationKey(secretKey, publicKey);
    const now = nowSeconds(clock);
    const tags = [
      ['p', publicKey],
      ['expiration', String(now + REQUEST_SECONDS)],
    ];
    const content = encryptNip44(JSON.stringify({ v: 1, path, body }), key);
    const request = signEvent({ kind: REQUEST, created_at: now, tags, content }, secretKey);

    return new Promise((resolve, reject) => {
      const ends: (() => void)[] = [clock.later(() => settle(() => reject(new WirrelRequestError(0))), ANSWER_MS)];
      let left = free.length;
      let throttled = 0;
      const settle = (tell: () => void) => {
        for (const end of ends.splice(0)) end();
        tell();
      };
      const hear = (event: unknown) => {
        const answer = readAnswer(event, { request, publicKey, key, now: nowSeconds(clock) });
        if (answer?.status === 200) settle(() => resolve(answer.body));
        else if (answer) settle(() => reject(new WirrelRequestError(answer.status)));
      };
      const ended = (isThrottled: boolean) => {
        left -= 1;
        throttled += Number(isThrottled);
        if (left === 0) settle(() => reject(new WirrelRequestError(throttled === free.length ? 429 : 0)));
      };
      for (const url of free) {
        const dial = () => void ends.push(askOne(needs, url, { request, secretKey }, { hear, ended }));
        ends.push(clock.later(dial, waitFor(url)));
      }
    });
  };
}

/** Sends the request over one relay. Gives the way to stop, after which the caller hears nothing more. */
function askOne(needs: RelayRoadNeeds, url: string, { request, secretKey }: Question, on: LineEvents): () => void {
  const { clock, openSocket, backoff } = needs;
  const socket = openSocket(url);
  let isOver = false;
  let messages = 0;
  let sent = 0;
  let signIns = 0;
  /** The authentication that the relay has not answered yet. */
  let pending: string | null = null;

  const say = (...frame: unknown[]) => socket.send(JSON.stringify(frame));
  function close(): void {
    isOver = true;
    socket.close();
  }
  function end(isThrottled = false): void {
    if (isOver) return;
    close();
    if (isThrottled) backoff.throttled(url);
    on.ended(isThrottled);
  }
  function listen(): void {
    const since = nowSeconds(clock) - AHEAD_SECONDS;
    say('REQ', SUBSCRIPTION, { kinds: [ANSWER], '#p': [request.pubkey], '#e': [request.id], since, limit: 8 });
  }
  function signIn(challenge: unknown): void {
    if (typeof challenge !== 'string' || challenge.length > LONGEST_CHALLENGE || signIns === MOST_TRIES) return;
    signIns += 1;
    const tags = [
      ['relay', url],
      ['challenge', challenge],
    ];
    const event = signEvent({ kind: SIGN_IN, created_at: nowSeconds(clock), tags, content: '' }, secretKey);
    pending = event.id;
    say('AUTH', event);
  }
  /** Hears whether the relay has taken the request, or the sign-in. */
  function judged([, id, isTaken, reason]: readonly unknown[]): void {
    if (isTaken !== true) {
      if (isRateLimited(String(reason))) end(true);
    } else if (id === pending) {
      pending = null;
      listen();
    }
  }

  socket.onopen = listen;
  socket.onclose = () => end();
  socket.onerror = () => end();
  socket.onmessage = ({ data }) => {
    messages += 1;
    if (isOver) return;
    if (messages > MOST_MESSAGES || String(data).length > LONGEST_MESSAGE) return end();
    const frame = readFrame(data) ?? [];
    const [type, about, more] = frame;
    if (type === 'EVENT' && about === SUBSCRIPTION) on.hear(more);
    else if (type === 'AUTH') signIn(about);
    else if (type === 'OK') judged(frame);
    else if (type === 'NOTICE' && isRateLimitNotice(String(about))) end(true);
    else if (type === 'CLOSED' && isRateLimited(String(more))) end(true);
    else if (type === 'EOSE' && about === SUBSCRIPTION && !pending && sent < MOST_TRIES) {
      sent += 1;
      say('EVENT', request);
    }
  };
  return close;
}

type Expected = {
  readonly request: NostrEvent;
  readonly publicKey: string;
  readonly key: Uint8Array;
  readonly now: Seconds;
};

function readAnswer(value: unknown, { request, publicKey, key, now }: Expected) {
  const event = readEvent(value);
  if (event?.kind !== ANSWER || event.pubkey !== publicKey || event.created_at > now + AHEAD_SECONDS) return null;
  const only = (name: string) => {
    const [tag, ...more] = event.tags.filter((each) => each[0] === name);
    return more.length === 0 ? tag?.[1] : undefined;
  };
  const end = Number(only('expiration'));
  const isTimely = end > now && end <= Math.min(now + 90, event.created_at + REQUEST_SECONDS);
  if (event.tags.length > MOST_ANSWER_TAGS || only('p') !== request.pubkey || only('e') !== request.id) return null;
  if (!isTimely || !verifyEventUncached(event)) return null;
  const answer = openNip44Object(event.content, key);
  if (answer?.v !== 1 || !isRecord(answer.body) || JSON.stringify(answer.body).length > LONGEST_BODY) return null;
  const { status, body } = answer;
  return isWholeNumber(status) && status >= 200 && status <= 599 ? { status, body } : null;
}
