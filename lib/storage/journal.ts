import { hasExactly, isRecord } from '../check.ts';
import { toHex, utf8 } from '../crypto/bytes.ts';
import { sha256 } from '../crypto/hash.ts';
import { parseJson } from '../parse-json.ts';

/**
 * A document that grows: a base text, and texts added to it. Each is a record of its own that never changes and is named by its
 * hash, so that an addition writes little, and a damaged or foreign record is noticed. Callers seal the texts.
 */
export type Journal = {
  /** The base; null when nothing was kept. Rejects when something was added to it. */
  load(): Promise<string | null>;
  /** Replaces everything. */
  save(base: string): Promise<void>;
  /** With what was added, oldest first. */
  loadIncremental(): Promise<JournalTexts>;
  appendIncremental(delta: string): Promise<void>;
};

export type JournalTexts = { readonly base: string | null; readonly deltas: readonly string[] };

/** An empty text counts as none: stores that cannot remove leave one behind. */
export type JournalStore = {
  get(key: string): Awaitable<string | null | undefined>;
  set(key: string, text: string): Awaitable<void>;
  remove?(key: string): Awaitable<void>;
};

export type JournalLimits = {
  /** Of the base and all additions, in UTF-8. */
  readonly maxBytes?: number;
  /** How many additions. */
  readonly maxDepth?: number;
};

export type JournalStatistics = {
  readonly baseBytes: number;
  readonly deltaBytes: number;
  readonly baseRecordCount: number;
  readonly deltaMutations: number;
};

type Awaitable<T> = T | Promise<T>;
type Reference = { readonly key: string; readonly sha256: string };
/** What the root leads to. Without a base record, the root itself is the base text, or there is none. */
type Head = { readonly base: Reference | null; readonly chain: readonly Reference[]; readonly bytes: number };

const VERSION = 2;
const MAX_BYTES = 268_435_456;
const MAX_DEPTH = 4096;

const SMALLEST_REWRITE_BYTES = 1_048_576;
const SMALLEST_REWRITE_MUTATIONS = 256;

/** Whether so much was added that a new base costs less than going on. */
export function shouldCompact(statistics: JournalStatistics): boolean {
  const { baseBytes, deltaBytes, baseRecordCount, deltaMutations } = statistics;
  const counts = [baseBytes, deltaBytes, baseRecordCount, deltaMutations];
  if (!counts.every((count) => Number.isSafeInteger(count) && count >= 0)) {
    throw new Error('Invalid journal compaction statistics');
  }
  return (
    deltaBytes >= Math.max(baseBytes, SMALLEST_REWRITE_BYTES) ||
    deltaMutations >= Math.max(SMALLEST_REWRITE_MUTATIONS, baseRecordCount)
  );
}

/**
 * It remembers where the journal ends, so two windows must not write to one: callers hold a lock that all windows share for
 * as long as they use it.
 */
