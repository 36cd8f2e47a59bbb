/** Reads a frame of NIP-01. Null for anything else. */
export function readFrame(data: unknown): readonly unknown[] | null {
  if (typeof data !== 'string') return null;
  try {
    const frame: unknown = JSON.parse(data);
    return Array.isArray(frame) ? frame : null;
  } catch {
    return null;
  }
}
