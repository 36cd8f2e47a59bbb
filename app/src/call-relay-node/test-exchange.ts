/*
 * Lets the device that runs a relay ask another device of the room to try it, with question and
 * answer sent as sealed signals. `ask` files a question under a random id and sends it; on the
 * other device `hear` opens it, and `answer` and `check` decide whether to run the test. The reply
 * comes back through `hear` to `heardAnswer`, which settles the filed question. Every exchange
 * plays both parts, and closing its life ends the subscription and all open questions.
 */
import type { TurnLogin } from '../../../lib/calls/ice/turn-settings.ts';
import { createInboundSignalLimiter } from '../../../lib/calls/signals/inbound-signal-limiter.ts';
import {
  type RelayTestOutcome,
  type RelayTestRequest,
  type RelayTestResult,
  readRelayTestRequest,
  readRelayTestResult,
} from '../../../lib/calls/signals/relay-test.ts';
import { openCallSignal, sealCallSignal } from '../../../lib/calls/signals/sealed-signal.ts';
import { randomBytes, toHex } from '../../../lib/crypto/bytes.ts';
import { type Clock, nowSeconds, type Seconds } from '../../../lib/flow/clock.ts';
import type { Life } from '../../../lib/flow/life.ts';
import type { NostrEvent } from '../../../lib/nostr/event.ts';
import type { Transport } from '../../../lib/nostr/transport.ts';
import { RecentMap } from '../../../lib/recent-map.ts';
import { ROOM_EVENT_KINDS } from '../../../lib/room/kinds.ts';
import type { RoomSession } from '../../../lib/session/room-session.ts';
import { HAS_LEFT, NOT_HOSTING } from './hosted/hosted-relay.ts';
import type { RelayNodeShare } from './share.ts';

export type RelayTestNeeds = {
  readonly session: Pick<RoomSession, 'roomId' | 'device' | 'participants'>;
  readonly transport: Pick<Transport, 'publish' | 'subscribe'>;
  readonly clock: Clock;
  /** The secret half of this device's key. The caller wipes it when the room closes. */
  readonly deviceSk: Uint8Array;
  /** When the room ends. */
  readonly endsAt?: Seconds | undefined;
  /**
   * `hostedEndpoint` serves the asking side and is read anew with each question; the other two
   * serve the answering side.
   */
  readonly share: Pick<RelayNodeShare, 'hostedEndpoint' | 'testOffer' | 'testLogin'>;
  /** Tries from here whether the relay can be reached. */
  run(login: TurnLogin, signal: AbortSignal): Promise<RelayTestOutcome>;
};

/** Devices of a room tell each other whether they can reach the relay that one of them runs. */
export type RelayTestExchange = {
  /** Null when no answer comes. Rejects with `NOT_HOSTING` or `HAS_LEFT`. */
  ask(device: string): Promise<RelayTestOutcome | null>;
};

const ANSWER_MS = 45_000;
/** This device makes no second check for the same other device in this time. */
const PAUSE_MS = 60_000;
/**
 * Open at the same time, counted over all devices together.
 */
const MOST_QUESTIONS = 4;
const MOST_DEVICES = 64;

/**
 * `device` and `endpoint` are kept so that an answer must match them as well as the id.
 */
type Question = { readonly device: string; readonly endpoint: string; end(answer: RelayTestOutcome | null): void };

/**
 * Subscribes at once, so a device answers others even if it never asks anything itself.
 */
