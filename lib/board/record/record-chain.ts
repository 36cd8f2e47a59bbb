import { canonicalJson } from '../encoding/canonical-json.ts';
import type { BoardRecord } from './check-record.ts';

export type RecordChain = {
  /** The first record of the epoch. It tells how far the epoch before counts, and whose edits go on. */
  readonly closing: BoardRecord | undefined;
  /** The one that holds now. */
  readonly current: BoardRecord | undefined;
  readonly valid: readonly BoardRecord[];
  readonly invalidIds: readonly string[];
};

type EpochSoFar = {
  /** What all its records have in common. */
  readonly terms: string;
  /** The place in the chain at which each person was listed. */
  readonly since: Map<string, number>;
};

/**
 * Tells which records of an epoch hold, from all known records. The keeper's devices may write two at the same time: of these, the one with
 * the lower id holds. The beginning of the chain may be missing: members who joined later never had it.
 */
export function resolveRecordChain(
  records: readonly BoardRecord[],
  { boardId, authority, epoch }: { readonly boardId: string; readonly authority: string; readonly epoch: number },
): RecordChain {
  const own = records.filter(({ event, body }) => event.pubkey === authority && body.b === boardId);
  // some records were sent more than once
  const known = new Map(own.map((record) => [idOf(record), record]));
  const accepted = new Map<number, readonly BoardRecord[]>();
  const epochs = new Map<number, EpochSoFar>();

  function follows(record: BoardRecord): boolean {
    const { seq, prev, e } = record.body;
    const candidates = accepted.get(seq - 1) ?? [];
    const previous = candidates.find((each) => idOf(each) === prev);
    if (previous ? previous.body.e > e : candidates.length > 0 || known.has(prev ?? '')) return false;
    const { terms, since } = epochs.get(e) ?? beginEpoch(record);
    // people go only with the key
    const staying = [...since].filter(([, from]) => from < seq).map(([person]) => person);
    if (previous?.body.e === e) staying.push(...peopleOf(previous));
    const members = new Set(peopleOf(record));
    return terms === termsOf(record) && staying.every((person) => members.has(person));
  }

  for (const record of [...known.values()].sort(compareRecords)) {
    if (!follows(record)) continue;
    const { seq, e } = record.body;
    const rivals = accepted.get(seq) ?? [];
    accepted.set(seq, [...rivals, record]);
    if (rivals.some(({ body }) => body.e === e)) continue;
    const soFar = epochs.get(e) ?? beginEpoch(record);
    epochs.set(e, soFar);
    for (const person of peopleOf(record)) if (!soFar.since.has(person)) soFar.since.set(person, seq);
  }

  const valid = [...accepted.values()].flat().filter(({ body }) => body.e === epoch);
  const latest = valid.at(-1)?.body.seq;
  return {
    closing: valid[0],
    current: valid.find(({ body }) => body.seq === latest),
    valid,
    invalidIds: [...known.values()].filter((each) => each.body.e === epoch && !valid.includes(each)).map(idOf),
  };
}

const idOf = ({ event }: BoardRecord) => event.id;

const compareRecords = (a: BoardRecord, b: BoardRecord) => a.body.seq - b.body.seq || (idOf(a) < idOf(b) ? -1 : 1);

const peopleOf = ({ body }: BoardRecord) => body.members.map(({ p }) => p);

const termsOf = ({ body }: BoardRecord) => canonicalJson([body.keep, body.frozen]);

const beginEpoch = (record: BoardRecord): EpochSoFar => ({ terms: termsOf(record), since: new Map() });
