import { isRecord, readHexKey } from '../check.ts';

/** An encrypted file, and the key that opens it. */
export type AttachmentRef = {
  readonly url: string;
  /** The hash of the encrypted file. */
  readonly sha256: string;
  readonly key: string;
  /** The id of the event that describes the file. */
  readonly event?: string | undefined;
  readonly name?: string | undefined;
  readonly type?: string | undefined;
  readonly size?: number | undefined;
};

/** A sticker or GIF from the program's own catalogue. */
export type ArtworkRef = {
  readonly pack: string;
  readonly id: string;
  readonly kind: 'sticker' | 'gif';
  readonly sha256: string;
  readonly label: string;
};

/** The limit for files, and the same for stickers and GIFs. */
export const MAX_ATTACHMENTS = 4;

const MAX_URL_LENGTH = 2048;
const MAX_TYPE_LENGTH = 128;
/** Labels have the same limit. In code points. */
const MAX_FILE_NAME_LENGTH = 255;
const MAX_LABEL_LENGTH = 80;
const MEDIA_TYPE = /^[\w.+-]+\/[\w.+-]+$/;
const CATALOGUE_NAME = /^[a-z0-9][a-z0-9_-]{0,63}$/;
/** A file on one of the group's own computers, named by its hash. */
const PRIVATE_STORE_URL = /^tvt:\/\/[a-z2-7]{51}[aq]\/([0-9a-f]{64})$/;

export function parseAttachmentRef(value: unknown): AttachmentRef | null {
  if (!isRecord(value)) return null;
  const { url, name, type, size } = value;
  const sha256 = readHexKey(value.sha256);
  const key = readHexKey(value.key);
  const event = value.event === undefined ? undefined : readHexKey(value.event);
  if (!sha256 || !key || event === null || !isFileUrl(url, sha256)) return null;
  return {
    url,
    sha256,
    key,
    event,
    name: tidyText(name, MAX_FILE_NAME_LENGTH) || undefined,
    type:
      typeof type === 'string' && type.length <= MAX_TYPE_LENGTH && MEDIA_TYPE.test(type)
        ? type.toLowerCase()
        : undefined,
    size: Number.isSafeInteger(size) && Number(size) >= 0 ? Number(size) : undefined,
  };
}

export function parseArtworkRef(value: unknown): ArtworkRef | null {
  if (!isRecord(value)) return null;
  const { pack, id, kind } = value;
  const sha256 = readHexKey(value.sha256);
  if (!isCatalogueName(pack) || !isCatalogueName(id) || !sha256 || (kind !== 'sticker' && kind !== 'gif')) return null;
  return { pack, id, kind, sha256, label: tidyText(value.label, MAX_LABEL_LENGTH) || id };
}

const isCatalogueName = (value: unknown): value is string => typeof value === 'string' && CATALOGUE_NAME.test(value);

function isFileUrl(url: unknown, sha256: string): url is string {
  if (typeof url !== 'string' || url.length > MAX_URL_LENGTH) return false;
  return PRIVATE_STORE_URL.exec(url)?.[1] === sha256 || (URL.canParse(url) && new URL(url).protocol === 'https:');
}

/** One line without control characters, cut to this length in code points. */
function tidyText(value: unknown, length: number): string {
  if (typeof value !== 'string') return '';
  const text = value
    .replace(/\s+/gu, ' ')
    .replace(/\p{Cc}/gu, '')
    .replace(/\s+/gu, ' ')
    .trim();
  return [...text].slice(0, length).join('').trim();
}
