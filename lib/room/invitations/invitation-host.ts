import { publicKeyOf } from '../../crypto/nostr-keys.ts';
import { type Clock, nowSeconds, pause } from '../../flow/clock.ts';
import { runGuarded } from '../../flow/listeners.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import type { Transport } from '../../nostr/transport.ts';
import type { RoomPolicy } from '../access/room-policy.ts';
import { publishNow } from '../asking/publish-now.ts';
import { isTimely } from '../epochs/epoch-fields.ts';
import { hexEquals } from '../hex.ts';
import { KINDS } from '../kinds.ts';
import { deriveRoom } from '../room-keys.ts';
import { type DelegationChain, delegationEnd, requireResponder } from './delegation.ts';
import { type ApprovedEpoch, encodeInvitationGrant } from './grant.ts';
import type { RoomInvitation } from './invitation.ts';
import { deriveInvitationId } from './invitation-keys.ts';
import { decodeInvitationRequest, type JoinRequest } from './join-request.ts';
import { decodeInvitationRetirementNotice } from './retirement.ts';

export type InvitationHostOptions = {
  readonly transport: Pick<Transport, 'publish' | 'subscribe'>;
  readonly clock: Clock;
  readonly invitation: RoomInvitation;
  /** The inviter's key, or that of the device at the end of `delegation`. */
  readonly responderSk: Uint8Array;
  readonly delegation?: DelegationChain | undefined;
  readonly roomSecret: Uint8Array;
  /** With a members list, only somebody on it gets an answer, and only with a proof of who they are. */
  readonly policy?: RoomPolicy | null | undefined;
  /** Asked once for each request. Without it, whoever has the link comes in. */
  readonly admit?: ((request: JoinRequest) => Promise<boolean>) | undefined;
  /** Where the room stands at the moment of a grant. */
  readonly epoch?: (() => number) | undefined;
  /** The same for an invitation whose owner approves each device. Throws when it cannot be given now. */
  readonly approvedEpoch?: (() => ApprovedEpoch) | undefined;
  /** The grant is on its way. Told once for each request. */
  readonly onGrantPublished?: ((request: JoinRequest) => void) | undefined;
  /** Told once for each request. `onGrantPublished` may still follow: a grant is sent again until the guest's time is up. */
  readonly onGrantFailed?: ((request: JoinRequest, error: unknown) => void) | undefined;
  /** The inviter has ended the invitation, and with it this host. */
  readonly onRetired?: (() => void) | undefined;
};

const MOST_GUESTS = 256;
const SEND_AGAIN_MS = 5000;

/** What others do with the news must not stop the host. */
const tell = (listener: () => void) => runGuarded(listener, 'room invitation');

/** Answers those who ask to join with an invitation. Throws when this device may not. */
export function hostRoomInvitation(options: InvitationHostOptions): { close(): void } {
  const { transport, clock, invitation, responderSk, delegation = [], roomSecret, policy } = options;
  const responder = publicKeyOf(responderSk);
  checkHost(options, responder);
  /** The requests that still count. Each is decided once, however often it arrives. */
  const guests = new Map<string, NostrEvent>();
  let closed = false;
  let unsubscribe = () => {};

  const hasLapsed = () => delegationEnd(delegation) <= nowSeconds(clock);
  const isOpenFor = (guest: NostrEvent) => !closed && isTimely(guest, nowSeconds(clock));

  function close(): void {
    closed = true;
    guests.clear();
    unsubscribe();
  }

  function take(event: NostrEvent): void {
    if (closed) return;
    const isRetired = decodeInvitationRetirementNotice(event, invitation) !== null;
    if (isRetired || hasLapsed()) close();
    if (isRetired) options.onRetired?.();
    if (closed || guests.has(event.id)) return;
    const request = decodeInvitationRequest(event, invitation, nowSeconds(clock));
    if (!request || request.device === responder || !mayAsk(request)) return;
    for (const [id, guest] of guests) if (!isOpenFor(guest)) guests.delete(id);
    if (guests.size >= MOST_GUESTS) return;
    guests.set(event.id, event);
    void decide(event, request);
  }

  const mayAsk = ({ verifiedParticipant }: JoinRequest): boolean =>
    !policy?.members || policy.members.some((member) => hexEquals(member, verifiedParticipant ?? ''));

  async function decide(event: NostrEvent, request: JoinRequest): Promise<void> {
    await null; // events may come during the subscription, before the caller holds this host
    if (closed || !(await isLetIn(request)) || closed) return;
    try {
      const grant = buildGrant(event, request);
      void send(grant, event, request);
    } catch (error) {
      // another guest may still get one, unless this device has no right to answer any more
      tell(() => options.onGrantFailed?.(request, error));
      if (hasLapsed()) close();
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

  function buildGrant(event: NostrEvent, { id, device }: JoinRequest): NostrEvent {
    if (!isOpenFor(event)) throw new Error('the invitation request expired before admission');
    return encodeInvitationGrant({
      ...{ invitation, responderSk, delegation, roomSecret, request: id, requester: device },
      now: nowSeconds(clock),
      epoch: options.epoch?.(),
      approvedEpoch: options.approvedEpoch?.(),
    });
  }

  /** Until it has left: the guest repeats the request, but relays pass on each event only once, so nobody reminds us. */
  async function send(grant: NostrEvent, event: NostrEvent, request: JoinRequest): Promise<void> {
    for (let hasFailed = false; isOpenFor(event); hasFailed = true) {
      try {
        await publishNow(transport, grant);
        if (!closed) tell(() => options.onGrantPublished?.(request));
        return;
      } catch (error) {
        if (!closed && !hasFailed) tell(() => options.onGrantFailed?.(request, error));
      }
      await pause(clock, SEND_AGAIN_MS);
    }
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
