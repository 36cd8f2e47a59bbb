import type { ChatMessage } from '../chat/message.ts';
import { writersOf } from '../chat/writers.ts';
import type { Seconds } from '../flow/clock.ts';
import { type AgentOwner, type AgentOwnerAttestation, ownerIn } from '../room/wire/agent-owner.ts';
import type { CallRecord, RosterEntry, RosterTrack } from '../room/wire/roster-entry.ts';

export type NamedPerson = { readonly participant: string; readonly name: string | null };

/** A person of the room, who may be away. */
export type KnownPerson = NamedPerson & {
  /** They are away, and have written nothing. */
  readonly isSilent?: boolean;
};

/** A person who is in the room now, on one device or several. */
export type Participant = NamedPerson & {
  readonly devices: readonly string[];
  /** A program, not a person. */
  readonly agent: boolean;
  /** An agent that confirms messages to it. */
  readonly requestReceipts: boolean;
  /** The person for whom the agent speaks. */
  readonly owner?: AgentOwner | undefined;
  /** The proof of its owner, if there is one. */
  readonly ownerProof?: AgentOwnerAttestation | undefined;
  /** The address at which the agent accepts sats for the person who runs it. */
  readonly zap?: string | undefined;
  readonly tracks: readonly (RosterTrack & { readonly device: string })[];
  readonly call: (CallRecord & { readonly devices: readonly CallDevice[] }) | null;
  /** The device whose microphone and loudspeaker the person uses in a call. */
  readonly mic: string | null;
  readonly monitor: string | null;
};

/** A device on a call. */
export type CallDevice = {
  readonly device: string;
  /** When the device entered the call, by its own clock. */
  readonly since: Seconds;
  /** How the device exchanges media: through fixed slots, or as older versions do. */
  readonly callProfile: 1 | 2;
  /** Whether, and how, the device shows its person that the call is being recorded. */
  readonly recordingProfile?: RosterEntry['recordingProfile'];
  /** What the device offers to forward of other members' media. */
  readonly assist?: unknown;
};

/** A call in the room. `since` is when the first of its present devices entered. */
export type RoomCall = CallRecord & { readonly participants: readonly Participant[] };

type Entry = Omit<RosterEntry, 'credential'>;

/** Combines the entries of devices into one record for each person, in the order in which they came. */
export function peopleHere(entries: readonly Entry[]): readonly Participant[] {
  const byPerson = new Map<string, Entry[]>();
  for (const entry of entries) {
    byPerson.set(entry.participant, [...(byPerson.get(entry.participant) ?? []), entry]);
  }
  return Array.from(byPerson, ([participant, own]) => ({
    participant,
    name: newestName(own),
    devices: [...new Set(own.map(({ device }) => device))],
    agent: own.some(({ agent }) => agent),
    requestReceipts: own.some(({ requestReceipts }) => requestReceipts),
    owner: own.map(ownerIn).find((owner) => owner !== null) ?? undefined,
    ownerProof: own.find(({ owner }) => owner)?.owner,
    zap: own.toSorted((a, b) => b.updatedAt - a.updatedAt).find(({ agent }) => agent)?.zap,
    tracks: own.flatMap(({ tracks, device }) => tracks.map((track) => ({ ...track, device }))),
    call: newestCall(own),
    mic: claimant(own, 'mic'),
    monitor: claimant(own, 'monitor'),
  }));
}

/**
 * The calls in the room. The first is the one that is offered to all members, so every device must choose the same. Programs
 * on a call do not count.
 */
export function callsAmong(participants: readonly Participant[]): readonly RoomCall[] {
  const people = participants.filter(({ agent }) => !agent);
  const ids = new Set(people.flatMap(({ call }) => call?.id ?? []));
  const calls = Array.from(ids, (id) => {
    const on = people.filter(({ call }) => call?.id === id);
    return { id, since: Math.min(...on.flatMap(({ call }) => call?.since ?? [])), participants: on };
  });
  return calls.sort(
    (a, b) => b.participants.length - a.participants.length || a.since - b.since || (a.id < b.id ? -1 : 1),
  );
}

/** For how many seconds people have been on a call, by their own clocks. */
export function secondsOnCall(entries: readonly Pick<RosterEntry, 'call' | 'updatedAt'>[], callId: string): number {
  const lasted = entries.flatMap(({ call, updatedAt }) => (call?.id === callId ? [updatedAt - call.since] : []));
  return Math.max(0, ...lasted);
}

/** Adds people who have written or were seen earlier and are not present now, each with their newest name. */
export function everybodyIn(
  here: readonly NamedPerson[],
  messages: readonly ChatMessage[],
  seen: readonly NamedPerson[] = [],
): readonly KnownPerson[] {
  const people = new Map<string, KnownPerson>();
  function add({ participant, name }: NamedPerson, isSilent: boolean): void {
    const before = people.get(participant);
    people.set(participant, {
      participant,
      name: name ?? before?.name ?? null,
      isSilent: isSilent && before?.isSilent !== false,
    });
  }
  for (const person of writersOf(messages)) add(person, false);
  for (const person of seen) add(person, true);
  for (const person of here) add(person, false);
  return [...people.values()];
}

/** A device with an earlier version repeats an old name as if it were new, so it counts only where no other has one. */
function newestName(entries: readonly Entry[]): string | null {
  const named = entries.filter(({ name }) => name);
  const said = named.filter(({ nameSaid }) => nameSaid);
  let newest = { name: null as string | null, at: Number.NEGATIVE_INFINITY };
  for (const { name = null, nameAt, updatedAt } of said.length > 0 ? said : named) {
    const at = nameAt ?? updatedAt * 1000;
    if (at >= newest.at) newest = { name, at };
  }
  return newest.name;
}

/** A person is on one call at a time: the one that they entered last. */
function newestCall(entries: readonly Entry[]): Participant['call'] {
  const calls = entries.flatMap(({ call }) => call ?? []);
  const [newest] = calls.toSorted((a, b) => b.since - a.since || (a.id < b.id ? -1 : 1));
  if (!newest) return null;
  const entered = entries.filter(({ call }) => call?.id === newest.id);
  return {
    id: newest.id,
    since: Math.min(...calls.flatMap(({ id, since }) => (id === newest.id ? since : []))),
    devices: Array.from(
      new Map(entered.map((entry) => [entry.device, entry])),
      ([device, { call, callProfile, recordingProfile, assist }]) => ({
        device,
        since: call?.since ?? newest.since,
        callProfile: callProfile ?? 1,
        recordingProfile,
        assist,
      }),
    ),
  };
}

/** The device that claimed a role last. Every device must choose the same one, also between two claims of one second. */
function claimant(entries: readonly Entry[], role: string): string | null {
  const claims = entries.flatMap(({ claims, device }) => {
    const at = claims.get(role);
    return at === undefined ? [] : [{ at, device }];
  });
  const [latest] = claims.sort((a, b) => b.at - a.at || (a.device < b.device ? -1 : 1));
  return latest?.device ?? null;
}
