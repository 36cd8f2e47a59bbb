import { isHexKey, isRecord, isWholeNumber } from '../../../lib/check.ts';
import { fromUtf8, randomBytes, toHex, utf8 } from '../../../lib/crypto/bytes.ts';
import { type Clock, nowSeconds, type Seconds } from '../../../lib/flow/clock.ts';
import { createTurns } from '../../../lib/flow/turns.ts';
import { openWith, sealWith } from '../../../lib/storage/device-key.ts';
import type { HistoryIndexStore, RecordKind, SealedRecord } from './index-store.ts';

/** One message or note that was brought home. */
export type HistoryDocument = {
  /** The id of the event in which it travelled: for a private message, its gift wrap. */
  readonly id: string;
  readonly sentAt: Seconds;
  readonly text: string;
  readonly room?: string;
  readonly conversation?: string;
  /** The other person of a conversation, else the writer. */
  readonly participant?: string;
  readonly files?: readonly string[];
  /** The kind of the event, when the account itself has signed it. */
  readonly accountAuthoredKind?: number;
};

/** `retired`: it was deleted here, and stays away. */
export type Added = 'stored' | 'duplicate' | 'retired' | 'full' | 'too-long';

/** The history that a person can search on this device, without a question to any server. */
export interface HistoryIndex {
  /** What became of each, in their order. */
  add(documents: readonly HistoryDocument[]): Promise<readonly Added[]>;
  /** The newest first. */
  search(query: string, limit?: number): Promise<readonly HistoryDocument[]>;
  /** False when there was none. It never comes back. */
  remove(id: string): Promise<boolean>;
  count(): Promise<number>;
  /** Which of these events are here, and which were deleted here. */
  known(ids: readonly string[]): Promise<Record<'stored' | 'retired', ReadonlySet<string>>>;
}

type HistoryIndexNeeds = { readonly store: HistoryIndexStore; readonly clock: Clock };

const MOST_DOCUMENTS = 20_000;
const LONGEST_DOCUMENT = 65_536;
const MOST_FOUND = 500;
/** Asked of the engine in one go. The page can answer in between. */
const OPENED_AT_ONCE = 256;

const DOCUMENT_PURPOSE = utf8('quendle.history-index.document.v2');
const FIRST_PURPOSE = utf8('quendle.history-index.v1');
const RECEIPT_PURPOSE = utf8('quendle.history-index.receipt.v1');
const KINDS = { records: 'record', receipts: 'deletion receipt' } as const;

const isCount = (value: unknown): value is number => isWholeNumber(value) && value >= 0;
const isText = (value: unknown): value is string => typeof value === 'string';
const isOptional = (value: unknown, is: (value: unknown) => boolean) => value === undefined || is(value);

export function checkHistoryDocument(value: unknown): asserts value is HistoryDocument {
  const isOne =
    isRecord(value) &&
    isHexKey(value.id) &&
    isCount(value.sentAt) &&
    isText(value.text) &&
    [value.room, value.conversation, value.participant].every((each) => isOptional(each, isText)) &&
    isOptional(value.files, (files) => Array.isArray(files) && files.every(isText)) &&
    isOptional(value.accountAuthoredKind, (kind) => isCount(kind) && kind <= 65_535);
  if (!isOne) throw new Error('Imported history document is invalid.');
}

export function importedIndexSummary(count: number): string {
  if (!isCount(count)) throw new Error('Invalid imported history count.');
  return `This device’s imported index: ${count} item${count === 1 ? '' : 's'}. Search stays on this device.`;
}

type Indexed = {
  readonly document: HistoryDocument;
  /** The text in which words are looked for. */
  readonly words: string;
};

