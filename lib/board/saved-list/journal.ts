import { isRecord, isWholeNumber } from '../../check.ts';
import { newSecretKey } from '../../crypto/nostr-keys.ts';
import type { Seconds } from '../../flow/clock.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import { canonicalJson } from '../encoding/canonical-json.ts';
import { checkRetainedStashManifest, type RelaySilence } from '../relays/stash-manifest.ts';
import type { PlosketDatabase } from '../store/open-database.ts';
import type { Row } from '../store/row-types.ts';
import { type BoardList, decodeBoardList, EMPTY_BOARD_LIST, encodeBoardList, mergeBoardLists } from './board-list.ts';

/** What this device knows of the person's saved list. Relays and file servers may lose theirs, or hold it back. */
export type StashJournal = {
  /** A text that changes with each write. */
  readonly revision: number;
  /** The manifest that the relays had last. */
  readonly observed: NostrEvent | null;
  /** A later one that was signed here, and has not been seen there yet. */
  readonly pending: NostrEvent | null;
  /** All that either of them says. */
  readonly list: BoardList;
};

/** The list as it lies on its file servers, which may lose it. The device can give it back without its signer. */
export type SealedList = {
  /** Of the manifest that leads there. */
  readonly entries: string;
  readonly servers: readonly string[];
  readonly frame: Uint8Array<ArrayBuffer>;
};

/** Another window has written since the journal was read. */
export class StashJournalChangedError extends Error {
  override readonly name = 'StashJournalChangedError';

  constructor() {
    super('Stash journal changed');
  }
}

const rowId = (person: string) => `identity:stash-journal:${person}`;
const listId = (person: string) => `${rowId(person)}:boards`;
const sealedId = (person: string) => `${rowId(person)}:sealed`;
const silenceId = (person: string) => `${rowId(person)}:silence`;
const copyKeyId = (person: string) => `${rowId(person)}:copy-key`;
/** Remembers when this device looked last whether all of it is still there. */
export const lookedId = (person: string) => `${rowId(person)}:looked`;

export async function readStashJournal(database: PlosketDatabase, person: string): Promise<StashJournal> {
  const [row, list] = await database.read(['device'], ({ device }) =>
    Promise.all([device.get(rowId(person)), device.get(listId(person))]),
  );
  const manifest = (value: unknown) => (value ? checkRetainedStashManifest(value, person) : null);
  return {
    revision: revisionOf(row),
    observed: manifest(row?.observed),
    pending: manifest(row?.pending),
    list: list ? decodeBoardList(list.bytes as Uint8Array) : EMPTY_BOARD_LIST,
  };
}

/** Writes the journal. Throws when another window has written since `before` was read. */
export async function writeStashJournal(
  database: PlosketDatabase,
  person: string,
  before: StashJournal,
  changes: Omit<StashJournal, 'revision'>,
): Promise<void> {
  const { observed, pending, list } = changes;
  const bytes = encodeBoardList(list);
  await database.write(['device'], async ({ device }) => {
    const revision = revisionOf(await device.get(rowId(person)));
    if (revision !== before.revision) throw new StashJournalChangedError();
    await device.put({ id: rowId(person), revision: revision + 1, observed, pending });
    await device.put({ id: listId(person), bytes });
  });
}

/** Adds the list of another manifest. From then on the newest one counts as pending: the saved list may lack some of what is known here. */
export async function addToStashJournal(database: PlosketDatabase, person: string, added: BoardList): Promise<void> {
  await database.write(['device'], async ({ device }) => {
    const [row, known] = [await device.get(rowId(person)), await device.get(listId(person))];
    const list = known ? decodeBoardList(known.bytes as Uint8Array) : EMPTY_BOARD_LIST;
    const merged = mergeBoardLists(list, added);
    if (canonicalJson(merged) === canonicalJson(list)) return;
    const { observed = null, pending = null }: Partial<Row<'device'>> = row ?? {};
    await device.put({ id: rowId(person), revision: revisionOf(row) + 1, observed, pending: pending ?? observed });
    await device.put({ id: listId(person), bytes: encodeBoardList(merged) });
  });
}

export async function readSealedList(database: PlosketDatabase, person: string): Promise<SealedList | null> {
  const row = await database.read(['device'], ({ device }) => device.get(sealedId(person)));
  return row ? (row as Row<'device'> & SealedList) : null;
}

export async function writeSealedList(database: PlosketDatabase, person: string, sealed: SealedList): Promise<void> {
  await database.write(['device'], ({ device }) => device.put({ id: sealedId(person), ...sealed }));
}

/**
 * Gives the key by which this device signs a copy of the person's manifest now. It is another one when the clock was ahead at the last copy,
 * which would hold up this one. The caller wipes it.
 */
export function loadCopyKey(database: PlosketDatabase, person: string, now: Seconds): Promise<Uint8Array> {
  const id = copyKeyId(person);
  return database.write(['device'], async ({ device }) => {
    const kept = await device.get(id);
    const isUsable = kept?.secretKey instanceof Uint8Array && isWholeNumber(kept.at) && kept.at <= now;
    const secretKey = isUsable ? (kept.secretKey as Uint8Array) : newSecretKey();
    await device.put({ id, secretKey, at: now });
    return secretKey;
  });
}

export function relaySilence(database: PlosketDatabase, person: string): RelaySilence {
  const id = silenceId(person);
  return {
    async load() {
      const row = await database.read(['device'], ({ device }) => device.get(id));
      const since = isRecord(row?.since) ? Object.entries(row.since) : [];
      return new Map(since.filter((entry): entry is [string, number] => isWholeNumber(entry[1])));
    },
    async save(silentSince) {
      await database.write(['device'], ({ device }) => device.put({ id, since: Object.fromEntries(silentSince) }));
    },
  };
}

const revisionOf = (row: Row<'device'> | undefined) => (isWholeNumber(row?.revision) ? row.revision : 0);
