import type { AttachmentRef } from '../../../../lib/chat/attachments.ts';
import { uploadEnvelopeBlob } from '../../../../lib/files/blossom.ts';
import { discard, serverRequest } from '../../../../lib/files/blossom-request.ts';
import { MOST_GIVEN_BACK_BYTES } from '../../../../lib/files/kept-files.ts';
import { nowSeconds } from '../../../../lib/flow/clock.ts';
import type { UploadNeeds } from './upload-file.ts';

type GiveBackNeeds = Pick<UploadNeeds, 'clock' | 'sign' | 'endsAt' | 'allows'> & {
  readonly fetch: typeof fetch;
  readonly signal: AbortSignal;
  /** Whether this device has uploaded the file for the room. */
  isOwn(url: string): boolean;
};

/** Uploads a file of this device once more when its server has dropped it, so that the others can open it again. Never rejects. */
export type GiveBack = (attachment: Pick<AttachmentRef, 'url' | 'sha256'>, envelope: Blob) => Promise<void>;

const GONE = [404, 410];

export const createGiveBack =
  ({ clock, sign, endsAt, allows, fetch, signal, isOwn }: GiveBackNeeds): GiveBack =>
  async ({ url, sha256 }, envelope) => {
    const mayUpload = () => !signal.aborted && isOwn(url) && allows(new URL(url).origin);
    if (envelope.size > MOST_GIVEN_BACK_BYTES || !mayUpload()) return;
    try {
      const answer = await fetch(url, { ...serverRequest(signal), method: 'HEAD' });
      discard(answer);
      if (!GONE.includes(answer.status) || !mayUpload()) return;
      await uploadEnvelopeBlob(new URL(url).origin, envelope, sha256, {
        fetch,
        sign: async (event) => sign(event),
        now: nowSeconds(clock),
        expiresAt: endsAt ?? undefined,
        signal,
      });
    } catch (error) {
      if (!signal.aborted) console.warn('A file could not be given back to its server:', error);
    }
  };
