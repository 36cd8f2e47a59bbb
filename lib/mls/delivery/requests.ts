import { isWholeNumber } from '../../check.ts';
import { toHex } from '../../crypto/bytes.ts';
import { sha256 } from '../../crypto/hash.ts';
import type { DeviceLink, LinkAnswer, LinkRequest } from '../../device-link/ports.ts';
import type { Clock } from '../../flow/clock.ts';
import { untilAborted } from '../../flow/until-aborted.ts';
import type { BoxResult } from '../rooms/types.ts';
import type { AskConsent } from '../vault/consent.ts';
import type { VaultContext } from '../vault/record-access.ts';
import type { BoxRequest, BoxRequestSigning } from '../vault/sign-box-request.ts';
import type { VaultRefusal } from '../vault/vault-result.ts';
import { type ReadReply, readRefusal } from './replies.ts';

export type BoxRequestNeeds = {
  readonly transport: Pick<DeviceLink, 'request'>;
  readonly routeId: string;
  /** The key of the home server. */
  readonly box: string;
  readonly vault: BoxRequestSigning;
  readonly context: VaultContext;
  readonly consent: AskConsent;
  readonly current: () => boolean;
  readonly clock: Clock;
  readonly timeoutMs: number;
  readonly observer?: ((seen: RequestSeen) => void) | undefined;
};

/** How far a request has come. Those that concern all of them have the number 0. */
export type RequestSeen = {
  readonly request: number;
  readonly phase: RequestPhase;
  readonly elapsedMs: number;
  readonly result?: string;
  readonly status?: number | 'malformed';
};

type RequestPhase =
  | 'request-start'
  | 'inactive'
  | 'sign-start'
  | 'consent-start'
  | 'consent-end'
  | 'sign-complete'
  | 'sign-refused'
  | 'accept-refused'
  | 'transport-start'
  | 'transport-refused'
  | 'transport-end'
  | 'parse-start'
  | 'parse-end'
  | 'node-refused'
  | 'timeout'
  | 'caller-return'
  | 'caller-finally'
  | 'work-settled'
  | 'invalidate'
  | 'settled-start'
  | 'settled-end';

type Note = (phase: RequestPhase, told?: Pick<RequestSeen, 'result' | 'status'>) => void;

export type Call<T> = Pick<LinkRequest, 'method' | 'path'> & {
  readonly body?: Uint8Array;
  /** How long the answer may be, in bytes. */
  readonly mostBytes?: number;
  readonly read: ReadReply<T>;
  readonly current?: (() => boolean) | undefined;
  /** Goes on waiting after its time is over, until nothing of it is under way any more. */
  readonly untilSettled?: boolean;
};

const MOST_AT_ONCE = 32;
/** The most signatures for one request that the home server takes for a repeated one. */
const MOST_SIGNATURES = 8;
const LONGEST_REPLY = 131_072;
const UNAVAILABLE = { state: 'unavailable' } as const;
const MALFORMED = { state: 'malformed' } as const;
/** The refusals that the caller gets by name. */
const TOLD_REFUSALS = ['authentication', 'replay', 'authority', 'expired'];

