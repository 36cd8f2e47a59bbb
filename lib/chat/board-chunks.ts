import { isRecord, isWholeNumber } from '../check.ts';
import { concatBytes, toBase64 } from '../crypto/bytes.ts';
import { fromBase64 } from './base64.ts';

/** One piece of a change of a board. Such a change is larger than a message may be, so it travels in several. */
export type BoardChunk = {
  readonly v: 1;
  readonly kind: 'update' | 'snapshot';
  /** The same 32 hex digits for all pieces of one change. */
  readonly blob: string;
  readonly index: number;
  readonly count: number;
  /** Base64. */
  readonly data: string;
};

export type BoardBlob = { readonly kind: BoardChunk['kind']; readonly bytes: Uint8Array };

/** Joins the pieces of changes, in whatever order and however often they arrive. */
export type BoardChunkAssembler = {
  /** Returns the whole change when this was its last missing piece. */
  add(sender: string, chunk: BoardChunk): BoardBlob | null;
  clear(): void;
};

export const BOARD_CHANNEL = 'board';

const MOST_CHUNKS = 96;
const CHUNK_BYTES = 22_528;
const LONGEST_DATA = 30_040;
const KEYS = ['v', 'kind', 'blob', 'index', 'count', 'data'];
const BLOB_ID = /^[0-9a-f]{32}$/;

/** Any member can begin changes and never finish them. */
const MOST_BLOBS_HELD = 32;
const MOST_BYTES_HELD = 8 * 1024 * 1024;

export function readBoardChunk(value: unknown): BoardChunk | null {
  if (!isRecord(value) || Object.keys(value).length !== KEYS.length || !KEYS.every((key) => key in value)) return null;
  const { v, kind, blob, index, count, data } = value;
  if (v !== 1 || (kind !== 'update' && kind !== 'snapshot')) return null;
  if (typeof blob !== 'string' || !BLOB_ID.test(blob)) return null;
  if (!isWholeNumber(count) || count < 1 || count > MOST_CHUNKS || !isWholeNumber(index) || index < 0 || index >= count)
    return null;
  if (typeof data !== 'string' || !data || data.length > LONGEST_DATA || !fromBase64(data)) return null;
  return { v, kind, blob, index, count, data };
}

/** `blobId` is new for each change. */
export function splitBoardBlob(kind: BoardChunk['kind'], bytes: Uint8Array, blobId: string): readonly BoardChunk[] {
  if (!BLOB_ID.test(blobId)) throw new Error('Invalid board blob id');
  if (bytes.length === 0) throw new Error('An empty board change carries nothing');
  const count = Math.ceil(bytes.length / CHUNK_BYTES);
  if (count > MOST_CHUNKS) throw new Error('This board is too large to share in one piece');
  return Array.from({ length: count }, (_, index) => {
    const piece = bytes.subarray(index * CHUNK_BYTES, (index + 1) * CHUNK_BYTES);
    return { v: 1, kind, blob: blobId, index, count, data: toBase64(piece) };
  });
}

type Held = Pick<BoardChunk, 'kind' | 'count'> & {
  readonly sender: string;
  readonly pieces: Map<number, Uint8Array>;
};

const bytesOf = ({ pieces }: Held) => [...pieces.values()].reduce((sum, { length }) => sum + length, 0);

export function createBoardChunkAssembler(): BoardChunkAssembler {
  /** The oldest first. */
  const blobs = new Map<string, Held>();

  function isFull(): boolean {
    const bytes = [...blobs.values()].reduce((sum, held) => sum + bytesOf(held), 0);
    return blobs.size > MOST_BLOBS_HELD || bytes > MOST_BYTES_HELD;
  }

  /** The sender who takes up most memory loses their oldest change. So a flood of pieces displaces only itself. */
  function trim(): void {
    while (isFull()) {
      const loads = new Map<string, number>();
      for (const held of blobs.values()) {
        const load = 1 / MOST_BLOBS_HELD + bytesOf(held) / MOST_BYTES_HELD;
        loads.set(held.sender, (loads.get(held.sender) ?? 0) + load);
      }
      const most = Math.max(...loads.values());
      const [oldest = ''] = [...blobs].find(([, { sender }]) => loads.get(sender) === most) ?? [];
      blobs.delete(oldest);
    }
  }

  return {
    add(sender, { kind, blob, index, count, data }) {
      const piece = fromBase64(data);
      if (!piece?.length || piece.length > CHUNK_BYTES) return null;
      if (count === 1) return { kind, bytes: piece };

      const key = `${sender}:${blob}`;
      const held = blobs.get(key) ?? { sender, kind, count, pieces: new Map() };
      if (held.kind !== kind || held.count !== count) {
        blobs.delete(key);
        return null;
      }
      blobs.set(key, held);
      if (!held.pieces.has(index)) held.pieces.set(index, piece);
      if (held.pieces.size < count) {
        trim();
        return null;
      }
      blobs.delete(key);
      const inOrder = [...held.pieces].sort(([a], [b]) => a - b).map(([, bytes]) => bytes);
      return { kind, bytes: concatBytes(...inOrder) };
    },
    clear: () => blobs.clear(),
  };
}
