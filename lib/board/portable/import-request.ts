import { hasExactly, isHexKey, isRecord } from '../../check.ts';
import { toHex, utf8 } from '../../crypto/bytes.ts';
import { sha256 } from '../../crypto/hash.ts';
import type { Attempt } from '../../flow/attempt.ts';
import type { Lock } from '../../flow/lock.ts';
import { isBoardId } from '../encoding/scope.ts';
import type { PlosketDatabase } from '../store/open-database.ts';
import type { DeviceRows } from '../store/rows.ts';
import type { BundledFile } from './bundle.ts';
import { type PortableBoardExport, parsePortableBoardExport } from './format.ts';
import { importedFilesOf } from './imported-files.ts';

/**
 * An import as this device remembers it. Choosing the same file once more, with the same people mapped to oneself, goes on with it, or
 * leads to the board that came of it.
 */
export type ImportRequest = ImportScope & {
  readonly id: string;
  readonly kind: typeof KIND;
  readonly digest: string;
  readonly boardId: string;
  /** "committed" from the moment on at which the board is here. */
  readonly phase: 'staged' | 'committed';
  readonly source: PortableBoardExport;
  readonly mappings: ImportMappings;
  /** Those of the people in the file who are the person that imports it. */
  readonly assignedToMe: readonly string[];
  /** The digest of the contents of files that came along. */
  readonly bundleDigest?: string;
};

export type ImportScope = { readonly person: string; readonly device: string };

/** The person's choice of what to import. `files` are those of a bundle. */
export type ImportChoice = Pick<ImportRequest, 'source' | 'assignedToMe'> & { readonly files?: readonly BundledFile[] };

/** The fields by which the same choice is recognised. */
type ImportTerms = Pick<ImportRequest, 'source' | 'assignedToMe' | 'bundleDigest'>;

/** The new ids, by those in the file. */
export type ImportMappings = Readonly<Record<'columns' | 'labels' | 'cards', Readonly<Record<string, string>>>>;

const KIND = 'portable-import-v1';
const FIELDS = [
  'id',
  'kind',
  'person',
  'device',
  'digest',
  'boardId',
  'phase',
  'source',
  'mappings',
  'assignedToMe',
] as const satisfies readonly (keyof ImportRequest)[];

const MAPPED = ['columns', 'labels', 'cards'] as const satisfies readonly (keyof ImportMappings)[];

const MOST_REQUESTS = 32;
const MOST_BYTES = 16 * 1024 * 1024;
const MOST_ASSIGNEES = 256;

const FULL =
  'Retained imports exceed this device’s 32-import or 16 MiB limit. Discard unfinished imports or remove an older imported board.';
const HAS_BOARD =
  'This import already has a board. Choose the original file to resume it, then use the board’s removal controls.';

const prefixOf = ({ person, device }: ImportScope) => `portability:import:${person}:${device}:`;

const digestOf = ({ source, assignedToMe, bundleDigest }: ImportTerms): string =>
  toHex(sha256(JSON.stringify({ source, assignedToMe, bundleDigest })));

export const digestOfFiles = (files: readonly BundledFile[]): string =>
  toHex(sha256(JSON.stringify(files.map((file) => [file.cardId, file.fileId, file.sha256]))));

export const importId = (scope: ImportScope, terms: ImportTerms): string => prefixOf(scope) + digestOf(terms);

/** No two windows may be at the same import. */
export const importLock = (id: string): string => `plosket-import-${id}`;

/** Gives the request that is kept for this choice, or keeps a new one. Needs the store `device`. */
export async function stageImport(rows: DeviceRows, scope: ImportScope, terms: ImportTerms): Promise<ImportRequest> {
  const kept = await rows.get(importId(scope, terms));
  if (kept) {
    const request = readImportRequest(kept);
    if (!request) throw new Error('Invalid durable import request');
    return request;
  }
  const request = newRequest(scope, terms);
  const others = await rows.startingWith(prefixOf(scope));
  const isFull = others.length >= MOST_REQUESTS || utf8(JSON.stringify([...others, request])).length > MOST_BYTES;
  if (isFull) throw new Error(FULL);
  await rows.put(request);
  return request;
}

/** Belongs into the transaction that writes the board. Needs the store `device`. */
export async function commitImport(rows: DeviceRows, request: ImportRequest): Promise<void> {
  const kept = await readKept(rows, request);
  if (!kept) throw new Error('Import request changed before commit');
  await rows.put({ ...kept, phase: 'committed' });
}

