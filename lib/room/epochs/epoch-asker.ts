import { publicKeyOf } from '../../crypto/nostr-keys.ts';
import { type Clock, nowSeconds } from '../../flow/clock.ts';
import type { Transport } from '../../nostr/transport.ts';
import { ask, type Wait } from '../asking/ask.ts';
import { EpochRefusedError } from '../errors.ts';
import type { Expiry } from '../events/expiration.ts';
import { KINDS } from '../kinds.ts';
import { decodeEpochGrant, type EpochGrant, encodeEpochRequest } from './epoch-request-wire.ts';
import type { Introduction } from './introduction.ts';

export type EpochAskerOptions = Omit<Introduction, 'now'> & {
  readonly transport: Pick<Transport, 'publish' | 'subscribe'>;
  readonly clock: Clock;
  /** The secret seal keys that belong to this device's credentials, newest first. */
  readonly sealSks: () => readonly Uint8Array[];
  readonly expiresAt?: Expiry | undefined;
};

/** Another way to get the same answer. The first answer counts. */
export type OtherWay = (wait: Wait<EpochGrant>) => void;

const ASK_AGAIN_MS = 2000;
const LONGEST_WAIT_MS = 30_000;

/**
 * Asks the room's authority for the current epoch. `members` asks the other members at the same time. Rejects with
 * `EpochRefusedError` when this device may not have it.
 */
export async function requestRoomEpoch(
  options: EpochAskerOptions & {
    /** The authority is online, but this person has not been admitted yet. Called once, and the wait continues. */
    readonly onUnknown?: (() => void) | undefined;
    readonly members?: OtherWay | undefined;
    /** The first member to answer may know no more than this device. Then the wait for the others continues. */
    readonly isEnough?: ((grant: EpochGrant) => boolean) | undefined;
    readonly timeoutMs?: number | undefined;
    /** Cancels the request. */
    readonly signal?: AbortSignal | undefined;
  },
): Promise<EpochGrant> {
  const { transport, clock, roomId, authority, deviceSk, sealSks, onUnknown, members, isEnough, signal } = options;
  const filter = {
    kinds: [KINDS.EPOCH_GRANT],
    authors: [authority],
    '#d': [roomId],
    '#p': [publicKeyOf(deviceSk)],
  };
  const requests: string[] = [];
  let isUnknown = false;
  const patience = {
    clock,
    timeoutMs: options.timeoutMs ?? LONGEST_WAIT_MS,
    tooLate: () =>
      isUnknown
        ? new EpochRefusedError('unknown')
        : new Error('the room has moved to a newer epoch and its keeper is not answering'),
    cancel: signal && { signal, error: () => new Error('epoch request cancelled') },
  };
  return ask<EpochGrant>(patience, (first) => {
    const answer = (grant: EpochGrant) => {
      if (!isEnough || isEnough(grant)) first.answer(grant);
    };
    const wait = { ...first, answer };
    wait.subscribe(transport, [filter], (event) => {
      const expected = { roomId, authority, deviceSk, sealSks: sealSks(), requests, now: nowSeconds(clock) };
      const answer = decodeEpochGrant(event, expected);
      if (!answer) return;
      if (!('refused' in answer)) wait.answer(answer);
      else if (answer.refused !== 'unknown') wait.fail(new EpochRefusedError(answer.refused));
      else if (!isUnknown) {
        isUnknown = true;
        onUnknown?.();
      }
    });
    members?.(wait);
    // a new request each time, because the authority's own connection shows it no event twice
    const send = () => {
      const request = encodeEpochRequest({ ...options, now: nowSeconds(clock) });
      requests.push(request.id);
      return transport.publish(request);
    };
    wait.send(send, ASK_AGAIN_MS);
  });
}
