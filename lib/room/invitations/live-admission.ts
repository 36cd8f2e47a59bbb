/*
 * Sends a request for a room's owner and waits for the first answer that openLiveGrant accepts.
 * createLiveAdmissions keeps the set of open questions and refuses a repeated one before anything
 * is sent. requestLiveAdmission then makes a key for this question alone and subscribes before it
 * sends, so that a quick answer is not missed. A retirement, a clock fault, the timeout or a
 * cancellation ends the wait with an error.
 */
import { isHexKey } from '../../check.ts';
import { wipe } from '../../crypto/bytes.ts';
import { newSecretKey, publicKeyOf } from '../../crypto/nostr-keys.ts';
import { type Clock, every, nowSeconds } from '../../flow/clock.ts';
import type { Transport } from '../../nostr/transport.ts';
import { ask, oneAtATime } from '../asking/ask.ts';
import { isWithinBounds } from '../asking/event-bounds.ts';
import { KINDS } from '../kinds.ts';
import type { RoomInvitation } from './invitation.ts';
import { deriveInvitationId } from './invitation-keys.ts';
import {
  encodeLiveRequest,
  LIVE_SECONDS,
  type LiveAdmission,
  LONGEST_LIVE_ANSWER,
  openLiveGrant,
} from './live-admission-wire.ts';
import { decodeInvitationRetirementNotice, retirementError } from './retirement.ts';

export type LiveAdmissionOptions = {
  readonly transport: Pick<Transport, 'publish' | 'subscribe'>;
  /** The invitation of a group link. */
  readonly invitation: RoomInvitation;
  readonly roomId: string;
  /** The device that has to answer. It gets one request at a time. */
  readonly ownerDevice: string;
  readonly signal?: AbortSignal | undefined;
};

/**
 * Counts the open questions to all owners together, for one result of createLiveAdmissions.
 */
const MOST_AT_ONCE = 8;
const ASK_AGAIN_MS = 10_000;
const MOST_REQUESTS = 3;
const CHECK_EVERY_MS = 1000;
const MOST_ANSWERS = 64;

/**
 * Asks the owner of a room, while they are online, for its group invitation and its present epoch. The copies on the relays
 * could be older.
 */
export function createLiveAdmissions(clock: Clock) {
  const running = new Set<string>();

  return async (options: LiveAdmissionOptions): Promise<LiveAdmission> => {
    const { ownerDevice, roomId } = options;
    const question = `${ownerDevice}:${roomId}`;
    // No await stands between this check and the add below, so two calls cannot both pass for the
    // same question. With eight open, a ninth is refused.
    if (!isHexKey(ownerDevice) || running.has(question) || running.size >= MOST_AT_ONCE) {
      throw new Error('live admission owner unavailable');
    }
    running.add(question);
    try {
      // The await matters: without it, finally would free the place while the question is still
      // open.
      return await requestLiveAdmission(options, clock);
    } finally {
      running.delete(question);
    }
  };
}

async function requestLiveAdmission(options: LiveAdmissionOptions, clock: Clock): Promise<LiveAdmission> {
  const { transport, invitation, roomId, signal } = options;
  if (!invitation.persistent || !isHexKey(roomId)) throw new Error('invalid live persistent admission');
  const patience = {
    clock,
    timeoutMs: LIVE_SECONDS * 1000,
    tooLate: () => new Error('live admission timed out'),
    cancel: signal && { signal, error: () => new Error('live admission cancelled') },
  };
  return ask<LiveAdmission>(patience, (wait) => {
    const requesterSk = newSecretKey();
    // The key is needed to decrypt each answer, so it is wiped only when the wait closes.
    wait.onClose(() => wipe(requesterSk));
    const request = encodeLiveRequest(invitation, { roomId, requesterSk, now: nowSeconds(clock) });

    // a clock that was set back could make an old answer look fresh
    let latest = request.created_at;
    // Time may stand still but not go back or reach the request's end. For a request at 1000 with
    // 1040 last seen, 1040 holds, while 1039 and 1090 fail the wait.
    const clockHolds = (): boolean => {
      const now = nowSeconds(clock);
      const holds = now >= latest && now < request.created_at + LIVE_SECONDS;
      if (!holds) wait.fail(new Error('live admission expired or clock moved backwards'));
      latest = now;
      return holds;
    };
    // Finds a clock fault also while no events arrive.
    wait.onClose(every(clock, CHECK_EVERY_MS, clockHolds));

    const { inviter } = invitation;
    const id = deriveInvitationId(invitation);
    const filters = [
      { kinds: [KINDS.INVITATION_GRANT], authors: [inviter], '#d': [id], '#p': [publicKeyOf(requesterSk)] },
      { kinds: [KINDS.INVITATION_RETIREMENT], authors: [inviter], '#d': [id] },
    ];
    let answers = 0;
    wait.subscribe(transport, filters, (event) => {
      // Events beyond the size limit are dropped before they count. From the 65th counted event
      // on, even a right answer is ignored.
      if (!clockHolds() || !isWithinBounds(event, LONGEST_LIVE_ANSWER) || ++answers > MOST_ANSWERS) return;
      // Both kinds come through one subscription, so a retirement is looked for before the event
      // is tried as a grant.
      const retirement = decodeInvitationRetirementNotice(event, invitation);
      if (retirement) return wait.fail(retirementError(retirement));
      const admission = openLiveGrant(event, invitation, { request, roomId, requesterSk, now: nowSeconds(clock) });
      if (admission) wait.answer(admission);
    });
    // Publishes the same signed event each time, so its id stays the same and sending again does
    // not extend the 90 seconds.
    const send = oneAtATime(() => transport.publish(request));
    wait.send(send, ASK_AGAIN_MS, MOST_REQUESTS);
  });
}
