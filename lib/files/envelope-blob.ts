import { startAesGcm } from '../crypto/aes-gcm.ts';
import { toHex, wipe } from '../crypto/bytes.ts';
import { startSha256 } from '../crypto/sha256-stream.ts';
import type { OpenedFile, SealedFile } from './envelope.ts';
import {
  deriveRecordKey,
  ENVELOPE_HEADER_BYTES,
  ENVELOPE_RECORD_BYTES,
  parseEnvelopeHeader,
  recordSeal,
  SEALED_RECORD_BYTES,
} from './envelope-format.ts';
import { planOpening, wrongKey } from './opening-plan.ts';
import { readInOrder } from './read-in-order.ts';
import { type FileAbout, planSealing, readFileKey, type SealOptions } from './sealing-plan.ts';
import { createMemorySpool, type UploadSpool } from './upload-spool.ts';

export type Progress = {
  readonly signal?: AbortSignal | undefined;
  /** The bytes of the file that are done. */
  readonly onProgress?: ((bytes: number) => void) | undefined;
};

export type StreamSealOptions = SealOptions &
  Progress & {
    /** Where a large envelope goes while it grows. Without a spool the engine keeps it. */
    readonly createSpool: () => Promise<UploadSpool | null>;
  };

/** The envelope lies on disk until its upload is over. Then the caller disposes of it, in every case. */
export type SpooledFile = SealedFile<Blob> & { dispose(): Promise<void> };

/** Seals a file of any size without ever holding it whole. When it fails or is aborted, nothing is left on disk. */
export async function sealEnvelopeStream(
  file: Blob,
  given: FileAbout,
  options: StreamSealOptions,
): Promise<SpooledFile> {
  const { signal, onProgress } = options;
  signal?.throwIfAborted();
  const { about, header, key, layOut, recordKey, size } = planSealing(file.size, given, options);
  const aes = await startAesGcm(recordKey).finally(() => wipe(recordKey));
  const reader = readInOrder(file);
  const spool = (await options.createSpool()) ?? createMemorySpool();
  const read = (index: number, memory: Uint8Array<ArrayBuffer>) => {
    const { length, start, end } = layOut(index, memory);
    const filled = reader.fill(memory, start, end).then((memory) => ({ length, memory }));
    // a failure is met when its turn comes
    filled.catch(() => {});
    return filled;
  };
  const keep = async (sealing: Promise<Uint8Array<ArrayBuffer>>, count: number) => {
    await spool.write(await sealing);
    onProgress?.(Math.min(size, count * ENVELOPE_RECORD_BYTES));
  };
  let reading = read(0, new Uint8Array(ENVELOPE_RECORD_BYTES));
  let before: Promise<Uint8Array<ArrayBuffer>> | null = null;

  try {
    await spool.write(header.bytes.slice());
    // the engine seals one record and reads the next one while the spool takes the one before
    for (let index = 0; index < header.recordCount; index++) {
      signal?.throwIfAborted();
      const { length, memory } = await reading;
      const { nonce, context } = recordSeal(header, index);
      const sealing = aes.seal(memory.subarray(0, length), nonce, context);
      if (index + 1 < header.recordCount) reading = read(index + 1, memory);
      if (before) await keep(before, index);
      before = sealing;
    }
    if (before) await keep(before, header.recordCount);
    const { blob, sha256, dispose } = await spool.finish();
    return { ...about, envelope: blob, sha256, key, size, dispose };
  } catch (error) {
    await spool.discard();
    throw error;
  } finally {
    reader.close();
    void reading.then(
      ({ memory }) => wipe(memory),
      () => {},
    );
  }
}

/** Opens an envelope of any size, record by record. */
export async function openEnvelopeBlob(
  envelope: Blob,
  key: string,
  { signal, onProgress }: Progress = {},
): Promise<OpenedFile<Blob> & { readonly envelope: Blob }> {
  signal?.throwIfAborted();
  const fileKey = readFileKey(key);
  const start = new Uint8Array(await envelope.slice(0, ENVELOPE_HEADER_BYTES).arrayBuffer());
  const header = parseEnvelopeHeader(start, envelope.size);
  const recordKey = deriveRecordKey(fileKey, header);
  wipe(fileKey);
  const aes = await startAesGcm(recordKey).finally(() => wipe(recordKey));
  const { filePart, metadata } = planOpening(header, envelope.size);
  const reader = readInOrder(envelope.slice(header.bytes.length));
  const parts: Blob[] = [];
  let memory = new Uint8Array(SEALED_RECORD_BYTES);
  let done = 0;

  try {
    for (let index = 0; index < header.recordCount; index++) {
      signal?.throwIfAborted();
      const left = envelope.size - header.bytes.length - index * SEALED_RECORD_BYTES;
      const length = Math.min(SEALED_RECORD_BYTES, left);
      memory = await reader.fill(memory, 0, length);
      const { nonce, context } = recordSeal(header, index);
      const record = await aes.open(memory.subarray(0, length), nonce, context).catch(() => Promise.reject(wrongKey()));
      const part = filePart(record, index);
      parts.push(new Blob([part]));
      done += part.length;
      wipe(record);
      onProgress?.(done);
    }
  } finally {
    reader.close();
  }
  const { name, type, size } = metadata();
  return { name, type, size, source: new Blob(parts, { type }), envelope };
}

/** In lower-case hex, read as a stream. */
export async function blobSha256Hex(blob: Blob): Promise<string> {
  const reader = readInOrder(blob);
  const hash = startSha256();
  let memory = new Uint8Array(ENVELOPE_RECORD_BYTES);
  for (let at = 0; at < blob.size; at += memory.length) {
    const length = Math.min(memory.length, blob.size - at);
    memory = await reader.fill(memory, 0, length);
    hash.update(memory.subarray(0, length));
  }
  reader.close();
  return toHex(hash.digest());
}
