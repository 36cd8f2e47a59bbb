import { GCM_TAG_BYTES, openAesGcm, sealAesGcm } from '../crypto/aes-gcm.ts';
import { concatBytes, toHex, wipe } from '../crypto/bytes.ts';
import { sha256 } from '../crypto/hash.ts';
import {
  deriveRecordKey,
  ENVELOPE_RECORD_BYTES,
  parseEnvelopeHeader,
  recordSeal,
  SEALED_RECORD_BYTES,
} from './envelope-format.ts';
import { planOpening, wrongKey } from './opening-plan.ts';
import { type FileAbout, planSealing, readFileKey, type SealOptions } from './sealing-plan.ts';

export type SealedFile<Envelope> = FileAbout & {
  readonly envelope: Envelope;
  /** Of the envelope. */
  readonly sha256: string;
  /** Opens the file. In hex. */
  readonly key: string;
  /** Of the file. */
  readonly size: number;
};

export type OpenedFile<Source> = FileAbout & { readonly size: number; readonly source: Source };

/**
 * Seals a small document at once. The page stands still meanwhile, a second for some 50 MB: files go through
 * `sealEnvelopeStream`.
 */
export function sealEnvelope(
  file: Uint8Array,
  given: FileAbout,
  options: SealOptions = {},
): SealedFile<Uint8Array<ArrayBuffer>> {
  const plan = planSealing(file.length, given, options);
  const { header, about, key, size } = plan;
  const memory = new Uint8Array(ENVELOPE_RECORD_BYTES);
  const envelope = new Uint8Array(header.bytes.length + header.recordCount * SEALED_RECORD_BYTES);
  envelope.set(header.bytes);
  let end = header.bytes.length;
  for (let index = 0; index < header.recordCount; index++) {
    const layout = plan.layOut(index, memory);
    memory.set(file.subarray(layout.fileOffset, layout.fileOffset + layout.end - layout.start), layout.start);
    const { nonce, context } = recordSeal(header, index);
    envelope.set(sealAesGcm(memory.subarray(0, layout.length), plan.recordKey, nonce, context), end);
    end += layout.length + GCM_TAG_BYTES;
  }
  wipe(memory);
  wipe(plan.recordKey);
  const whole = envelope.slice(0, end);
  return { ...about, envelope: whole, sha256: toHex(sha256(whole)), key, size };
}

export function openEnvelope(envelope: Uint8Array, key: string): OpenedFile<Uint8Array<ArrayBuffer>> {
  const fileKey = readFileKey(key);
  const header = parseEnvelopeHeader(envelope, envelope.length);
  const recordKey = deriveRecordKey(fileKey, header);
  const plan = planOpening(header, envelope.length);
  const parts: Uint8Array[] = [];
  try {
    for (let index = 0; index < header.recordCount; index++) {
      const begin = header.bytes.length + index * SEALED_RECORD_BYTES;
      const sealed = envelope.subarray(begin, begin + SEALED_RECORD_BYTES);
      const { nonce, context } = recordSeal(header, index);
      parts.push(plan.filePart(open(sealed, recordKey, nonce, context), index));
    }
    const { name, type, size } = plan.metadata();
    return { name, type, size, source: concatBytes(...parts) };
  } finally {
    for (const secret of [fileKey, recordKey, ...parts]) wipe(secret);
  }
}

function open(...terms: Parameters<typeof openAesGcm>): Uint8Array {
  try {
    return openAesGcm(...terms);
  } catch {
    throw wrongKey();
  }
}
