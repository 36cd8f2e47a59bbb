type Memory = Uint8Array<ArrayBuffer>;

export type OrderedReader = {
  /**
   * Fills `memory` between the two places with what comes next. The engine takes the memory away while it writes to it,
   * so the caller goes on with what comes back.
   */
  fill(memory: Memory, start: number, end: number): Promise<Memory>;
  /** Ends the reading, also in the middle. */
  close(): void;
};

/** Readers in the middle of a read. Chromium clears away one that nothing else holds, and its read never ends. */
const busy = new Set<ReadableStreamBYOBReader>();

const CUT_SHORT = 'The file ended before it was read whole.';

/** Reads a file from front to back into memory that is used again and again: new memory costs more than the reading. */
export function readInOrder(file: Blob): OrderedReader {
  const reader = byteReaderOf(file);
  if (!reader) return readInSlices(file);
  return {
    async fill(memory, start, end) {
      let filled = memory;
      busy.add(reader);
      try {
        for (let at = start; at < end; ) {
          const { value, done } = await reader.read(new Uint8Array(filled.buffer, at, end - at));
          if (done || !value) throw new Error(CUT_SHORT);
          filled = new Uint8Array(value.buffer);
          at += value.length;
        }
      } finally {
        busy.delete(reader);
      }
      return filled;
    },
    close: () => void reader.cancel().catch(() => {}),
  };
}

/** Null in WebKit, which reads no file into given memory. */
function byteReaderOf(file: Blob): ReadableStreamBYOBReader | null {
  try {
    return file.stream().getReader({ mode: 'byob' });
  } catch {
    return null;
  }
}

/** Each piece takes new memory, which is the price of engines without the other way. */
function readInSlices(file: Blob): OrderedReader {
  let next = 0;
  return {
    async fill(memory, start, end) {
      const piece = new Uint8Array(await file.slice(next, next + end - start).arrayBuffer());
      if (piece.length < end - start) throw new Error(CUT_SHORT);
      memory.set(piece, start);
      next += piece.length;
      return memory;
    },
    close() {},
  };
}
