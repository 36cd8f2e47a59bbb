import { types } from 'node:util';
import { isRecord } from '../../lib/check.ts';
import type { AttachmentKind, AttachmentMetadata } from '../../lib/desktop-bridge.ts';

/** Bytes `start` to `end`, both included. */
export type ByteSpan = { readonly start: number; readonly end: number };

export const MAX_ATTACHMENT_BYTES = 256 * 1024 * 1024;
export const MAX_ATTACHMENT_CHUNK_BYTES = 1024 * 1024;
export const MAX_ATTACHMENT_CHUNKS = 4096;

const LONGEST_NAME = 255;

/** The types that the viewer can show. It shows no documents. */
const TYPES_BY_KIND: ReadonlyMap<unknown, readonly string[]> = new Map<AttachmentKind, readonly string[]>([
  [
    'image',
    [
      'image/avif',
      'image/bmp',
      'image/gif',
      'image/heic',
      'image/jpeg',
      'image/png',
      'image/svg+xml',
      'image/webp',
      'image/x-icon',
    ],
  ],
  ['audio', ['audio/aac', 'audio/flac', 'audio/mp4', 'audio/mpeg', 'audio/ogg', 'audio/wav', 'audio/webm']],
  ['video', ['video/mp4', 'video/ogg', 'video/quicktime', 'video/webm']],
]);

type Chunk = { readonly start: number; readonly bytes: Uint8Array };

/** One decrypted attachment in memory: filled chunk by chunk, then read in spans until it is invalidated. */
export class AttachmentStream {
  #active = true;
  #complete = false;
  #chunks: Chunk[] = [];
  #settle: (complete: boolean) => void = () => {};
  readonly #settled = new Promise<boolean>((resolve) => {
    this.#settle = resolve;
  });

  constructor(
    readonly id: string,
    readonly metadata: AttachmentMetadata,
  ) {}

  get active(): boolean {
    return this.#active;
  }

  get complete(): boolean {
    return this.#complete;
  }

  /** How many bytes it holds. */
  get received(): number {
    const last = this.#chunks.at(-1);
    return last ? last.start + last.bytes.length : 0;
  }

  /** False when the chunk was not taken. Anything but a write after the end has then ended the stream for good. */
  write(chunk: unknown, finish: unknown): boolean {
    if (!this.#active || this.#complete) return false;
    const bytes = normaliseAttachmentChunk(chunk);
    if (!bytes || typeof finish !== 'boolean' || !this.#fits(bytes, finish)) {
      this.invalidate();
      return false;
    }
    if (bytes.length > 0) this.#chunks.push({ start: this.received, bytes });
    if (finish) {
      this.#complete = true;
      this.#settle(true);
    }
    return true;
  }

  /** Resolves to true once every byte is here, to false when the stream ended before. */
  ready(): Promise<boolean> {
    return this.#settled;
  }

  /** Views of the bytes `start` to `end`, both included, in their order. */
  range(start: number, end: number): readonly Uint8Array[] | null {
    const inside = Number.isInteger(start) && Number.isInteger(end) && 0 <= start && start <= end;
    if (!this.#active || !this.#complete || !inside || end >= this.metadata.size) return null;
    return this.#chunks
      .filter((chunk) => chunk.start <= end && chunk.start + chunk.bytes.length > start)
      .map((chunk) => chunk.bytes.subarray(Math.max(0, start - chunk.start), end + 1 - chunk.start));
  }

  invalidate(): void {
    this.#active = false;
    this.#complete = false;
    this.#chunks = [];
    this.#settle(false);
  }

  #fits(bytes: Uint8Array, finish: boolean): boolean {
    if (bytes.length === 0 && !finish) return false;
    if (bytes.length > 0 && this.#chunks.length === MAX_ATTACHMENT_CHUNKS) return false;
    const total = this.received + bytes.length;
    return finish ? total === this.metadata.size : total <= this.metadata.size;
  }
}

export function validateAttachmentMetadata(metadata: unknown): AttachmentMetadata | null {
  if (!isRecord(metadata)) return null;
  const { name, type, kind, size } = metadata;
  if (typeof name !== 'string' || name.length === 0 || name.length > LONGEST_NAME || hasControls(name)) return null;
  if (typeof type !== 'string' || !TYPES_BY_KIND.get(kind)?.includes(type)) return null;
  if (!Number.isInteger(size) || (size as number) < 1 || (size as number) > MAX_ATTACHMENT_BYTES) return null;
  return { name, type, kind: kind as AttachmentKind, size: size as number };
}

/** Copies the chunk, so that the page that wrote it cannot change it any more. */
export function normaliseAttachmentChunk(chunk: unknown): Uint8Array | null {
  if (!types.isUint8Array(chunk) && !types.isArrayBuffer(chunk)) return null;
  if (chunk.byteLength > MAX_ATTACHMENT_CHUNK_BYTES) return null;
  return new Uint8Array(types.isUint8Array(chunk) ? chunk : chunk.slice(0));
}

/** The part of `size` bytes that a `Range` header asks for, or all without one. Null when it cannot be satisfied. */
export function parseAttachmentRange(header: string | undefined, size: number): ByteSpan | null {
  if (!Number.isSafeInteger(size) || size < 1) return null;
  if (header === undefined) return { start: 0, end: size - 1 };
  const [, first = '', last = ''] = /^bytes=(\d*)-(\d*)$/.exec(header) ?? [];
  if (first === '') {
    const count = Number(last);
    return Number.isSafeInteger(count) && count >= 1 ? { start: Math.max(0, size - count), end: size - 1 } : null;
  }
  const start = Number(first);
  const end = last === '' ? size - 1 : Number(last);
  if (!Number.isSafeInteger(start) || !Number.isSafeInteger(end) || start >= size || end < start) return null;
  return { start, end: Math.min(end, size - 1) };
}

const hasControls = (text: string) => [...text].some((character) => character < ' ' || character === '\u007f');