/** Keeps all texts in memory from the first use on: opening them takes far longer than searching them. */
export function createHistoryIndex({ store, clock }: HistoryIndexNeeds): HistoryIndex {
  /** The documents, by the key of their record. */
  const records = new Map<string, Indexed>();
  /** The ids of what was deleted, in the same way. */
  const receipts = new Map<string, string>();
  let ids = new Set<string>();
  let retired = new Set<string>();
  let newestFirst: readonly Indexed[] | null = null;
  /** So many changes of the store are known here. */
  let seen = -1;
  const queue = createTurns();

  /** Each turn begins with what other windows have changed. */
  const inTurn = <T>(work: () => Promise<T> | T): Promise<T> => queue(() => catchUp().then(work));

  async function catchUp(): Promise<void> {
    const changes = await store.changes();
    if (changes === seen) return;
    await follow('records', records, readDocument);
    await follow('receipts', receipts, readReceipt);
    ids = new Set(Array.from(records.values(), ({ document }) => document.id));
    retired = new Set(receipts.values());
    newestFirst = null;
    seen = changes;
  }

  async function follow<T>(kind: RecordKind, held: Map<string, T>, read: (value: unknown) => T): Promise<void> {
    const key = await store.key();
    // none of them stays when one is damaged: that is told each time
    const opened = new Map<string, T>();
    const openAll = async (some: readonly SealedRecord[]) => {
      const values = await Promise.all(some.map(async (each) => read(await unseal(key, kind, each))));
      for (const [at, { key: name }] of some.entries()) opened.set(name, values[at] as T);
    };
    if (held.size === 0) {
      for (let after: string | undefined = ''; after !== undefined; ) {
        const some: readonly SealedRecord[] = await store.next(kind, after, OPENED_AT_ONCE);
        await openAll(some);
        after = some.at(-1)?.key;
      }
    } else {
      const keys = new Set(await store.keysOf(kind));
      for (const name of held.keys()) if (!keys.has(name)) held.delete(name);
      const fresh = [...keys].filter((name) => !held.has(name));
      for (let at = 0; at < fresh.length; at += OPENED_AT_ONCE) {
        await openAll(await store.read(kind, fresh.slice(at, at + OPENED_AT_ONCE)));
      }
    }
    for (const [name, value] of opened) held.set(name, value);
  }

  async function addNow(documents: readonly HistoryDocument[]): Promise<readonly Added[]> {
    const key = await store.key();
    const fresh = new Map<string, { readonly document: HistoryDocument; readonly bytes: Uint8Array }>();
    const outcomes = documents.map((document): Added => {
      if (ids.has(document.id) || fresh.has(document.id)) return 'duplicate';
      if (retired.has(document.id)) return 'retired';
      if (records.size + fresh.size >= MOST_DOCUMENTS) return 'full';
      const bytes = utf8(JSON.stringify(document));
      if (bytes.length > LONGEST_DOCUMENT) return 'too-long';
      fresh.set(document.id, { document, bytes });
      return 'stored';
    });
    if (fresh.size === 0) return outcomes;
    const sealed = await Promise.all(
      Array.from(fresh.values(), async ({ document, bytes }) => ({
        document,
        record: await sealRecord(key, bytes, DOCUMENT_PURPOSE, 2),
      })),
    );
    const changes = await store.put(sealed.map(({ record }) => record));
    // unless another window was at it meanwhile
    if (changes === seen + 1) seen = changes;
    for (const { document, record } of sealed) {
      records.set(record.key, indexed(document));
      ids.add(document.id);
    }
    newestFirst = null;
    return outcomes;
  }

  function searchNow(query: string, limit: number): readonly HistoryDocument[] {
    newestFirst ??= [...records.values()].sort(
      ({ document: a }, { document: b }) => b.sentAt - a.sentAt || (a.id < b.id ? 1 : -1),
    );
    const wanted = query.trim().toLocaleLowerCase();
    const found: HistoryDocument[] = [];
    for (const { document, words } of newestFirst) {
      if (found.length === limit) break;
      if (words.includes(wanted)) found.push(document);
    }
    return found;
  }

  async function removeNow(id: string): Promise<boolean> {
    const keys = [...records].flatMap(([key, { document }]) => (document.id === id ? key : []));
    if (keys.length === 0) return false;
    const receipt = utf8(JSON.stringify({ id, deletedAt: nowSeconds(clock) }));
    const sealed = await sealRecord(await store.key(), receipt, RECEIPT_PURPOSE, 1);
    await store.removeAndReceipt(keys, sealed);
    return true;
  }

  return {
    async add(documents) {
      for (const document of documents) checkHistoryDocument(document);
      return inTurn(() => addNow(documents));
    },
    async search(query, limit = 100) {
      if (!isWholeNumber(limit) || limit < 1 || limit > MOST_FOUND) {
        throw new Error(`Use a local search limit from 1 to ${MOST_FOUND}.`);
      }
      return inTurn(() => searchNow(query, limit));
    },
    async remove(id) {
      if (!isHexKey(id)) throw new Error('Invalid imported event ID.');
      return inTurn(() => removeNow(id));
    },
    count: () => inTurn(() => records.size),
    known: (asked) =>
      inTurn(() => ({
        stored: new Set(asked.filter((id) => ids.has(id))),
        retired: new Set(asked.filter((id) => retired.has(id))),
      })),
  };
}

const indexed = (document: HistoryDocument): Indexed => {
  const { text, participant = '', files = [] } = document;
  return { document, words: [text, participant, ...files].join('\n').toLocaleLowerCase() };
};

function readDocument(value: unknown): Indexed {
  checkHistoryDocument(value);
  return indexed(value);
}

function readReceipt(value: unknown): string {
  if (isRecord(value) && isHexKey(value.id) && isCount(value.deletedAt)) return value.id;
  throw new Error('Encrypted history deletion receipt is invalid.');
}

async function sealRecord(key: CryptoKey, plain: Uint8Array, purpose: Uint8Array, version: number) {
  return { key: toHex(randomBytes(16)), version, ...(await sealWith(key, plain, purpose)) };
}

async function unseal(key: CryptoKey, kind: RecordKind, record: SealedRecord): Promise<unknown> {
  const what = `Encrypted history ${KINDS[kind]}`;
  const { version, nonce, ciphertext } = record;
  const areBytes = ArrayBuffer.isView(nonce) && ArrayBuffer.isView(ciphertext) && nonce.byteLength === 12;
  if ((version !== 1 && version !== 2) || !areBytes || !/^[0-9a-f]{32}$/.test(record.key)) {
    throw new Error(`${what} is malformed.`);
  }
  const documentPurpose = version === 1 ? FIRST_PURPOSE : DOCUMENT_PURPOSE;
  let plain: Uint8Array;
  try {
    plain = await openWith(key, record, kind === 'receipts' ? RECEIPT_PURPOSE : documentPurpose);
  } catch {
    throw new Error(`${what} could not be opened.`);
  }
  try {
    return JSON.parse(fromUtf8(plain));
  } catch {
    throw new Error(`${what} is not valid.`);
  }
}
