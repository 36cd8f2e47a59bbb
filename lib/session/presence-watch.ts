import { LATE_SECONDS } from '../chat/late-words.ts';
import { nowSeconds } from '../flow/clock.ts';
import type { NostrEvent } from '../nostr/event.ts';
import type { Transport } from '../nostr/transport.ts';
import { evaluateAccess, type RoomPolicy } from '../room/access/room-policy.ts';
import { credentialExpiry } from '../room/credentials/device-credential.ts';
import type { PresentScope } from '../room/epochs/past-epochs.ts';
import { ROOM_EVENT_KINDS } from '../room/kinds.ts';
import type { ScopeKey } from '../room/room-keys.ts';
import type { RosterEntry } from '../room/wire/roster-entry.ts';
import { openRosterEntry } from '../room/wire/roster-event.ts';
import type { ReadStillImage } from '../room/wire/roster-profile.ts';
import type { Membership } from './membership.ts';
import { type Client, clientKey, type PresentDevices } from './present-devices.ts';
import type { SeenPeople } from './seen-people.ts';
import type { SessionContext } from './session-context.ts';

export type PresenceNeeds = {
  readonly transport: Pick<Transport, 'subscribe'>;
  readonly policy?: RoomPolicy | undefined;
  /** This device, when it is in the room itself. */
  readonly own?: (Client & { readonly participant: string }) | undefined;
  readonly devices: PresentDevices;
  readonly membership: Membership;
  readonly people: Pick<SeenPeople, 'saw'>;
  readonly readImage?: ReadStillImage | undefined;
  /** Whether this device is connected to the other one without relays. */
  isInTouch?(device: string): boolean;
  /** A new device does not know this one yet. */
  onNewcomer?(): void;
  /**
   * Receives in the same subscription the servers that devices offer for calls, because another subscription would cost every
   * room and relay.
   */
  onDescriptor?(event: NostrEvent, epoch: ScopeKey): void;
  onRecording?(entry: RosterEntry): void;
  onChange(): void;
};

/** Follows who else is in the room. */
export type PresenceWatch = {
  /** Uses these keys from now on. */
  follow(epoch: PresentScope): void;
  /**
   * Detects people who left without saying so, or were removed. Call this every few seconds, because it has no timer of its
   * own.
   */
  sweep(): void;
  close(): void;
};

export function watchPresence(
  { roomId, clock }: Pick<SessionContext, 'roomId' | 'clock'>,
  needs: PresenceNeeds,
): PresenceWatch {
  const { transport, policy, own, devices, membership, people, readImage = () => null } = needs;
  let unsubscribe = () => {};
  let heardUnder: string | null = null;
  let leftAt = Number.POSITIVE_INFINITY;

  function mayStay(entry: RosterEntry): boolean {
    const { participant, proof, credential, updatedAt } = entry;
    const now = nowSeconds(clock);
    // a removed member continues to send entries under the old key
    if (updatedAt > leftAt + LATE_SECONDS) return false;
    if (membership.removed.has(participant) || credentialExpiry(credential) <= now) return false;
    return !policy || (evaluateAccess(policy, participant, proof, now, roomId).admitted && isAgentAdmitted(entry));
  }

  function isAgentAdmitted({ agent, owner }: RosterEntry): boolean {
    if (policy?.agents !== 'owned-by-members' || !agent) return true;
    if (!owner) return false;
    return (
      owner.principal === own?.participant ||
      devices.present().some(({ participant }) => participant === owner.principal)
    );
  }

  function take(entry: RosterEntry): void {
    if (!mayStay(entry)) return;
    const { participant, device, credential, updatedAt, name, nameAt } = entry;
    const seen = { participant, at: updatedAt, name, nameAt };
    // a guest who signs in later is still known by this name
    if (own && clientKey(entry) === clientKey(own)) {
      people.saw(seen, true);
      return;
    }
    const change = devices.take(entry, nowSeconds(clock));
    if (!change) return;
    people.saw({ ...seen, pass: { device, credential } }, true);
    if (change === 'newcomer' && !entry.reply && device !== own?.device) needs.onNewcomer?.();
    if (entry.liveRecording) needs.onRecording?.(entry);
    needs.onChange();
  }

  function sweep(): void {
    if (devices.sweep(nowSeconds(clock), mayStay, needs.isInTouch)) needs.onChange();
  }

  return {
    follow(epoch) {
      leftAt = epoch.leftAt ?? Number.POSITIVE_INFINITY;
      if (epoch.id === heardUnder) return;
      // a person who has only the previous key can choose any name
      if (heardUnder && devices.sweep(nowSeconds(clock), ({ participant }) => membership.isMember(participant))) {
        needs.onChange();
      }
      heardUnder = epoch.id;
      unsubscribe();
      const { ROSTER, DESCRIPTOR } = ROOM_EVENT_KINDS;
      const filter = { kinds: needs.onDescriptor ? [ROSTER, DESCRIPTOR] : [ROSTER], '#d': [epoch.id] };
      unsubscribe = transport.subscribe([filter], (event) => {
        if (event.kind === DESCRIPTOR) return needs.onDescriptor?.(event, epoch);
        const now = nowSeconds(clock);
        // the transport has checked the event's own signature
        const entry = openRosterEntry(event, { roomId, epoch, now, readImage, verify: () => true });
        if (entry) take(entry);
      });
    },
    sweep,
    close: () => unsubscribe(),
  };
}
