import type { AttachmentRef } from '../../../../lib/chat/attachments.ts';
import { uploadEnvelopeBlob } from '../../../../lib/files/blossom.ts';
import { hasDropped } from '../../../../lib/files/blossom-request.ts';
import { MOST_GIVEN_BACK_BYTES } from '../../../../lib/files/kept-files.ts';
import { nowSeconds } from '../../../../lib/flow/clock.ts';
import { placeOfUpload, type UploadRecord } from '../upload-records.ts';
import type { UploadNeeds } from './upload-file.ts';

type GiveBackNeeds = Pick<UploadNeeds, 'clock' | 'sign' | 'endsAt' | 'allows'> & {
  readonly fetch: typeof fetch;
  readonly signal: AbortSignal;
  /** What this device has uploaded for the room. */
  uploads(): readonly Pick<UploadRecord, 'url' | 'sha256'>[];
};

/** Uploads a file of this device once more when its server has dropped it, so that the others can open it again. Never rejects. */
export type GiveBack = (attachment: Pick<AttachmentRef, 'url' | 'sha256'>, envelope: Blob) => Promise<void>;

export function createGiveBack({ clock, sign, endsAt, allows, fetch, signal, uploads }: GiveBackNeeds): GiveBack {
  /** A server may call a file gone that it has, and would get it at each opening. */
  const givenBack = new Set<string>();

  return async ({ url, sha256 }, envelope) => {
    // another member can name the address of this person's file for one of their own
    const place = placeOfUpload({ url, sha256 });
    const isOwn = () => place !== null && uploads().some((each) => placeOfUpload(each) === place);
    const mayUpload = () => !signal.aborted && !givenBack.has(url) && isOwn() && allows(new URL(url).origin);
    if (envelope.size > MOST_GIVEN_BACK_BYTES || !mayUpload()) return;
    try {
      if (!(await hasDropped(url, { fetch, signal })) || !mayUpload()) return;
      await uploadEnvelopeBlob(new URL(url).origin, envelope, sha256, {
        fetch,
        sign: async (event) => sign(event),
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
