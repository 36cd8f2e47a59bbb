import { publicKeyOf } from '../../crypto/nostr-keys.ts';
import { type Clock, nowSeconds, pause, type Seconds } from '../../flow/clock.ts';
import { runGuarded } from '../../flow/listeners.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import type { Transport } from '../../nostr/transport.ts';
import type { RoomPolicy } from '../access/room-policy.ts';
import { publishNow } from '../asking/publish-now.ts';
import { hexEquals } from '../hex.ts';
import { KINDS } from '../kinds.ts';
import { deriveRoom } from '../room-keys.ts';
import { encodeInvitationDecline } from './decline.ts';
import { type DelegationChain, delegationEnd, requireResponder } from './delegation.ts';
import { type ApprovedEpoch, encodeInvitationGrant, type GrantParts } from './grant.ts';
import type { RoomInvitation } from './invitation.ts';
import { deriveInvitationId } from './invitation-keys.ts';
import { decodeInvitationRequest, isTooFarAhead, type JoinRequest } from './join-request.ts';
import { decodeInvitationRetirementNotice, type InvitationRetirement } from './retirement.ts';

export type InvitationHostOptions = {
  readonly transport: Pick<Transport, 'publish' | 'subscribe'>;
  readonly clock: Clock;
  readonly invitation: RoomInvitation;
  /** The inviter's key, or that of the device at the end of `delegation`. */
  readonly responderSk: Uint8Array;
  readonly delegation?: DelegationChain | undefined;
  readonly roomSecret: Uint8Array;
  /** With a list of members, only people on it get an answer, and only with a proof of who they are. */
  readonly policy?: RoomPolicy | null | undefined;
  /** Called once for each request. Without it, everybody with the link is admitted. */
  readonly admit?: ((request: JoinRequest) => Promise<boolean>) | undefined;
  /** Returns the room's epoch at the moment of a grant. */
  readonly epoch?: (() => number) | undefined;
  /** The present key, for an invitation whose owner approves each device. Throws when it cannot be given now. */
  readonly approvedEpoch?: (() => ApprovedEpoch | Promise<ApprovedEpoch>) | undefined;
  /** The grant has been sent. Called once for each request. */
  readonly onGrantPublished?: ((request: JoinRequest) => void) | undefined;
  /**
   * Called once for each request. `onGrantPublished` may still follow, because a grant is sent again until the guest's time is
   * over.
   */
  readonly onGrantFailed?: ((request: JoinRequest, error: unknown) => void) | undefined;
  /** The inviter has ended the invitation, and so this host closes. */
  readonly onRetired?: ((retirement: InvitationRetirement) => void) | undefined;
};

type RoomKeysNow = Pick<GrantParts, 'epoch' | 'approvedEpoch'>;

/** A request that waits for a free place. Guests repeat the same event, which relays pass on only once. */
type Knock = {
  readonly request: JoinRequest;
  /** The last moment at which the request would still be accepted. */
  readonly timely: Seconds;
  /** When the guest stops waiting, by the steady clock. */
  readonly until: number;
};

const MOST_GUESTS = 256;
/** Guests wait no longer than this. The time starts when the request arrives, because the guest's clock may be wrong. */
const GUEST_SECONDS = 90;
const LOOK_AGAIN_MS = 8000;
/** Relays limit the requests from one address, and many guests may enter at once. */
const SEND_AGAIN_MS = 8000;
/** With more guests, each gets fewer repetitions. Otherwise a stranger with the link could make relays block this device. */
const MOST_IN_A_ROUND = 16;

/** Calls a listener whose errors must not stop the host. */
const tell = (listener: () => void) => runGuarded(listener, 'room invitation');