/** Asks one home server, each time with a signature of this person's device. */
export function createBoxRequests(needs: BoxRequestNeeds) {
  const { transport, routeId, box, vault, context, consent, current, clock, timeoutMs, observer } = needs;
  /** Each ends the wait for one answer. */
  const waiting = new Set<AbortController>();
  const underWay = new Set<Promise<unknown>>();
  let count = 0;

  function noteFor(request: number): Note {
    const begunAt = clock.steadyMs();
    return (phase, told) => {
      try {
        observer?.({ request, phase, elapsedMs: clock.steadyMs() - begunAt, ...told });
      } catch {
        // a failing observer changes nothing
      }
    };
  }
  const noteForAll = noteFor(0);

  const isCurrent = () => current() && context.current();

  async function exchange<T>(
    call: Call<T>,
    askPerson: AskConsent,
    isLive: () => boolean,
    note: Note,
  ): Promise<BoxResult<T>> {
    const { method, path, mostBytes = LONGEST_REPLY, read } = call;
    const { body = new Uint8Array() } = call;
    const request: BoxRequest = { v: 1, box, method, path, payload: toHex(sha256(body)) };
    const notSigned = (phase: RequestPhase, reason: VaultRefusal) => {
      note(phase, { result: reason });
      return { state: 'not-signed', reason } as const;
    };

    if (!isLive()) return UNAVAILABLE;
    note('sign-start');
    const signed = await vault.signBoxRequestV1(context, request, askPerson);
    note('sign-complete', { result: signed.ok ? 'ok' : signed.refusal });
    if (!isLive()) return UNAVAILABLE;
    if (!signed.ok) return notSigned('sign-refused', signed.refusal);
    const accepted = vault.acceptBoxReply(request, signed.value);
    if (!accepted.ok) return notSigned('accept-refused', accepted.refusal);
    if (!isLive()) return UNAVAILABLE;

    note('transport-start');
    const { authorization } = accepted.value;
    let answer: LinkAnswer;
    try {
      answer = await transport.request({ routeId, method, path, authorization, body });
    } catch {
      note('transport-refused');
      return UNAVAILABLE;
    }
    const { status, body: reply } = answer;
    const isStatus = isWholeNumber(status) && status >= 200 && status <= 599;
    note('transport-end', { status: isStatus ? status : 'malformed' });
    if (!isLive()) return UNAVAILABLE;
    if (!isStatus || !ArrayBuffer.isView(reply) || reply.length > mostBytes) return MALFORMED;

    if (status < 300 || status === 409) {
      note('parse-start');
      const found = read(status, reply);
      note('parse-end');
      if (!isLive()) return UNAVAILABLE;
      if (found) return { state: 'ok', value: found.value, serverTime: found.serverTime };
      if (status !== 409) return MALFORMED;
    }
    return refusalOf(status, reply, note);
  }

  /**
   * A home server takes each signature once, and two of the same request and date are one. The vault gives each a later date, but
   * knows only its own: another window, or the program before it was started again, may have had that one. Every request may come
   * twice.
   */
  async function exchangeAnew<T>(...request: Parameters<typeof exchange<T>>) {
    let result = await exchange(...request);
    for (let signatures = 1; signatures < MOST_SIGNATURES && isReplay(result); signatures++) {
      result = await exchange(...request);
    }
    return result;
  }

  return {
    isCurrent,

    async ask<T>(call: Call<T>): Promise<BoxResult<T>> {
      if (underWay.size >= MOST_AT_ONCE) return { state: 'not-signed', reason: 'busy' };
      const note = noteFor(++count);
      note('request-start');
      const end = new AbortController();
      waiting.add(end);
      let stop = () => {};
      const limitWait = () => {
        stop = clock.later(() => {
          note('timeout');
          end.abort();
        }, timeoutMs);
      };
      limitWait();
      const isLive = () => {
        const holds = !end.signal.aborted && (call.current?.() ?? true) && isCurrent();
        if (!holds) note('inactive');
        return holds;
      };
      /** People may read for longer than a home server takes to answer. */
      const askPerson: AskConsent = async (scope) => {
        if (!isLive()) return 'deny';
        note('consent-start');
        stop();
        const answer = await consent(scope).finally(() => note('consent-end'));
        if (!isLive()) return 'deny';
        limitWait();
        return answer;
      };

      const work = exchangeAnew(call, askPerson, isLive, note)
        .catch((error: unknown): BoxResult<T> => {
          console.warn('A request to a home server could not be made:', error);
          return UNAVAILABLE;
        })
        .finally(() => {
          underWay.delete(work);
          note('work-settled');
        });
      underWay.add(work);
      const result = await (call.untilSettled ? work : untilAborted(work, end.signal).catch(() => UNAVAILABLE));
      note('caller-return', { result: result.state });
      stop();
      waiting.delete(end);
      end.abort();
      note('caller-finally');
      return result;
    },

    invalidate(): void {
      for (const end of waiting) end.abort();
      noteForAll('invalidate');
    },

    async settled(): Promise<void> {
      noteForAll('settled-start');
      while (underWay.size > 0) await Promise.all(underWay);
      noteForAll('settled-end');
    },
  };
}

const isReplay = (result: BoxResult<unknown>): boolean => result.state === 'refused' && result.code === 'replay';

function refusalOf(status: number, reply: Uint8Array, note: Note): BoxResult<never> {
  const read = reply.length > 0 && reply.length <= LONGEST_REPLY ? readRefusal(status, reply) : null;
  if (!read && reply.length > 0) return MALFORMED;
  const { code, serverTime } = read ?? { code: null, serverTime: null };
  const isTold = code !== null && TOLD_REFUSALS.includes(code);
  note('node-refused', { result: `node-${isTold ? code : 'other'}` });
  return { state: 'refused', status, code, serverTime };
}
