import { type Clock, nowSeconds, type Seconds } from '../../../../lib/flow/clock.ts';
import type { NostrEvent } from '../../../../lib/nostr/event.ts';
import { encodeInvitationDecline } from '../../../../lib/room/invitations/decline.ts';
import { type DelegationChain, delegationEnd } from '../../../../lib/room/invitations/delegation.ts';
import type { RoomInvitation } from '../../../../lib/room/invitations/invitation.ts';
import type { GuardedTransport } from '../asking/guarded-transport.ts';

export type DeclineNeeds = {
  readonly invitation: RoomInvitation;
  readonly responderSk: Uint8Array;
  readonly delegation: DelegationChain;
  /** The key of the asking device, and the id of its request. */
  readonly requester: string;
  readonly request: string;
  /** After this time the guest no longer waits for the answer. */
  readonly expiresAt: Seconds;
  readonly clock: Clock;
  /** Whether it is still this person's to decide. */
  stillCurrent(): boolean;
  readonly transport: Pick<GuardedTransport, 'publishGuarded'>;
};

export type PreparedDecline = {
  readonly event: NostrEvent;
  /** May be tried again when it fails: the guest gets the very same answer. */
  send(): Promise<void>;
};

/** Refuses a guest, as long as the refusal means something. */
export function prepareAdmissionDecline(needs: DeclineNeeds): PreparedDecline {
  const { invitation, responderSk, delegation, requester, request, clock, transport } = needs;
  const latest = Math.min(needs.expiresAt, delegationEnd(delegation));
  const isCurrent = () => needs.stillCurrent() && nowSeconds(clock) < latest;
  const check = () => {
    if (!isCurrent()) throw new Error('This admission decision is no longer current.');
  };

  check();
  const parts = { invitation, responderSk, delegation, requester, request };
  const event = encodeInvitationDecline({ ...parts, now: nowSeconds(clock) });
  return {
    event,
    async send() {
      check();
      await transport.publishGuarded(event, isCurrent);
      check();
    },
  };
}