/** The imports that have not led to a board yet. */
export async function readPendingImports(
  database: PlosketDatabase,
  scope: ImportScope,
): Promise<readonly ImportRequest[]> {
  const rows = await database.read(['device'], ({ device }) => device.startingWith(prefixOf(scope)));
  return rows.flatMap((row) => readImportRequest(row) ?? []).filter(({ phase }) => phase === 'staged');
}

export async function discardPendingImport(
  attempt: Attempt,
  { id, boardId, phase }: ImportRequest,
  { database, lock }: { readonly database: PlosketDatabase; readonly lock: Lock },
): Promise<void> {
  if (phase !== 'staged') throw new Error('A completed import cannot be discarded here');
  const discard = () =>
    database.write(['device', 'boards'], async (all) => {
      if (await all.ofBoard(boardId).get('boards')) throw new Error(HAS_BOARD);
      const kept = await readKept(all.device, { id, boardId });
      if (!kept) throw new Error('Import access or state changed');
      await all.device.delete(id);
      await all.device.deleteStartingWith(importedFilesOf(kept));
    });
  await attempt.step(lock(importLock(id), () => attempt.step(discard)));
}

/** Reads an import that is staged. Another board under the same id is another attempt of the same import. */
async function readKept(
  rows: DeviceRows,
  { id, boardId }: Pick<ImportRequest, 'id' | 'boardId'>,
): Promise<ImportRequest | null> {
  const kept = readImportRequest(await rows.get(id));
  return kept?.phase === 'staged' && kept.boardId === boardId ? kept : null;
}

const newRequest = ({ person, device }: ImportScope, terms: ImportTerms): ImportRequest => ({
  id: importId({ person, device }, terms),
  kind: KIND,
  person,
  device,
  digest: digestOf(terms),
  boardId: crypto.randomUUID(),
  phase: 'staged',
  ...terms,
  mappings: {
    columns: newIds(terms.source.columns),
    labels: newIds(terms.source.labels),
    cards: newIds(terms.source.cards),
  },
});

const newIds = (entries: readonly { readonly id: string }[]): Readonly<Record<string, string>> =>
  Object.fromEntries(entries.map(({ id }) => [id, crypto.randomUUID()]));

function readImportRequest(value: unknown): ImportRequest | null {
  if (!isRecord(value) || value.kind !== KIND) return null;
  const { bundleDigest, ...fields } = value;
  if (!hasExactly(fields, FIELDS) || !(bundleDigest === undefined || isHexKey(bundleDigest))) return null;
  const { id, person, device, digest, boardId, phase } = fields;
  if (!isHexKey(person) || !isHexKey(device) || !isBoardId(boardId)) return null;
  if (phase !== 'staged' && phase !== 'committed') return null;
  const source = readSource(value.source);
  const assignedToMe = source && readAssignees(value.assignedToMe, source);
  const mappings = source && readMappings(value.mappings, source, boardId);
  if (!assignedToMe || !mappings) return null;
  const terms = { source, assignedToMe, ...(bundleDigest && { bundleDigest }) };
  if (digest !== digestOf(terms) || id !== importId({ person, device }, terms)) return null;
  return { id, kind: KIND, person, device, digest, boardId, phase, mappings, ...terms };
}

function readSource(value: unknown): PortableBoardExport | null {
  try {
    return parsePortableBoardExport(JSON.stringify(value));
  } catch {
    return null;
  }
}

/** Sorted, so that the same choice is the same import. Null when the source has no such assignee. */
export function readAssignees(value: unknown, { cards }: PortableBoardExport): readonly string[] | null {
  if (!Array.isArray(value)) return null;
  const known = new Set<unknown>(cards.flatMap(({ assignees }) => assignees));
  const chosen = [...new Set(value)].sort();
  return chosen.length <= MOST_ASSIGNEES && chosen.every((id) => known.has(id)) ? chosen : null;
}

/** No new id may be one that is known already. */
function readMappings(value: unknown, source: PortableBoardExport, boardId: string): ImportMappings | null {
  if (!isRecord(value) || !hasExactly(value, MAPPED)) return null;
  const known = new Set([boardId, source.board.id, ...MAPPED.flatMap((what) => source[what].map(({ id }) => id))]);
  for (const what of MAPPED) {
    const mapping = value[what];
    if (!isRecord(mapping) || Object.keys(mapping).length !== source[what].length) return null;
    for (const { id } of source[what]) {
      const mapped = mapping[id];
      if (!isBoardId(mapped) || known.has(mapped)) return null;
      known.add(mapped);
    }
  }
  return value as ImportMappings;
}
