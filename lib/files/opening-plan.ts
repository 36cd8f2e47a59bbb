import { GCM_TAG_BYTES } from '../crypto/aes-gcm.ts';
import { ENVELOPE_RECORD_BYTES, type EnvelopeHeader, paddedEnvelopeLength } from './envelope-format.ts';
import { type EnvelopeMetadata, parseEnvelopeMetadata } from './envelope-metadata.ts';

export type OpeningPlan = {
  /** The file's own bytes in an opened record. Records come in their order; the first one may throw. */
  filePart<Memory extends Uint8Array>(record: Memory, index: number): Memory;
  /** Known once the first record has been opened. */
  metadata(): EnvelopeMetadata;
};

export function planOpening(header: EnvelopeHeader, envelopeLength: number): OpeningPlan {
  const plainLength = envelopeLength - header.bytes.length - header.recordCount * GCM_TAG_BYTES;
  let first: ReturnType<typeof parseEnvelopeMetadata> | null = null;
  const known = () => {
    if (!first) throw new Error('The first record has not been opened.');
    return first;
  };

  return {
    filePart(record, index) {
      if (index === 0) {
        first = parseEnvelopeMetadata(record);
        // also says that the file lies whole in the records
        if (paddedEnvelopeLength(first.prefixLength + first.metadata.size) !== plainLength) {
          throw new Error('The encrypted envelope padding is invalid.');
        }
      }
      const { prefixLength, metadata } = known();
      const within = (offset: number) => Math.min(Math.max(offset - index * ENVELOPE_RECORD_BYTES, 0), record.length);
      return record.subarray(within(prefixLength), within(prefixLength + metadata.size)) as typeof record;
    },
    metadata: () => known().metadata,
  };
}

/** A damaged record and a wrong key look the same. */
export const wrongKey = () => new Error('The recovery key is wrong or the encrypted envelope was modified.');
