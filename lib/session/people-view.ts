import type { ChatMessage } from '../chat/message.ts';
import { writersOf } from '../chat/writers.ts';
import { type AgentOwner, type AgentOwnerAttestation, ownerIn } from '../room/wire/agent-owner.ts';
import type { CallRecord, RosterEntry, RosterTrack } from '../room/wire/roster-entry.ts';

export type NamedPerson = { readonly participant: string; readonly name: string | null };

/** Somebody who is in the room now, on one device or several. */
export type Participant = NamedPerson & {
  readonly devices: readonly string[];
  /** A program, not a person. */
  readonly agent: boolean;
  /** An agent that confirms what is said to it. */
  readonly requestReceipts: boolean;
  /** For whom the agent speaks. */
  readonly owner?: AgentOwner | undefined;
  /** What proves that, where it does. */
  readonly ownerProof?: AgentOwnerAttestation | undefined;
  /** Where the agent takes sats for whoever runs it. */
  readonly zap?: string | undefined;
  readonly tracks: readonly (RosterTrack & { readonly device: string })[];
  readonly call: (CallRecord & { readonly devices: readonly CallDevice[] }) | null;
  /** The device whose microphone and loudspeaker speak for the person in a call. */
  readonly mic: string | null;
  readonly monitor: string | null;
};

/** A device on a call. */
export type CallDevice = {
  readonly device: string;
  /** When it came, by its own clock. */
  readonly since: number;
  /** How it speaks with others: by fixed media slots, or as older versions do. */
  readonly callProfile: 1 | 2;
  /** Whether, and how, it tells its person that the call is being recorded. */
  readonly recordingProfile?: RosterEntry['recordingProfile'];
  /** What it offers to pass on of others' calls. */
  readonly assist?: unknown;
};

/** A call in the room. `since` is when the first of those who are on it now came. */
export type RoomCall = CallRecord & { readonly participants: readonly Participant[] };

type Entry = Omit<RosterEntry, 'credential'>;

/** One record a person, from what their devices say. In the order in which they came. */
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
 * The calls in the room. The first is the one that everybody is offered: all members must come to the same answer. Programs
 * hold none up.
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

/** How long people have been on a call, by their own clocks. */
export function secondsOnCall(entries: readonly Pick<RosterEntry, 'call' | 'updatedAt'>[], callId: string): number {
  const lasted = entries.flatMap(({ call, updatedAt }) => (call?.id === callId ? [updatedAt - call.since] : []));
  return Math.max(0, ...lasted);
}

/** Adds those who wrote and are not here now, each under their newest name. */
export function everybodyIn(here: readonly NamedPerson[], messages: readonly ChatMessage[]): readonly NamedPerson[] {
  const names = new Map<string, string | null>();
  for (const { participant, name } of [...writersOf(messages), ...here]) {
    names.set(participant, name ?? names.get(participant) ?? null);
  }
  return Array.from(names, ([participant, name]) => ({ participant, name }));
}

function newestName(entries: readonly Entry[]): string | null {
  let newest = { name: null as string | null, at: Number.NEGATIVE_INFINITY };
  for (const { name, nameAt, updatedAt } of entries) {
    const at = nameAt ?? updatedAt * 1000;
    if (name && at >= newest.at) newest = { name, at };
  }
  return newest.name;
}

/** A person is in one call at a time: the one that was entered last. */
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

/** The device that claimed a role last. Every member must come to the same answer, also for two claims of one second. */
function claimant(entries: readonly Entry[], role: string): string | null {
  const claims = entries.flatMap(({ claims, device }) => {
    const at = claims.get(role);
    return at === undefined ? [] : [{ at, device }];
  });
  const [latest] = claims.sort((a, b) => b.at - a.at || (a.device < b.device ? -1 : 1));
  return latest?.device ?? null;
}
