/** How one side writes byte arrays as text. */
export type BytesAsText = { write(bytes: Uint8Array): string; read(text: string): Uint8Array };

const BYTES = '$bytes';

/** JSON in which byte arrays survive, as `{"$bytes":"<base64>"}`. Both ends of the pipe use it. */
export function createJson(bytes: BytesAsText) {
  const pack = (_key: string, part: unknown) =>
    ArrayBuffer.isView(part)
      ? { [BYTES]: bytes.write(new Uint8Array(part.buffer, part.byteOffset, part.byteLength)) }
      : part;
  const unpack = (_key: string, part: unknown) => {
    const text = (part as { [BYTES]?: unknown } | null)?.[BYTES];
    return typeof text === 'string' ? bytes.read(text) : part;
  };
  return {
    write: (value: unknown): string => JSON.stringify(value, pack),
    read: (text: string): unknown => JSON.parse(text, text.includes(BYTES) ? unpack : undefined),
  };
}
