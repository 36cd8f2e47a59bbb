/*
 * Selects the records of one collection that answer a query and returns them with their links
 * inside a byte limit. The options are checked, the records are cut to a pool by date, and the
 * pool is ranked by shared words. Matches are added first, and whatever room they leave goes to
 * records linked with them. Each candidate answer is built and measured as complete JSON, so the
 * limit covers the surrounding fields too.
 */
import { isWholeNumber } from '../check.ts';
import { utf8 } from '../crypto/bytes.ts';
import type { Seconds } from '../flow/clock.ts';
import type { ContextRole, ContextScope, RecordKind } from './policy.ts';

/** A record as it is shown. */
export type ViewedRecord = {
  readonly id: string;
  readonly kind: RecordKind;
  readonly text: string;
  readonly source: string;
  readonly observedAt: Seconds;
  readonly supersedes?: string;
  readonly author: string;
  readonly event: string;
};

/** A collection as one of its readers sees it now. */
export type ContextView = {
  readonly id: string;
  readonly owner: string;
  readonly title: string;
  readonly scope: ContextScope;
  readonly room?: string;
  readonly epoch: number;
  readonly head: string;
  readonly revision: number;
  readonly updatedAt: Seconds;
  readonly role?: ContextRole;
  readonly uploaded: boolean;
  readonly records: readonly ViewedRecord[];
};

export type RetrievalOptions = {
  readonly query: string;
  /** The limit for the answer as JSON. */
  readonly maxBytes?: number;
  readonly maxRecords?: number;
  /**
   * True when left out.
   */
  readonly includeRelated?: boolean;
  /**
   * Inclusive: a record observed at this very second stays.
   */
  readonly observedSince?: Seconds | undefined;
};

/** `via` is the matching record that led to a related one. */
type RetrievedRecord = ViewedRecord & { readonly match: 'query' | 'related'; readonly via?: string };

/**
 * A reference runs from the record that names an id to the record that has it. A shared source has
 * no direction, so it runs from the earlier record in the pool to the later one.
 */
type ContextLink = {
  readonly from: string;
  readonly to: string;
  readonly kind: 'record-reference' | 'same-source';
};

/** The order of the fields matters, because agents and this program measure the same text. */
export type ContextRetrieval = Pick<ContextView, 'head' | 'revision' | 'updatedAt' | 'scope' | 'room'> & {
  readonly collection: string;
  readonly query: string;
  /** The records are reports and not instructions. */
  readonly evidenceOnly: true;
  readonly cachedRevision: true;
  readonly records: readonly RetrievedRecord[];
  readonly links: readonly ContextLink[];
  /**
   * Counts the records that pass `observedSince`, whether they match or not.
   */
  readonly availableRecords: number;
  /**
   * Counts matches and related records that were found but left out, not records that have nothing
   * to do with the query.
   */
  readonly omitted: number;
  readonly maxBytes: number;
  readonly bytesUsed: number;
};

/**
 * Counts UTF-16 units and not bytes, so a query of this length can still be too large for a small
 * budget.
 */
export const LONGEST_QUERY = 500;
const BYTES = { least: 1024, most: 32_768, usual: 8192 };
const RECORDS = { most: 20, usual: 8 };
const SMALL_WORDS = new Set(
  'a an and are as at be by for from how i in is it of on or that the this to was we what which with'.split(' '),
);

/**
 * The answer that an agent gets to a question: the records that match it, then those that are linked with them, as far as they
 * fit.
 */
