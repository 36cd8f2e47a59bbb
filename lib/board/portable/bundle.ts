import { hasExactly, isHexKey, isRecord } from '../../check.ts';
import { fromBase64url, toBase64url, toHex, utf8 } from '../../crypto/bytes.ts';
import { sha256 } from '../../crypto/hash.ts';
import { parseJson } from '../../parse-json.ts';
import { type PortableBoardExport, parsePortableBoardExport } from './format.ts';

/** A board as a file for other programs, with the contents of the files on its cards. */
export type FileBundle = {
  readonly format: typeof FORMAT;
  readonly version: typeof VERSION;
  readonly source: PortableBoardExport;
  readonly files: readonly BundledFile[];
  readonly missing: readonly MissingFile[];
  readonly complete: boolean;
};

export type BundledFile = FilePlace & {
  readonly sha256: string;
  /** The content of the file, in base64url. */
  readonly data: string;
};

/** Which file of the source. */
type FilePlace = { readonly cardId: string; readonly fileId: string };

type MissingFile = FilePlace & { readonly reason: (typeof REASONS)[number] };

const FORMAT = 'plosket-file-bundle';
const VERSION = 1;
const FIELDS = ['format', 'version', 'source', 'files', 'missing', 'complete'];
const REASONS = ['unavailable', 'file-size-limit', 'file-count-limit', 'total-size-limit'] as const;

/** The limit for the whole text, in characters and in bytes. */
export const FILE_BUNDLE_MAX_BYTES = 40 * 1024 * 1024;
const MOST_REFERENCES = 256;
const MOST_FILES = 16;
const MOST_FILE_BYTES = 8 * 1024 * 1024;
const MOST_TOTAL_BYTES = 20 * 1024 * 1024;
const LONGEST_DATA = Math.ceil((MOST_FILE_BYTES * 4) / 3);

/** Takes along what there is room for. `read` gives null for a file that can't be had. */
export async function buildFileBundle(
  source: PortableBoardExport,
  read: (cardId: string, fileId: string) => Promise<Blob | null>,
  signal: AbortSignal,
): Promise<FileBundle> {
  const files: BundledFile[] = [];
  const missing: MissingFile[] = [];
  let total = 0;
  for (const { cardId, fileId, size } of referencesOf(source).values()) {
    signal.throwIfAborted();
    const reason = whyLeftOut(size, files.length, total);
    const content = reason ? null : await read(cardId, fileId).catch(() => null);
    signal.throwIfAborted();
    if (content?.size !== size) {
      missing.push({ cardId, fileId, reason: reason ?? 'unavailable' });
      continue;
    }
    const bytes = new Uint8Array(await content.arrayBuffer());
    total += size;
    files.push({ cardId, fileId, sha256: toHex(sha256(bytes)), data: toBase64url(bytes) });
  }
  const bundle = { format: FORMAT, version: VERSION, source, files, missing, complete: missing.length === 0 };
  return parseFileBundle(JSON.stringify(bundle));
}

function whyLeftOut(size: number, files: number, total: number): MissingFile['reason'] | null {
  if (size < 1 || size > MOST_FILE_BYTES) return 'file-size-limit';
  if (files >= MOST_FILES) return 'file-count-limit';
  return total + size > MOST_TOTAL_BYTES ? 'total-size-limit' : null;
}

export const isFileBundle = (value: unknown): boolean => isRecord(value) && value.format === FORMAT;

/** Throws the reason at the first thing that is not as it must be. */
export function parseFileBundle(text: string): FileBundle {
  if (text.length > FILE_BUNDLE_MAX_BYTES || utf8(text).length > FILE_BUNDLE_MAX_BYTES) {
    throw new Error('File bundle exceeds 40 MiB');
  }
  const bundle = fieldsOf(parseJson(text), FIELDS);
  const { format, version, complete, files, missing } = bundle;
  const isKnown = format === FORMAT && version === VERSION && typeof complete === 'boolean';
  if (!isKnown || !isListOf(files, MOST_FILES) || !isListOf(missing, MOST_REFERENCES)) {
    throw new Error('Invalid file bundle format or limits');
  }
  const source = parsePortableBoardExport(JSON.stringify(bundle.source));
  const left = referencesOf(source);
  /** Each is named once. */
  const take = ({ cardId, fileId }: Readonly<Record<string, unknown>>) => {
    if (typeof cardId !== 'string' || typeof fileId !== 'string') throw new Error('Invalid bundle file identity');
    const reference = left.get(nameOf(cardId, fileId));
    if (!reference) throw new Error('Unresolved or duplicate bundle file');
    left.delete(nameOf(cardId, fileId));
    return reference;
  };

  let total = 0;
  const included = files.map((value): BundledFile => {
    const file = fieldsOf(value, ['cardId', 'fileId', 'sha256', 'data']);
    const { cardId, fileId, size } = take(file);
    const { sha256: hash, data } = file;
    if (typeof data !== 'string' || data.length > LONGEST_DATA || !isHexKey(hash)) {
      throw new Error('Invalid bundled file bounds');
    }
    total += size;
    const isSound = size >= 1 && size <= MOST_FILE_BYTES && total <= MOST_TOTAL_BYTES && isContent(data, size, hash);
    if (!isSound) throw new Error('Bundled file size, encoding or digest does not match');
    return { cardId, fileId, sha256: hash, data };
  });
  const others = missing.map((value): MissingFile => {
    const file = fieldsOf(value, ['cardId', 'fileId', 'reason']);
    const { cardId, fileId } = take(file);
    const reason = REASONS.find((each) => each === file.reason);
    if (!reason) throw new Error('Invalid missing-file reason');
    return { cardId, fileId, reason };
  });
  if (left.size > 0 || complete !== (others.length === 0)) {
    throw new Error('File bundle completeness report does not match its contents');
  }
  return { format: FORMAT, version: VERSION, source, files: included, missing: others, complete };
}

/** All files of a board, in the order of its cards. */
function referencesOf({ cards }: PortableBoardExport) {
  const references = cards.flatMap(({ id: cardId, files }) =>
    files.map(({ id: fileId, size }) => [nameOf(cardId, fileId), { cardId, fileId, size }] as const),
  );
  if (references.length > MOST_REFERENCES) throw new Error('File bundles support at most 256 file references');
  return new Map(references);
}

const nameOf = (cardId: string, fileId: string) => `${cardId}/${fileId}`;

function isContent(data: string, size: number, hash: string): boolean {
  try {
    const bytes = fromBase64url(data);
    return bytes.length === size && toHex(sha256(bytes)) === hash;
  } catch {
    return false;
  }
}

function fieldsOf(value: unknown, names: readonly string[]): Readonly<Record<string, unknown>> {
  if (!isRecord(value) || !hasExactly(value, names)) throw new Error('Invalid file bundle fields');
  return value;
}

const isListOf = (value: unknown, most: number): value is readonly unknown[] =>
  Array.isArray(value) && value.length <= most;