export function createJournal(rootKey: string, store: JournalStore, limits: JournalLimits = {}): Journal {
  const { maxBytes = MAX_BYTES, maxDepth = MAX_DEPTH } = limits;
  if (![maxBytes, maxDepth].every((limit) => Number.isSafeInteger(limit) && limit > 0)) {
    throw new Error('Invalid journal storage limits');
  }
  if (!rootKey) throw new Error('A journal root key is required');

  let known: Head | null = null;
  let last: Promise<unknown> = Promise.resolve();

  function inTurn<T>(work: () => Promise<T>): Promise<T> {
    const turn = last.then(work);
    last = turn.catch(() => {});
    return turn;
  }

  /** After a failure it is unknown what was written, so the next call reads it. */
  const changing = (work: (before: Head | null) => Promise<Head>) =>
    inTurn(async () => {
      const before = known;
      known = null;
      known = await work(before);
    });

  const referenceTo = (text: string): Reference => {
    const hash = toHex(sha256(text));
    return { key: `${rootKey}.journal.v2.${hash}`, sha256: hash };
  };

  async function readRecord({ key, sha256: hash }: Reference): Promise<string> {
    const text = (await store.get(key)) ?? '';
    // so an empty base is found again, though nothing seems to be there
    if (referenceTo(text).sha256 === hash) return text;
    throw new Error(
      text === ''
        ? 'A referenced journal record is missing'
        : 'A referenced journal record failed SHA-256 verification',
    );
  }

  async function writeRecord(text: string): Promise<Reference> {
    const reference = referenceTo(text);
    const there = await store.get(reference.key);
    if (there && there !== text) throw new Error('An immutable journal record was changed');
    if (!there) await store.set(reference.key, text);
    return reference;
  }

  const writeRoot = (base: Reference, tip: Reference | null) =>
    store.set(rootKey, JSON.stringify({ v: VERSION, base, tip }));

  function readReference(value: unknown): Reference {
    const isWhole = isRecord(value) && hasExactly(value, ['key', 'sha256']) && typeof value.sha256 === 'string';
    if (!isWhole || value.key !== `${rootKey}.journal.v2.${value.sha256}`) {
      throw new Error('Invalid journal record reference');
    }
    return { key: value.key, sha256: value.sha256 as string };
  }

  /** Null for a plain text, which is the base itself. */
  function readRoot(text: string): { readonly base: Reference | null; readonly tip: Reference | null } | null {
    const root = parseJson(text);
    if (!isRecord(root) || root.v === undefined || root.v === 1) return null;
    if (root.v !== VERSION) throw new Error('Unsupported journal root version');
    const { base, tip } = root;
    if (!hasExactly(root, ['v', 'base', 'tip']) || (base === null && tip !== null)) {
      throw new Error('Invalid journal v2 head');
    }
    return { base: base === null ? null : readReference(base), tip: tip === null ? null : readReference(tip) };
  }

  function readSegment(text: string, base: Reference) {
    const segment = parseJson(text);
    if (segment === undefined) throw new Error('A referenced journal segment is corrupt');
    if (!isRecord(segment) || !hasExactly(segment, ['v', 'base', 'previous', 'body']) || segment.v !== VERSION) {
      throw new Error('Invalid journal v2 segment');
    }
    const { previous, body } = segment;
    if (typeof body !== 'string') throw new Error('Invalid journal v2 segment');
    if (readReference(segment.base).key !== base.key) throw new Error('Journal segment belongs to another base');
    return { previous: previous === null ? null : readReference(previous), body };
  }

  async function read(): Promise<JournalTexts & { readonly head: Head }> {
    const rootText = (await store.get(rootKey)) || null;
    const root = rootText === null ? null : readRoot(rootText);
    if (!root?.base) {
      const base = root ? null : rootText;
      return { base, deltas: [], head: { base: null, chain: [], bytes: sizeOf(base ?? '') } };
    }
    const base = await readRecord(root.base);
    const chain: Reference[] = [];
    const deltas: string[] = [];
    let bytes = withinLimit(sizeOf(base));
    // a hash cannot stand in what it is made of, so the way back never runs in a circle
    for (let at = root.tip; at; ) {
      if (chain.length === maxDepth) throw new Error('Journal exceeds its depth limit');
      const text = await readRecord(at);
      bytes = withinLimit(bytes + sizeOf(text));
      chain.push(at);
      const { previous, body } = readSegment(text, root.base);
      deltas.push(body);
      at = previous;
    }
    return { base, deltas: deltas.reverse(), head: { base: root.base, chain: chain.reverse(), bytes } };
  }

  function withinLimit(bytes: number): number {
    if (bytes > maxBytes) throw new Error('Journal exceeds its size limit');
    return bytes;
  }

  async function loadIncremental(): Promise<JournalTexts> {
    const { base, deltas, head } = await read();
    known = head;
    return { base, deltas };
  }

  /** The records that a new base replaces. Damaged ones do not hold it up, but a root of an unknown version does. */
  async function recordsInUse(before: Head | null): Promise<readonly Reference[]> {
    const root = readRoot((await store.get(rootKey)) ?? '');
    const head = before ?? (await read().catch(() => null))?.head;
    return [...(head?.chain ?? []), ...(root?.base ? [root.base] : [])];
  }

  async function remove({ key }: Reference): Promise<void> {
    try {
      await (store.remove ? store.remove(key) : store.set(key, ''));
    } catch {
      // nothing leads to it any more
    }
  }

  return {
    load: () =>
      inTurn(async () => {
        const { base, deltas } = await loadIncremental();
        if (deltas.length > 0) {
          throw new Error('Legacy load cannot return a journal with deltas; use loadIncremental()');
        }
        return base;
      }),
    loadIncremental: () => inTurn(loadIncremental),
    save: (text) =>
      changing(async (head) => {
        if (typeof text !== 'string') throw new Error('A journal base must be a string');
        const bytes = withinLimit(sizeOf(text));
        const before = await recordsInUse(head);
        const base = await writeRecord(text);
        await writeRoot(base, null);
        for (const each of before) if (each.key !== base.key) await remove(each);
        return { base, chain: [], bytes };
      }),
    appendIncremental: (delta) =>
      changing(async (before) => {
        if (typeof delta !== 'string') throw new Error('A journal delta must be a string');
        const { head, base: text } = before?.base ? { head: before, base: null } : await read();
        if (head.chain.length >= maxDepth) throw new Error('Journal exceeds its depth limit');
        const base = head.base ?? referenceTo(text ?? '');
        const segment = JSON.stringify({ v: VERSION, base, previous: head.chain.at(-1) ?? null, body: delta });
        const bytes = withinLimit(head.bytes + sizeOf(segment));
        if (!head.base) await writeRecord(text ?? '');
        const tip = await writeRecord(segment);
        await writeRoot(base, tip);
        return { base, chain: [...head.chain, tip], bytes };
      }),
  };
}

const sizeOf = (text: string): number => utf8(text).length;
