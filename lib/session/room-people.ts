import { nowSeconds } from '../flow/clock.ts';
import { createListeners } from '../flow/listeners.ts';
import { isNewer } from '../nostr/event.ts';
import { sanitiseDisplayName } from '../room/names.ts';
import type { RosterEntry } from '../room/wire/roster-entry.ts';
import { parseRosterProfile, type ReadStillImage, type RosterProfile } from '../room/wire/roster-profile.ts';
import type { FollowedRoom } from './follow-room.ts';
import { type Participant, peopleHere } from './people-view.ts';
import {
  createPresencePublisher,
  type OwnEntry,
  type PresencePublisher,
  type PublisherNeeds,
} from './presence-publisher.ts';
import type { SessionContext } from './session-context.ts';

export type PeopleNeeds = Omit<PublisherNeeds, 'name'> & {
  readonly name: string | undefined;
  readonly readImage: ReadStillImage | undefined;
  readonly followed: Pick<FollowedRoom, 'devices' | 'listen' | 'sweep'>;
};

/** The people who are in the room now: the entry of this device, and those of the others. */
export type RoomPeople = Pick<PresencePublisher, 'update' | 'announce' | 'greet' | 'stepOut'> & {
  /** This person first. The same array until it changes. */
  here(): readonly Participant[];
  onChange(listener: (participants: readonly Participant[]) => void): () => void;
  /** The entry of this device. */
  own(): OwnEntry;
  /** The entries of the other devices, and of this device's other windows. */
  others(): readonly RosterEntry[];
  /** The same, with blocked people. */
  everybody(): readonly RosterEntry[];
  /** Shares a profile that the person has signed. Throws the sentence to show when it is not theirs, or an older one. */
  shareProfile(profile: unknown): void;
  profileOf(participant: string): RosterProfile | null;
  /** Starts to receive the entries of others. */
  listen(): void;
  /** Call this when the others have sent something new. */
  changed(): void;
  /** Tells the room that this device is present, and repeats it. */
  speak(): void;
  /** Sends a goodbye before this returns, and ends. Settles when a relay has the goodbye, or after a few seconds. */
  leave(): Promise<void>;
};

/** How often to check for devices that left without notice. */
const SWEEP_MS = 5000;

export function createRoomPeople(context: SessionContext, needs: PeopleNeeds): RoomPeople {
  const { clock, host } = context;
  const { voice, followed, readImage = () => null } = needs;
  const { participant } = voice;
  const { devices } = followed;
  const listeners = createListeners<[participants: readonly Participant[]]>('room session');
  const publisher = createPresencePublisher(context, {
    voice,
    sid: needs.sid,
    name: sanitiseDisplayName(needs.name),
    nameAt: needs.nameAt,
    agent: needs.agent,
    onHeartbeat: needs.onHeartbeat,
  });
  const profileOf = (person: string) => (person === participant ? publisher.profile() : devices.profileOf(person));
  let people = peopleHere([publisher.entry()]);
  let told = textOf(people);
  let isChanging = false;
  let stopSweeping = () => {};

  /** Changes with everything that listeners may show, and with the devices that call relays serve, also of blocked people. */
  function textOf(shown: readonly Participant[]): string {
    const profiles = shown.map(({ participant }) => profileOf(participant));
    const signed = profiles.map((profile) => profile && [profile.event.id, profile.photo?.sha256]);
    return JSON.stringify([shown, signed, devices.everybody().map(({ device }) => device)]);
  }

  /** The person may have said another name on another device since. It stays when that one goes. */
  function takeNewestName(): void {
    const own = publisher.entry();
    const said = devices.present().filter((entry) => entry.participant === participant && entry.name && entry.nameSaid);
    const [newest] = said.sort((a, b) => (b.nameAt ?? 0) - (a.nameAt ?? 0));
    if (!newest?.name || newest.name === own.name || (newest.nameAt ?? 0) <= (own.nameAt ?? 0)) return;
    publisher.update({ name: newest.name, nameAt: newest.nameAt });
  }

  /** Many entries arrive at once, and most only repeat that a device is still present. */
  function changed(): void {
    if (isChanging) return;
    isChanging = true;
    queueMicrotask(() => {
      isChanging = false;
      takeNewestName();
      const now = peopleHere([publisher.entry(), ...devices.present()]);
      const text = textOf(now);
      if (text === told) return;
      told = text;
      people = now;
      listeners.tell(now);
    });
  }

  return {
    here: () => people,
    onChange: listeners.add,
    own: publisher.entry,
    others: devices.present,
    everybody: devices.everybody,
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
    announce: publisher.announce,
    greet: publisher.greet,
    stepOut: publisher.stepOut,
    listen() {
      followed.listen();
      stopSweeping = host.timers.every('sweep', SWEEP_MS, followed.sweep);
    },
    changed,
    speak: publisher.start,
    leave() {
      const farewell = publisher.farewell();
      stopSweeping();
      listeners.clear();
      return farewell;
    },
  };
}
