import { publicKeyOf } from '../../crypto/nostr-keys.ts';
import { nowSeconds } from '../../flow/clock.ts';
import { ask, oneAtATime } from '../asking/ask.ts';
import { isWithinBounds } from '../asking/event-bounds.ts';
import { EpochRefusedError } from '../errors.ts';
import { KINDS } from '../kinds.ts';
import type { EpochAskerOptions } from './epoch-asker.ts';
import { decodeEpochGrant, type EpochGrant, encodeEpochRequest } from './epoch-request-wire.ts';

export type FreshEpochOptions = EpochAskerOptions & {
  /** The lowest epoch that is accepted. It may rise while this device waits. */
  readonly floor: () => number;
  /** At most 90 seconds. */
  readonly timeoutMs: number;
  readonly signal: AbortSignal;
};

const LONGEST_WAIT_MS = 90_000;
const MOST_REQUESTS = 3;
const MOST_ANSWERS = 64;
const LONGEST_ANSWER = 262_144;

/**
 * For devices that may not speak before the room's authority has confirmed them. Only the answer to the latest request counts,
 * so that an old one cannot be replayed.
 */
export async function requestFreshEpoch(options: FreshEpochOptions): Promise<EpochGrant> {
  const { transport, clock, roomId, authority, deviceSk, sealSks, floor, timeoutMs, signal, expiresAt } = options;
  if (!(timeoutMs > 0 && timeoutMs <= LONGEST_WAIT_MS)) throw new Error('invalid fresh epoch deadline');

  const end = typeof expiresAt === 'function' ? expiresAt() : expiresAt;
  let now = nowSeconds(clock);
  const clockHolds = () => {
    const time = nowSeconds(clock);
    if (time < now || time >= (end ?? Number.POSITIVE_INFINITY)) return false;
    now = time;
    return true;
  };
  const clockError = () => new Error('epoch admission expired or clock moved backwards');

  let isUnknown = false;
  const patience = {
    clock,
    timeoutMs,
    tooLate: () =>
      isUnknown ? new EpochRefusedError('unknown') : new Error('room authority did not confirm admission'),
    cancel: { signal, error: () => new Error('epoch admission cancelled') },
  };
  return ask<EpochGrant>(patience, (wait) => {
    let requests: readonly string[] = [];
    let answers = 0;
    const filter = {
      kinds: [KINDS.EPOCH_GRANT],
      authors: [authority],
      '#d': [roomId],
      '#p': [publicKeyOf(deviceSk)],
    };
    wait.subscribe(transport, [filter], (event) => {
      if (!clockHolds()) return wait.fail(clockError());
      if (requests.length === 0 || !isWithinBounds(event, LONGEST_ANSWER) || ++answers > MOST_ANSWERS) return;
      const answer = decodeEpochGrant(event, { roomId, authority, deviceSk, sealSks: sealSks(), requests, now });
      if (!answer) return;
      if (!('refused' in answer)) {
        if (answer.epoch >= floor()) wait.answer(answer);
      } else if (answer.refused === 'unknown') isUnknown = true;
      else wait.fail(new EpochRefusedError(answer.refused));
    });

    const send = oneAtATime(() => {
      if (!clockHolds()) throw clockError();
      const event = encodeEpochRequest({ ...options, now });
      requests = [event.id];
      return transport.publish(event);
    });
    wait.send(send, timeoutMs / MOST_REQUESTS, MOST_REQUESTS);
  });
}