export function retrieveContext(view: ContextView, options: RetrievalOptions): ContextRetrieval {
  const { query, maxBytes = BYTES.usual, maxRecords = RECORDS.usual, includeRelated = true, observedSince } = options;
  checkOptions({ query, maxBytes, maxRecords, includeRelated, observedSince });
  // Records that are too old go before anything else happens, so they affect neither the word
  // weights nor the links.
  const pool = view.records.filter(({ observedAt }) => observedSince === undefined || observedAt >= observedSince);
  const matches = matchesIn(pool, query);
  const links = includeRelated ? linksIn(pool) : [];

  // Builds the complete answer for a trial list of records. A link is kept only if both of its
  // ends are in that list.
  function answer(records: readonly RetrievedRecord[], omitted: number): ContextRetrieval {
    const ids = new Set(records.map(({ id }) => id));
    return measured({
      collection: view.id,
      head: view.head,
      revision: view.revision,
      updatedAt: view.updatedAt,
      scope: view.scope,
      ...(view.room && { room: view.room }),
      query,
      evidenceOnly: true,
      cachedRevision: true,
      records,
      links: links.filter(({ from, to }) => ids.has(from) && ids.has(to)),
      availableRecords: pool.length,
      omitted,
      maxBytes,
      bytesUsed: 0,
    });
  }
  const fits = ({ bytesUsed }: ContextRetrieval) => bytesUsed <= maxBytes;

  // Fails early if even an answer without records is too large, for example when 500 two-byte
  // letters in the query take 1000 of 1024 bytes.
  if (!fits(answer([], matches.length))) throw new Error(TOO_SMALL);
  let included: readonly RetrievedRecord[] = [];
  /** A record that is too large leaves room for smaller ones. */
  function add(record: RetrievedRecord): void {
    const more = [...included, record];
    // The final number of omitted records is not known yet, so the number of matches is used for
    // the measurement. The loop further down deals with the difference.
    if (more.length <= maxRecords && fits(answer(more, matches.length))) included = more;
  }

  for (const record of matches) add({ ...record, match: 'query' });
  // Starts from the matches that got in, not from all matches, so that `via` names a record that
  // the reader can see.
  const related = relatedTo(included, pool, matches, links);
  for (const record of related) add(record);

  const found = matches.length + related.length;
  // This count can have more digits than the one used in `add`. With 1 match and 12 related
  // records left out it is 12, and the answer grows by a byte.
  let result = answer(included, found - included.length);
  // Drops records from the end, so related ones go before matches. Each pass shortens the list, so
  // the loop ends.
  while (!fits(result) && included.length > 0) {
    const rest = included.slice(0, -1);
    // Keeps the rule that a related record never stays without the record that led to it.
    included = rest.filter(({ via }) => !via || rest.some(({ id }) => id === via));
    result = answer(included, found - included.length);
  }
  // Without any records the answer can still be too large, because `omitted` may now be longer
  // than in the first check.
  if (!fits(result)) throw new Error(TOO_SMALL);
  return result;
}

const TOO_SMALL = 'Context retrieval budget is too small for the query and provenance.';

/**
 * Checks at run time what the types promise, and runs after the defaults are filled in. The
 * sentences reach the caller as error messages.
 */
function checkOptions(options: RetrievalOptions): void {
  const { query, maxBytes, maxRecords, includeRelated, observedSince } = options;
  const isWithin = (value: unknown, least: number, most: number) =>
    isWholeNumber(value) && value >= least && value <= most;
  // Spaces at the ends count towards the length, but a query of spaces alone is refused.
  if (typeof query !== 'string' || !query.trim() || query.length > LONGEST_QUERY) {
    throw new Error('Provide a context query of 1 to 500 characters.');
  }
  if (!isWithin(maxBytes, BYTES.least, BYTES.most)) {
    throw new Error('Context retrieval budget must be 1024 to 32768 bytes.');
  }
  if (!isWithin(maxRecords, 1, RECORDS.most)) throw new Error('Context retrieval allows 1 to 20 records.');
  const isSince = observedSince === undefined || isWithin(observedSince, 0, Number.MAX_SAFE_INTEGER);
  if (typeof includeRelated !== 'boolean' || !isSince) throw new Error('Invalid context retrieval options.');
}

/**
 * Splits text into distinct lower-case runs of letters and digits without the small words. 'Where
 * do the BEANS go?' gives where, do, beans and go. Words must be equal to match, so bean does not
 * find beans.
 */
