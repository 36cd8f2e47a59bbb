import { publicKeyOf } from '../../crypto/nostr-keys.ts';
import { nowSeconds } from '../../flow/clock.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import { ask, type Wait } from '../asking/ask.ts';
import { verifyDeviceCredential } from '../credentials/device-credential.ts';
import { ROOM_EVENT_KINDS as KINDS } from '../kinds.ts';
import type { EpochKey } from '../room-keys.ts';
import type { EpochAskerOptions, OtherWay } from './epoch-asker.ts';
import type { EpochGrant } from './epoch-request-wire.ts';
import { decodeMemberEpochGrant, encodeMemberEpochRequest } from './member-epoch-wire.ts';

export type MemberEpochAskerOptions = EpochAskerOptions & {
  /** The epoch of this device. The answers must continue from it. */
  readonly current: () => EpochKey;
  readonly removed: () => Iterable<string>;
  /** The highest epoch that a rekey is known to open. */
  readonly newest?: (() => number) | undefined;
  /** The rekeys after that epoch that this device has from relays. Members need not send them. */
  readonly seen: () => readonly NostrEvent[];
};

const ASK_AGAIN_MS = 4000;
const MOST_REQUESTS = 16;
/** Relays do not store requests, and a member may have held back because of another member's answer. */
const TIMES_ASKED_FOR_NEWER = 3;

/**
 * Asks every member for the epochs after the current one. The result is for the `members` option of `requestRoomEpoch`. Throws
 * when this device has no valid credential to show.
 */
export function requestMemberEpochs(options: MemberEpochAskerOptions): OtherWay {
  const participant = participantOf(options);
  return (wait) => wait.send(hearGrants(options, participant, wait, wait.answer), ASK_AGAIN_MS);
}

/**
 * Asks whether any member has newer epochs although the relays show none. Members without newer ones stay silent, so `take`
 * gets each answer until the time limit.
 */
export async function askForNewerEpochs(
  options: MemberEpochAskerOptions & { readonly signal: AbortSignal },
  take: (grant: EpochGrant) => void,
): Promise<void> {
  const { clock, signal } = options;
  const participant = participantOf(options);
  const silence = new Error('no member has a newer epoch');
  const patience = {
    clock,
    timeoutMs: TIMES_ASKED_FOR_NEWER * ASK_AGAIN_MS,
    tooLate: () => silence,
    cancel: { signal, error: () => silence },
  };
  await ask<never>(patience, (wait) => {
    wait.send(hearGrants(options, participant, wait, take), ASK_AGAIN_MS, TIMES_ASKED_FOR_NEWER);
  }).catch((error) => {
    if (error !== silence) throw error;
  });
}

function participantOf({ clock, roomId, credential }: MemberEpochAskerOptions): string {
  const check = verifyDeviceCredential(credential, { roomId, now: nowSeconds(clock) });
  if (!check.ok) throw new Error(`device credential refused: ${check.reason}`);
  return check.participant;
}

/** Returns the function that sends a request. */
function hearGrants(
  options: MemberEpochAskerOptions,
  participant: string,
  wait: Pick<Wait<never>, 'subscribe'>,
  take: (grant: EpochGrant) => void,
): () => Promise<unknown> {
  const { transport, clock, roomId, authority, deviceSk } = options;
  const requests: string[] = [];
  const grants = { kinds: [KINDS.MEMBER_EPOCH_GRANT], '#d': [roomId], '#p': [publicKeyOf(deviceSk)] };
  wait.subscribe(transport, [grants], (event) => {
    const grant = decodeMemberEpochGrant(event, {
      roomId,
      authority,
      participant,
      deviceSk,
      sealSks: options.sealSks(),
      requests,
      seen: options.seen(),
      current: options.current(),
      removed: options.removed(),
      newest: options.newest?.(),
      now: nowSeconds(clock),
    });
    if (grant) take(grant);
  });
  return () => {
    const have = options.current().epoch;
    const seen = options.seen().map(({ id }) => id);
    const request = encodeMemberEpochRequest({ ...options, have, seen, now: nowSeconds(clock) });
    requests.push(request.id);
    if (requests.length > MOST_REQUESTS) requests.shift();
    return transport.publish(request);
  };
}
