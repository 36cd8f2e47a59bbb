import { isWholeNumber } from '../../check.ts';
import { fromBase64url } from '../../crypto/bytes.ts';
import type { Attempt } from '../../flow/attempt.ts';
import { isSealedFile, type SealedFile } from '../document/attachment-reference.ts';
import { sealAttachment } from '../files/seal.ts';
import type { PlosketDatabase } from '../store/open-database.ts';
import type { DeviceRow } from '../store/row-types.ts';
import type { BundledFile } from './bundle.ts';
import type { PortableBoardExport } from './format.ts';

/** A file that came with an imported board. It lies on this device alone, sealed anew, until the person shares it from its card. */
export type ImportedFile = {
  /** The id of the file's row. */
  readonly key: string;
  /** The id that the file gets on its card. */
  readonly id: string;
  readonly cardId: string;
  readonly addedAt: number;
  readonly file: SealedFile;
  readonly envelope: Blob;
};

type Owner = { readonly person: string; readonly boardId: string };

/** The board that is to be made. */
type Target = Owner & {
  readonly source: PortableBoardExport;
  readonly mappings: { readonly cards: Readonly<Record<string, string>> };
};

const ALL_FILES = 'portability:file:';

/** The most files of all imports on this device together. */
const MOST_FILES = 96;
const MOST_BYTES = 64 * 1024 * 1024;

export const importedFilesOf = ({ person, boardId }: Owner): string => `${ALL_FILES}${person}:${boardId}:`;

/** Keeps what a bundle holds for the board that is to be made. What is here from an interrupted import stays. */
export async function storeImportedFiles(
  attempt: Attempt,
  database: PlosketDatabase,
  target: Target,
  files: readonly BundledFile[],
): Promise<void> {
  const { source, mappings } = target;
  for (const { cardId, fileId, data } of files) {
    const key = `${importedFilesOf(target)}${cardId}:${fileId}`;
    const known = source.cards.find(({ id }) => id === cardId)?.files.find(({ id }) => id === fileId);
    if (!known) throw new Error('Retained imported file differs from this request');
    if (await attempt.step(() => database.read(['device'], ({ device }) => device.get(key)))) continue;
    const content = new File([fromBase64url(data) as BlobPart], known.name, { type: known.type });
    const { file, envelope } = await attempt.step(sealAttachment(content, attempt.signal));
    const row = {
      id: key,
      fileId: crypto.randomUUID(),
      cardId: mappings.cards[cardId],
      addedAt: known.addedAt,
      file,
      envelope,
    };
    await attempt.step(() => storeWithinLimits(database, row));
  }
}

const storeWithinLimits = (database: PlosketDatabase, row: DeviceRow & Pick<ImportedFile, 'envelope'>): Promise<void> =>
  database.write(['device'], async ({ device }) => {
    const kept = (await device.startingWith(ALL_FILES)).flatMap((each) => readImportedFile(each) ?? []);
    const bytes = kept.reduce((sum, { envelope }) => sum + envelope.size, row.envelope.size);
    if (kept.length >= MOST_FILES || bytes > MOST_BYTES) {
      throw new Error('Imported files exceed this device’s 96-file or 64 MiB limit');
    }
    await device.put(row);
  });

export async function readImportedFiles(database: PlosketDatabase, owner: Owner): Promise<readonly ImportedFile[]> {
  const rows = await database.read(['device'], ({ device }) => device.startingWith(importedFilesOf(owner)));
  return rows.flatMap((row) => readImportedFile(row) ?? []);
}

/** What was shared of it stays on the board. */
export const removeImportedFile = (database: PlosketDatabase, { key }: ImportedFile): Promise<void> =>
  database.write(['device'], ({ device }) => device.delete(key));

/** An export names these files as well, so that they can be taken along. */
export const withImportedFiles = (
  source: PortableBoardExport,
  imported: readonly ImportedFile[],
): PortableBoardExport => ({
  ...source,
  cards: source.cards.map((card) => {
    const others = imported.filter(
      ({ id, cardId }) => cardId === card.id && !card.files.some((file) => file.id === id),
    );
    const files = others.map(({ id, addedAt, file: { name, type, size } }) => ({ id, name, type, size, addedAt }));
    return { ...card, files: [...card.files, ...files] };
  }),
});

/** Null for a row that is damaged. */
function readImportedFile({ id: key, fileId, cardId, addedAt, file, envelope }: DeviceRow): ImportedFile | null {
  if (typeof fileId !== 'string' || typeof cardId !== 'string' || !isWholeNumber(addedAt)) return null;
  const sealed = envelope as Blob | undefined;
  if (!isSealedFile(file) || sealed?.size !== file.encryptedSize) return null;
  return { key, id: fileId, cardId, addedAt, file, envelope: sealed };
}