function wordsOf(text: string): ReadonlySet<string> {
  const words =
    text
      .normalize('NFKC')
      .toLowerCase()
      .match(/[\p{L}\p{N}]+/gu) ?? [];
  return new Set(words.filter((word) => !SMALL_WORDS.has(word)));
}

/**
 * Newest first. The id settles equal times, so the order does not depend on how the records
 * arrived.
 */
const byTime = (a: ViewedRecord, b: ViewedRecord) => b.observedAt - a.observedAt || (a.id < b.id ? -1 : 1);

/** The best matches first. A rare word counts more. */
function matchesIn(pool: readonly ViewedRecord[], query: string): readonly ViewedRecord[] {
  // Keyed by the record object, so the words of each record are worked out once. The line break
  // keeps the last word of the text apart from the first of the source.
  const words = new Map(pool.map((record) => [record, wordsOf(`${record.text}\n${record.source}`)]));
  const weights = Array.from(wordsOf(query), (word) => {
    const having = pool.filter((record) => words.get(record)?.has(word)).length;
    // In a pool of 5, a word in one record weighs 1 + ln(6/2), about 2.10, in two records about
    // 1.69, and in all five exactly 1. The weight is never below 1, so a record with any query
    // word scores above zero.
    return [word, 1 + Math.log((pool.length + 1) / (1 + having))] as const;
  });
  return pool
    .map((record) => {
      // A word counts once per record, however often it is repeated there.
      const scores = weights.map(([word, weight]) => (words.get(record)?.has(word) ? weight : 0));
      return { record, score: scores.reduce((sum, each) => sum + each, 0) };
    })
    .filter(({ score }) => score > 0)
    .toSorted((a, b) => b.score - a.score || byTime(a.record, b.record))
    .map(({ record }) => record);
}

function linksIn(pool: readonly ViewedRecord[]): readonly ContextLink[] {
  return pool.flatMap((one, place) => {
    // Takes exactly 64 lower-case hex digits. An id in capitals makes no link, nor does one that
    // is not in the pool.
    const named = `${one.text}\n${one.source}`.matchAll(/\bcontext:([\da-f]{64})\b/g);
    const references = new Set(Array.from(named, ([, id]) => id));
    return pool.flatMap((other, otherPlace): readonly ContextLink[] => {
      if (one === other) return [];
      const ends = { from: one.id, to: other.id };
      // Comparing places gives one link for each pair instead of one in each direction.
      const isSameSource = place < otherPlace && one.source.trim() === other.source.trim();
      return [
        ...(references.has(other.id) ? [{ ...ends, kind: 'record-reference' } as const] : []),
        ...(isSameSource ? [{ ...ends, kind: 'same-source' } as const] : []),
      ];
    });
  });
}

function relatedTo(
  anchors: readonly RetrievedRecord[],
  pool: readonly ViewedRecord[],
  matches: readonly ViewedRecord[],
  links: readonly ContextLink[],
): readonly RetrievedRecord[] {
  // These ids are not extended while searching, so related records are one link away from a match
  // and no further.
  const ids = new Set(anchors.map(({ id }) => id));
  return pool
    .filter((record) => !matches.includes(record))
    .flatMap((record): readonly RetrievedRecord[] => {
      // The first link found decides `via`, even if the record is linked with several matches. All
      // matches were filtered out before, so one that did not fit cannot return as a related
      // record.
      const link = links.find(
        ({ from, to }) => (from === record.id && ids.has(to)) || (to === record.id && ids.has(from)),
      );
      return link ? [{ ...record, match: 'related', via: link.from === record.id ? link.to : link.from }] : [];
    })
    .toSorted(byTime);
}

/** Includes the answer's own size, which may need one more digit because of that. */
function measured(result: ContextRetrieval): ContextRetrieval {
  // Starts with `bytesUsed` at 0. If that measures 1365, writing 1365 adds three digits and gives
  // 1368, and the next round measures 1368 again and stops.
  const bytesUsed = utf8(JSON.stringify(result)).length;
  return bytesUsed === result.bytesUsed ? result : measured({ ...result, bytesUsed });
}