/** Answers people who ask to join with an invitation. Throws when this device may not do so. */
export function hostRoomInvitation(options: InvitationHostOptions): { close(): void } {
  const { transport, clock, invitation, responderSk, delegation = [], roomSecret, policy } = options;
  const responder = publicKeyOf(responderSk);
  checkHost(options, responder);
  /** The last moment at which each request would still be accepted. Each is decided once, however often it arrives. */
  const guests = new Map<string, Seconds>();
  /** Requests for which there was no place, because a stranger with the link may have taken them all. */
  const outside = new Map<string, Knock>();
  let stopLooking: (() => void) | null = null;
  let answering = 0;
  let closed = false;
  let unsubscribe = () => {};

  const hasLapsed = () => delegationEnd(delegation) <= nowSeconds(clock);

  function close(): void {
    closed = true;
    guests.clear();
    outside.clear();
    stopLooking?.();
    unsubscribe();
  }

  function take(event: NostrEvent): void {
    if (closed) return;
    const retirement = decodeInvitationRetirementNotice(event, invitation);
    if (retirement || hasLapsed()) close();
    if (retirement) options.onRetired?.(retirement);
    if (closed || guests.has(event.id) || outside.has(event.id)) return;
    const now = nowSeconds(clock);
    const request = decodeInvitationRequest(event, invitation, Math.max(now, event.created_at));
    if (!request || request.device === responder || !mayAsk(request)) return;
    if (isTooFarAhead(event, now)) {
      answerToWrongClock(request, now);
      return;
    }
    const timely = Math.max(now, event.created_at) + GUEST_SECONDS;
    outside.set(event.id, { request, timely, until: clock.steadyMs() + GUEST_SECONDS * 1000 });
    givePlaces();
    const [longest] = outside.keys();
    if (longest !== undefined && outside.size > MOST_GUESTS) outside.delete(longest);
  }

  /** The date of any answer tells the guest's program why it gets no other. */
  function answerToWrongClock({ id: request, device: requester }: JoinRequest, now: Seconds): void {
    if (guests.size >= MOST_GUESTS) return;
    guests.set(request, now + GUEST_SECONDS);
    const answer = encodeInvitationDecline({ invitation, responderSk, delegation, requester, request, now });
    publishNow(transport, answer).catch((error) => console.warn('room invitation: a guest gets no answer:', error));
  }

  function givePlaces(): void {
    const now = nowSeconds(clock);
    for (const [id, timely] of guests) if (timely < now) guests.delete(id);
    for (const [id, { request, timely, until }] of outside) {
      if (guests.size >= MOST_GUESTS) break;
      outside.delete(id);
      if (until < clock.steadyMs()) continue;
      guests.set(id, timely);
      void decide(request, until);
    }
    if (outside.size === 0) return;
    stopLooking ??= clock.later(() => {
      stopLooking = null;
      givePlaces();
    }, LOOK_AGAIN_MS);
  }

  const mayAsk = ({ verifiedParticipant }: JoinRequest): boolean =>
    !policy?.members || policy.members.some((member) => hexEquals(member, verifiedParticipant ?? ''));

  async function decide(request: JoinRequest, until: number): Promise<void> {
    await null; // events may arrive during the subscription, before the caller has this host
    if (closed || !(await isLetIn(request)) || closed) return;
    try {
      if (clock.steadyMs() > until) throw new Error('the invitation request expired before admission');
      // the keys are read once for all answers: a guest who is removed meanwhile must not get the room's next key
      void send(request, until, { epoch: options.epoch?.(), approvedEpoch: await options.approvedEpoch?.() });
    } catch (error) {
      tell(() => options.onGrantFailed?.(request, error));
    }
  }

  async function isLetIn(request: JoinRequest): Promise<boolean> {
    if (!options.admit) return true;
    try {
      return (await options.admit(request)) === true;
    } catch (error) {
      console.warn('room invitation: nobody could decide about a guest:', error);
      return false;
    }
  }

  /**
   * Sends the grant again and again until the guest's time is over, because the guest may be offline at any moment without a
   * sign. Each time it is a new event, because relays may pass on no event twice, nor one that is older than a minute.
   */
  async function send(request: JoinRequest, until: number, keys: RoomKeysNow): Promise<void> {
    const { id, device: requester } = request;
    const answer = { invitation, responderSk, delegation, roomSecret, request: id, requester, ...keys };
    let isPublished = false;
    let hasFailed = false;
    answering++;
    while (!closed && clock.steadyMs() <= until) {
      try {
        await publishNow(transport, encodeInvitationGrant({ ...answer, now: nowSeconds(clock) }));
        if (!closed && !isPublished) tell(() => options.onGrantPublished?.(request));
        isPublished = true;
      } catch (error) {
        if (!closed && !isPublished && !hasFailed) tell(() => options.onGrantFailed?.(request, error));
        hasFailed = true;
        // other guests can still get an answer, unless this device no longer has the right to answer
        if (hasLapsed()) close();
      }
      await pause(clock, SEND_AGAIN_MS * Math.ceil(answering / MOST_IN_A_ROUND));
    }
    answering--;
  }

  const id = deriveInvitationId(invitation);
  const { inviter } = invitation;
  unsubscribe = transport.subscribe(
    [
      { kinds: [KINDS.INVITATION_RETIREMENT], '#d': [id], authors: [inviter] },
      { kinds: [KINDS.INVITATION_REQUEST], '#d': [id], '#p': [inviter] },
    ],
    take,
  );
  if (closed) unsubscribe();
  return { close };
}

function checkHost(options: InvitationHostOptions, responder: string): void {
  const { invitation, roomSecret, delegation: chain = [], clock, admit, epoch, approvedEpoch } = options;
  const { roomId } = deriveRoom(roomSecret);
  if (invitation.ownerApprovedRoom === undefined) {
    if (approvedEpoch) throw new Error('a fresh epoch requires an owner-approved invitation');
  } else {
    if (!admit || !approvedEpoch || epoch || chain.length > 0) {
      throw new Error('serving a rotated room key requires the owner and explicit approval');
    }
    if (!hexEquals(invitation.ownerApprovedRoom, roomId)) {
      throw new Error('owner-approved invitation names another room');
    }
  }
  requireResponder(invitation, { responder, roomId, chain }, nowSeconds(clock));
}
