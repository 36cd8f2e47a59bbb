import { isRecord } from '../check.ts';
import { toBase64, toHex } from '../crypto/bytes.ts';
import { sha256 } from '../crypto/hash.ts';
import { parseJson } from '../parse-json.ts';
import type { StillImage } from '../room/wire/roster-profile.ts';
import { fromBase64 } from './base64.ts';
import { checkPng, stripPng } from './png-image.ts';
import { checkWebp, stripWebp } from './webp-image.ts';

/** A change of the room's logo. It travels on the control channel, with the picture beside it. */
export type LogoOperation = {
  readonly op: 'logo';
  readonly id: string;
  /** Milliseconds. */
  readonly at: number;
  /** The hash of the picture. Null removes the logo. */
  readonly sha256: string | null;
  /** Repeats an earlier change for members who came later. */
  readonly carried?: true;
};

export const CONTROL_CHANNEL = 'control';

const MOST_BYTES = 16_384;
const LONGEST_DATA = 21_848;
const MOST_CANVAS_BYTES = 524_288;
const LARGEST_SIDE = 256;
const RECORD_KEYS = ['v', 'mime', 'width', 'height', 'data', 'sha256'];

const FORMATS = {
  'image/png': { check: checkPng, strip: stripPng },
  'image/webp': { check: checkWebp, strip: stripWebp },
} as const;

/** The picture, when its bytes match the record and contain nothing but the picture. Photos of people follow the same rule. */
export function parseLogoRecord(value: unknown): StillImage | null {
  if (!isRecord(value) || Object.keys(value).length !== RECORD_KEYS.length) return null;
  const { v, mime, width, height, data, sha256: hash } = value;
  if (v !== 1 || !isFormat(mime) || typeof data !== 'string' || data.length > LONGEST_DATA) return null;
  const bytes = fromBase64(data);
  const record = bytes && recordOf(bytes, mime);
  return record && record.sha256 === hash && record.width === width && record.height === height ? record : null;
}

/** Throws the sentence for the person. */
export function makeLogoRecord(bytes: Uint8Array, mime: string): StillImage {
  if (bytes.length === 0 || bytes.length > MOST_BYTES) throw new Error('Logo image exceeds the 16 KiB limit');
  const record = isFormat(mime) ? recordOf(bytes, mime) : null;
  if (!record) throw new Error('Use a small square PNG or WebP logo without animation or embedded metadata');
  return record;
}

/** Removes the extra data that engines write into images from a canvas. */
export function canonicalLogoImage(bytes: Uint8Array, mime: string): StillImage {
  const stripped = isFormat(mime) && bytes.length <= MOST_CANVAS_BYTES ? FORMATS[mime].strip(bytes) : null;
  if (!stripped) throw new Error('Invalid canvas logo encoding');
  return makeLogoRecord(stripped, mime);
}

export const logoDataUrl = ({ mime, data }: StillImage): string => `data:${mime};base64,${data}`;

export function readLogoOperation(value: unknown): LogoOperation | null {
  if (!isRecord(value) || value.op !== 'logo') return null;
  const { id, at, sha256: hash, carried } = value;
  if (Object.keys(value).length !== ('carried' in value ? 5 : 4) || ('carried' in value && carried !== true))
    return null;
  if (typeof id !== 'string' || !/^[0-9a-f]{32}$/.test(id) || !Number.isSafeInteger(at) || Number(at) <= 0) return null;
  if (hash !== null && !(typeof hash === 'string' && /^[0-9a-f]{64}$/.test(hash))) return null;
  return { op: 'logo', id, at: Number(at), sha256: hash, ...(carried === true && { carried }) };
}

/** The logo of a message. Null removes the logo. Undefined when text and picture contradict each other. */
export function logoOfMessage(text: string, logo: unknown, channel: string | undefined): StillImage | null | undefined {
  const operation = channel === CONTROL_CHANNEL ? readLogoOperation(parseJson(text)) : null;
  if (!operation) return undefined;
  const image = logo === null ? null : parseLogoRecord(logo);
  if (logo !== null && !image) return undefined;
  return operation.sha256 === (image?.sha256 ?? null) ? image : undefined;
}

function recordOf(bytes: Uint8Array, mime: keyof typeof FORMATS): StillImage | null {
  const [width, height] = (bytes.length <= MOST_BYTES && FORMATS[mime].check(bytes)) || [0, 0];
  if (width !== height || width < 1 || width > LARGEST_SIDE) return null;
  return { v: 1, mime, width, height, data: toBase64(bytes), sha256: toHex(sha256(bytes)) };
}

const isFormat = (mime: unknown): mime is keyof typeof FORMATS => mime === 'image/png' || mime === 'image/webp';
