import { isNewer } from '../../nostr/event.ts';
import { type InlinePart, reassembleSnapshotParts } from '../wire/whole-parts.ts';
import type { SnapshotReference } from './blob.ts';
import type { StoredEvent } from './stored-events.ts';
import type { StreamPart } from './stream-parts.ts';

/** A snapshot whose parts are all there. What it holds is still to be checked, and for one on file servers to be fetched. */
export type SnapshotCandidate = {
  /** The smallest of its events' ids, and the earliest of their dates. */
  readonly eventId: string;
  readonly createdAt: number;
  readonly epoch: number;
  readonly participant: string;
  readonly device: string;
  readonly svh: string;
  readonly dg: string;
  readonly parts: readonly StoredEvent[];
} & (
  | { readonly state: Uint8Array; readonly blob?: undefined }
  | { readonly state: null; readonly blob: SnapshotReference }
);

/** The state of the board that a member's device has reported. */
type SeenState = {
  readonly epoch: number;
  readonly participant: string;
  readonly sh: string;
  readonly dg: string;
};

type SnapshotPart = StreamPart<'s'>;
type Inline = SnapshotPart & { readonly payload: InlinePart };

/** More than so many would only cost time: all of them are by people who are trusted. */
const MOST_CANDIDATES = 3;

export function groupSnapshotCandidates(parts: readonly SnapshotPart[], epoch = 0): readonly SnapshotCandidate[] {
  const onServers = parts.flatMap((part) => {
    const { payload } = part;
    return payload.kind === 'blossom' ? [{ ...about([part], epoch), state: null, blob: payload }] : [];
  });
  const groups = new Map<string, Inline[]>();
  for (const part of parts.filter(isInline)) {
    const { sh, of } = part.payload;
    const key = `${part.device} ${sh} ${of}`;
    groups.set(key, [...(groups.get(key) ?? []), part]);
  }
  const inEvents = [...groups.values()].flatMap((group) => {
    const chosen = choosePlaces(group);
    const whole = chosen && reassembleSnapshotParts(chosen.map(({ payload }) => payload));
    return chosen && whole?.ok ? [{ ...about(chosen, epoch), state: whole.value.yBytes }] : [];
  });
  return [...onServers, ...inEvents];
}

/** The newest ones by the keeper or the person, or in which either of them has seen their own board. */
export function pickSnapshotCandidates(
  candidates: readonly SnapshotCandidate[],
  notes: readonly SeenState[],
  { epoch, keeper, person }: { readonly epoch: number; readonly keeper: string; readonly person: string },
): readonly SnapshotCandidate[] {
  const isTrusted = ({ participant }: { readonly participant: string }) =>
    participant === keeper || participant === person;
  const seen = new Set(
    notes.filter((note) => note.epoch === epoch && isTrusted(note)).map(({ sh, dg }) => `${sh}:${dg}`),
  );
  const wanted = candidates.filter(
    (each) => each.epoch === epoch && (isTrusted(each) || seen.has(`${each.svh}:${each.dg}`)),
  );
  const once = new Map(wanted.map((candidate) => [candidate.eventId, candidate]));
  return [...once.values()]
    .sort((a, b) => b.createdAt - a.createdAt || (a.eventId < b.eventId ? -1 : 1))
    .slice(0, MOST_CANDIDATES);
}

function about(parts: readonly SnapshotPart[], epoch: number) {
  const [{ participant, device, payload }] = parts as readonly [SnapshotPart];
  return {
    eventId: parts.map(({ event }) => event.id).sort()[0] as string,
    createdAt: Math.min(...parts.map(({ event }) => event.created_at)),
    epoch,
    participant,
    device,
    svh: payload.svh,
    dg: payload.dg,
    parts: parts.map(({ event, relays }) => ({ event, relays: [...relays] })),
  };
}

const isInline = (part: SnapshotPart): part is Inline => part.payload.kind === 'inline';

/** Chooses one part for each place: the newest. Null when they contradict each other. */
function choosePlaces(group: readonly Inline[]): readonly Inline[] | null {
  const places = new Map<number, Inline>();
  for (const part of group) {
    const known = places.get(part.payload.i);
    if (part.participant !== group[0]?.participant || (known && !isSamePart(known, part))) return null;
    if (!known || isNewer(part.event, known.event)) places.set(part.payload.i, part);
  }
  return [...places.values()];
}

const isSamePart = ({ payload: a }: Inline, { payload: b }: Inline) =>
  a.svh === b.svh &&
  a.dg === b.dg &&
  a.yBytes.length === b.yBytes.length &&
  a.yBytes.every((byte, at) => byte === b.yBytes[at]);
