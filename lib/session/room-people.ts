import { randomBytes, toHex } from '../crypto/bytes.ts';
import { nowSeconds } from '../flow/clock.ts';
import { isNewer, type NostrEvent } from '../nostr/event.ts';
import type { Transport } from '../nostr/transport.ts';
import { sanitiseDisplayName } from '../room/names.ts';
import type { ScopeKey } from '../room/room-keys.ts';
import type { RosterEntry } from '../room/wire/roster-entry.ts';
import { parseRosterProfile, type RosterProfile } from '../room/wire/roster-profile.ts';
import type { CredentialDirectory } from './credential-directory.ts';
import type { Membership } from './membership.ts';
import { type Participant, peopleHere } from './people-view.ts';
import { createPresencePublisher, type OwnEntry, type PresencePublisher } from './presence-publisher.ts';
import { watchPresence } from './presence-watch.ts';
import { createPresentDevices } from './present-devices.ts';
import { type SessionContext, tell } from './session-context.ts';
import type { RoomSessionOptions } from './session-options.ts';

export type PeopleNeeds = {
  readonly participant: string;
  readonly transport: Pick<Transport, 'subscribe'>;
  readonly membership: Membership;
  readonly directory: CredentialDirectory;
  publish(event: NostrEvent): Promise<unknown>;
  /** The room's keys as they stand now. */
  epoch(): ScopeKey;
  /** None before the device is let in. */
  credential(): NostrEvent | null;
  /** Every 20 seconds or so. */
  onHeartbeat(): void;
};

type PeopleListener = (participants: readonly Participant[]) => void;

/** Who is in the room now: what this device says of itself, and what it hears of the others. */
export type RoomPeople = Pick<PresencePublisher, 'update'> & {
  /** This person first. The same array until something changes. */
  here(): readonly Participant[];
  onChange(listener: PeopleListener): () => void;
  /** What this device says of itself. */
  own(): OwnEntry;
  /** What the other devices say, and the other windows of this one. */
  others(): readonly RosterEntry[];
  /** Gives the room a profile that the person signed. Throws the sentence to show when it is not theirs, or an older one. */
  shareProfile(profile: unknown): void;
  profileOf(participant: string): RosterProfile | null;
  /** Hears the others from now on, under the room's present keys. */
  listen(): void;
  /** Says that this device is here, and goes on saying so. */
  speak(): void;
  /** Those who were removed from the room are gone at once. */
  dropRemoved(): void;
  /** Says goodbye, handed over before this returns, and ends. Settles when a relay has the goodbye, or after a few seconds. */
  leave(): Promise<void>;
};

export function createRoomPeople(context: SessionContext, options: RoomSessionOptions, needs: PeopleNeeds): RoomPeople {
  const { clock } = context;
  const { participant, membership, directory } = needs;
  const { policy, readImage = () => null, random, deviceSk, endsAt } = options;
  const own = { participant, device: context.device, sid: toHex(randomBytes(4)) };
  const listeners = new Set<PeopleListener>();
  const devices = createPresentDevices();
  const publisher = createPresencePublisher(context, {
    ...needs,
    ...own,
    ...{ random, deviceSk, endsAt },
    name: sanitiseDisplayName(options.name),
  });
  const watch = watchPresence(context, {
    ...{ transport: needs.transport, policy, own, devices, membership, directory, readImage },
    onNewcomer: publisher.greet,
    onChange: changed,
  });
  const profileOf = (person: string) => (person === participant ? publisher.profile() : devices.profileOf(person));
  let people = peopleHere([publisher.entry()]);
  let told = textOf(people);
  let isChanging = false;

  /** Changes with everything that listeners may show. */
  function textOf(those: readonly Participant[]): string {
    return JSON.stringify([those, those.map((person) => profileOf(person.participant)?.event.id)]);
  }

  /** Many arrive at once, and most say only that they are still here. */
  function changed(): void {
    if (isChanging) return;
    isChanging = true;
    queueMicrotask(() => {
      isChanging = false;
      const now = peopleHere([publisher.entry(), ...devices.present()]);
      const text = textOf(now);
      if (text === told) return;
      told = text;
      people = now;
      for (const listener of listeners) tell(() => listener(now));
    });
  }

  return {
    here: () => people,
    onChange(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    own: publisher.entry,
    others: devices.present,
    shareProfile(value) {
      const profile = parseRosterProfile(value, participant, nowSeconds(clock), readImage);
      const held = publisher.profile();
      if (!profile || (held && isNewer(held.event, profile.event))) throw new Error('Use your current signed kind 0.');
      publisher.update({ profile });
      changed();
    },
    profileOf,
    update(change) {
      publisher.update(change);
      changed();
    },
    listen: () => watch.follow(needs.epoch()),
    speak: publisher.start,
    dropRemoved: watch.sweep,
    leave() {
      const farewell = publisher.farewell();
      watch.close();
      listeners.clear();
      return farewell;
    },
  };
}
