import type { Seconds } from '../flow/clock.ts';
import type { Filter, NostrEvent } from '../nostr/event.ts';
import type { BoundedHistoryReader, RelayRead } from './bounded-reader.ts';
import { DELETION_KIND, type DeletionRequests } from './deletion-request.ts';
import type { DeletionAnswer, DeletionStatus, PublicDeletionWriter } from './deletion-writer.ts';

export type LeftoverNeeds = {
  readonly reader: BoundedHistoryReader;
  readonly writer: PublicDeletionWriter;
  now(): Seconds;
};

export type Leftovers = {
  readonly relays: readonly string[];
  readonly filter: Filter;
  /** Needed when the filter also matches other people's events. */
  isOwn?(event: NostrEvent): boolean;
  readonly requests: DeletionRequests;
};

/** The events that were found on relays, and the answers to the requests to delete them. */
export type Cleared = {
  readonly events: readonly NostrEvent[];
  /** The worst answer of each relay. */
  readonly answers: readonly DeletionAnswer[];
  /** Relays that may still have events which they were never asked to delete. The holder of the key must try again. */
  readonly unfinished: readonly string[];
  /** How many of the events each relay still has. It may keep them permanently. */
  readonly left: ReadonlyMap<string, number>;
};

type Found = RelayRead & { readonly relay: string };

/** Deleting events may uncover more, and other people may write meanwhile. */
const MOST_ROUNDS = 10;

const FROM_BEST = ['accepted', 'refused', 'unanswered', 'unsent'] as const satisfies readonly DeletionStatus[];

/** Asks for the deletion of all leftovers, until the relays show no event that they were not asked to delete. */
export async function deleteLeftovers(needs: LeftoverNeeds, leftovers: Leftovers): Promise<Cleared> {
  const asked = new Map<string, NostrEvent>();
  const answers: DeletionAnswer[] = [];

  for (let round = 1; ; round++) {
    const found = await readAll(needs, leftovers);
    const isNew = ({ id }: NostrEvent) => !asked.has(id);
    const fresh = new Map(found.flatMap(({ events }) => events.filter(isNew).map((event) => [event.id, event])));
    if (round > MOST_ROUNDS || (round > 1 && fresh.size === 0)) {
      return { events: [...asked.values()], ...outcome(found, mergeRelayAnswers(answers), isNew) };
    }
    // retractions are deleted after their messages: otherwise a run that stops in the middle would bring such a message back
    const oldestFirst = [...fresh.values()].sort((a, b) => a.created_at - b.created_at);
    // a silent relay is asked again at another time, and the others need not wait for it now
    const reached = found.flatMap(({ relay, events, isComplete }) => (isComplete || events.length > 0 ? [relay] : []));
    for await (const request of leftovers.requests(oldestFirst, needs.now())) {
      answers.push(...(await needs.writer.publish(reached, request)));
    }
    for (const event of oldestFirst) asked.set(event.id, event);
  }
}

const readAll = (
  { reader }: LeftoverNeeds,
  { relays, filter, isOwn = () => true }: Leftovers,
): Promise<readonly Found[]> =>
  Promise.all(
    relays.map(async (relay) => {
      const { events, isComplete } = await reader.read(relay, filter);
      return { relay, events: events.filter((event) => event.kind !== DELETION_KIND && isOwn(event)), isComplete };
    }),
  );

function outcome(
  found: readonly Found[],
  answers: readonly DeletionAnswer[],
  isNew: (event: NostrEvent) => boolean,
): Omit<Cleared, 'events'> {
  const isHeard = ({ status }: DeletionAnswer) => status === 'accepted' || status === 'refused';
  const unheard = answers.filter((answer) => !isHeard(answer)).map(({ relay }) => relay);
  const mayHaveMore = ({ relay, events, isComplete }: Found) =>
    !isComplete || events.some(isNew) || (events.length > 0 && unheard.includes(relay));
  return {
    answers,
    unfinished: found.filter(mayHaveMore).map(({ relay }) => relay),
    left: new Map(found.map(({ relay, events }) => [relay, events.length])),
  };
}

export const NOTHING_LEFT: Cleared = { events: [], answers: [], unfinished: [], left: new Map() };

export function mergeCleared(all: readonly Cleared[]): Cleared {
  const left = new Map<string, number>();
  for (const [relay, count] of all.flatMap((each) => [...each.left])) left.set(relay, (left.get(relay) ?? 0) + count);
  return {
    events: all.flatMap(({ events }) => events),
    answers: mergeRelayAnswers(all.flatMap(({ answers }) => answers)),
    unfinished: [...new Set(all.flatMap(({ unfinished }) => unfinished))],
    left,
  };
}

function mergeRelayAnswers(answers: readonly DeletionAnswer[]): readonly DeletionAnswer[] {
  const worst = new Map<string, DeletionAnswer>();
  for (const answer of answers) {
    const before = worst.get(answer.relay);
    if (!before || FROM_BEST.indexOf(answer.status) > FROM_BEST.indexOf(before.status)) worst.set(answer.relay, answer);
  }
  return [...worst.values()];
}