export function createRelayTestExchange(life: Life, needs: RelayTestNeeds): RelayTestExchange {
  const { session, transport, clock, deviceSk, endsAt, share, run } = needs;
  const { roomId, device: own } = session;
  const limiter = createInboundSignalLimiter(clock);
  const questions = new Map<string, Question>();
  // Times on the steady clock at which a check for a device began. A device without an entry
  // counts as never checked.
  const checkedAt = new RecentMap<string, number>(MOST_DEVICES);
  // Shared by all askers: this device runs one check at a time, whoever wants it.
  let isBusy = false;

  // Looks at the present participants each time, so a device that has gone gives null.
  const personOf = (device: string) =>
    session.participants().find(({ devices }) => devices.includes(device))?.participant ?? null;

  function send(
    device: string,
    type: 'relay-test' | 'relay-test-result',
    relayTest: RelayTestRequest,
  ): Promise<unknown> {
    const sealing = { roomId, deviceSk, recipient: device, now: nowSeconds(clock), expiresAt: endsAt };
    return transport.publish(sealCallSignal({ type, relayTest }, sealing));
  }

  function hear(event: NostrEvent): void {
    // The limiter is asked before the costly opening. The id inside is known only afterwards and
    // is admitted separately.
    if (!limiter.admitEvent(event.id) || !limiter.admitUnwrap()) return;
    // the transport has checked the event's own signature
    const opened = openCallSignal(event, { roomId, deviceSk, now: nowSeconds(clock), verify: () => true });
    if (!opened || opened.from === own || !limiter.admitEvent(opened.id)) return;
    const { from, signal } = opened;
    // Signals of other types are dropped first, so they do not count against the sender here.
    if (!signal.type.startsWith('relay-test') || !limiter.admitSender(from)) return;
    const result = signal.type === 'relay-test-result' ? readRelayTestResult(signal.relayTest) : null;
    const request = signal.type === 'relay-test' ? readRelayTestRequest(signal.relayTest) : null;
    if (result) heardAnswer(from, result);
    if (request) void answer(from, request);
  }

  function heardAnswer(from: string, { id, endpoint, ok, stage, sameNetwork }: RelayTestResult): void {
    const question = questions.get(id);
    // A late answer finds no question, since `end` has removed it. An answer from a different
    // device or about another endpoint leaves the question open.
    if (question?.device === from && question.endpoint === endpoint) question.end({ ok, stage, sameNetwork });
  }

  // A request that is not the host's own gets no reply, so its asker waits for the timeout. A
  // declined check, in contrast, is reported.
  async function answer(device: string, { id, endpoint }: RelayTestRequest): Promise<void> {
    const offer = share.testOffer(endpoint);
    const person = personOf(device);
    // members may only ask for checks of their own relays
    if (!offer || person === null || offer.host !== person) return;
    const outcome = await check(device, endpoint, offer.usable);
    // The room may have closed during the check. A reply that cannot be sent is dropped, and the
    // asker then sees null.
    if (life.current()) await send(device, 'relay-test-result', { id, endpoint, ...outcome }).catch(() => {});
  }

  async function check(device: string, endpoint: string, isUsable: boolean): Promise<RelayTestOutcome> {
    const last = checkedAt.get(device) ?? Number.NEGATIVE_INFINITY;
    // With a check begun at 10,000 ms, a request at 69,999 is declined and one at 70,000 may go
    // on. A declined request leaves the recorded time alone, so asking again does not prolong the
    // pause.
    if (isBusy || !isUsable || clock.steadyMs() - last < PAUSE_MS) return { ok: false, stage: 'declined' };
    // Set before the first await, so a second request cannot slip in while the login is fetched.
    isBusy = true;
    try {
      const login = await share.testLogin(endpoint).catch(() => null);
      if (!login) return { ok: false, stage: 'credentials' };
      // Recorded before the run, so a failed run counts too, while a missing login starts no
      // pause.
      checkedAt.set(device, clock.steadyMs());
      // Without this await, `finally` would clear `isBusy` while the run is still going.
      return await run(login, life.signal);
    } finally {
      isBusy = false;
    }
  }

  life.onClose(transport.subscribe([{ kinds: [ROOM_EVENT_KINDS.SIGNAL_WRAP], '#p': [own] }], hear));
  life.onClose(() => {
    // Whoever still waits gets null, and the timers stop. Each `end` deletes its own entry, which
    // a Map allows during iteration.
    for (const { end } of questions.values()) end(null);
  });

  return {
    async ask(device) {
      const endpoint = share.hostedEndpoint;
      if (!endpoint) throw new Error(NOT_HOSTING);
      // `HAS_LEFT` also covers asking oneself and having too many open questions.
      if (device === own || questions.size >= MOST_QUESTIONS || personOf(device) === null) throw new Error(HAS_LEFT);
      const id = toHex(randomBytes(8));
      // The question is filed before it is sent, so even an immediate answer finds it.
      const answered = new Promise<RelayTestOutcome | null>((resolve) => {
        const stop = clock.later(() => end(null), ANSWER_MS);
        function end(outcome: RelayTestOutcome | null): void {
          // Answer, timeout, failed sending and closing all end here, so the timer and the entry
          // go in each case.
          stop();
          questions.delete(id);
          resolve(outcome);
        }
        questions.set(id, { device, endpoint, end });
      });
      // a question that no relay takes counts as unanswered
      send(device, 'relay-test', { id, endpoint }).catch(() => questions.get(id)?.end(null));
      return answered;
    },
  };
}
