import type { AttachmentRef } from '../../../../lib/chat/attachments.ts';
import { isHexKey } from '../../../../lib/check.ts';
import { uploadEnvelopeBlob } from '../../../../lib/files/blossom.ts';
import { hasDropped } from '../../../../lib/files/blossom-request.ts';
import { MOST_GIVEN_BACK_BYTES } from '../../../../lib/files/kept-files.ts';
import { nowSeconds } from '../../../../lib/flow/clock.ts';
import type { NostrEvent, UnsignedEvent } from '../../../../lib/nostr/event.ts';
import { placeOfUpload, type UploadRecord } from '../upload-records.ts';
import type { UploadNeeds } from './upload-file.ts';

export type GiveBackNeeds = Pick<UploadNeeds, 'clock' | 'endsAt' | 'allows'> & {
  /** With the device's key that an upload record names. The present one signs in place of one that is gone. */
  sign(event: UnsignedEvent, key?: string): NostrEvent;
  readonly fetch: typeof fetch;
  readonly signal: AbortSignal;
  /** What this device has uploaded for the room. */
  uploads(): readonly UploadRecord[];
};

/** Uploads a file of this device once more when its server has dropped it, so that the others can open it again. Never rejects. */
export type GiveBack = (attachment: Pick<AttachmentRef, 'url' | 'sha256'>, envelope: Blob) => Promise<void>;

export function createGiveBack({ clock, sign, endsAt, allows, fetch, signal, uploads }: GiveBackNeeds): GiveBack {
  /** A server may call a file gone that it has, and would get it at each opening. */
  const givenBack = new Set<string>();

  return async ({ url, sha256 }, envelope) => {
    // another member can name the address of this person's file for one of their own
    const place = placeOfUpload({ url, sha256 });
    const findOwn = () => {
      if (place === null || signal.aborted || givenBack.has(url) || !allows(new URL(url).origin)) return undefined;
      return uploads().find((each) => placeOfUpload(each) === place);
    };
    if (envelope.size > MOST_GIVEN_BACK_BYTES || !findOwn()) return;
    try {
      const own = (await hasDropped(url, { fetch, signal })) && findOwn();
      if (!own) return;
      await uploadEnvelopeBlob(new URL(url).origin, envelope, sha256, {
        fetch,
        async sign(event) {
          const signed = sign(event, own.key);
          // with another key, the server could tell that a guest and an account are one person
          if (isHexKey(own.key) && signed.pubkey !== own.key) throw new Error('The key that has uploaded it is gone.');
          return signed;
        },
        now: nowSeconds(clock),
        expiresAt: endsAt ?? undefined,
        signal,
      });
      givenBack.add(url);
    } catch (error) {
      if (!signal.aborted) console.warn('A file could not be given back to its server:', error);
    }
  };
}
