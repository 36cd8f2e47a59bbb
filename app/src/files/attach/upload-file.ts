import type { AttachmentRef } from '../../../../lib/chat/attachments.ts';
import { uploadEnvelopeBlob } from '../../../../lib/files/blossom.ts';
import { serverHost } from '../../../../lib/files/blossom-address.ts';
import { type SpooledFile, sealEnvelopeStream } from '../../../../lib/files/envelope-blob.ts';
import { fileMetadataEvent } from '../../../../lib/files/file-metadata-event.ts';
import type { UploadSpool } from '../../../../lib/files/upload-spool.ts';
import { type Clock, nowSeconds, type Seconds } from '../../../../lib/flow/clock.ts';
import type { NostrEvent, UnsignedEvent } from '../../../../lib/nostr/event.ts';
import { UPLOADS_OFF_TEXT } from '../storage-plan.ts';

export type UploadProgress = {
  /** What is being done, in the person's words. */
  readonly step: string;
  /** How much of this step is done, from 0 to 1; null where it is unknown. */
  readonly done: number | null;
};

export type SealNeeds = {
  /** Takes from a file what it tells about its sender. */
  clean(file: File, signal: AbortSignal): Promise<File>;
  createSpool(): Promise<UploadSpool | null>;
  /** Gives a `fetch` that tells how many bytes are out. */
  fetchWithProgress(onSent: (bytes: number) => void): typeof fetch;
};

export type UploadNeeds = SealNeeds & {
  readonly clock: Clock;
  /** Signs with this device's key for the room. */
  sign(event: UnsignedEvent): NostrEvent;
  /** Publishes on the relays of the room. Null where these are not to hear of files. */
  readonly publish: ((event: NostrEvent) => Promise<unknown>) | null;
  /** Null for a room without an end. */
  readonly endsAt: Seconds | null;
  /** Whether the person still sends files to this server. */
  allows(origin: string): boolean;
  /** Keeps a copy on this device. Never rejects. */
  keep(sha256: string, envelope: Blob): Promise<void>;
  /** So that the file can be deleted from its server one day. */
  remember(upload: { readonly url: string; readonly sha256: string }): void;
};

export type UploadOrder = {
  readonly signal: AbortSignal;
  onProgress(progress: UploadProgress): void;
};

type SendToServer = (file: File, order: UploadOrder & { readonly origin: string }) => Promise<AttachmentRef>;

export const progressOf =
  ({ onProgress }: Pick<UploadOrder, 'onProgress'>, step: string, size: number) =>
  (bytes: number): void =>
    onProgress({ step, done: Math.min(1, bytes / size) });

/** What every file goes through before it leaves this device. The caller disposes of the envelope. */
export async function sealFile(needs: SealNeeds, file: File, order: UploadOrder): Promise<SpooledFile> {
  const { signal } = order;
  order.onProgress({ step: 'Removing file metadata on this device', done: null });
  const clean = await needs.clean(file, signal);
  const onProgress = progressOf(order, 'Encrypting', clean.size);
  return sealEnvelopeStream(clean, clean, { signal, createSpool: needs.createSpool, onProgress });
}

/** Brings one file to its server: cleaned, sealed, uploaded, announced. What is given back opens it. */
export function createUpload(needs: UploadNeeds): SendToServer {
  const { clock, endsAt, sign } = needs;

  return async function uploadFile(file, { origin, ...order }) {
    const { signal, onProgress } = order;
    const sealed = await sealFile(needs, file, order);
    try {
      const upload = await send(sealed);
      needs.remember(upload);
      signal.throwIfAborted();
      const { name, type, sha256, key } = sealed;
      const [event] = await Promise.all([announce(upload), needs.keep(sha256, sealed.envelope)]);
      return { url: upload.url, sha256, key, name, type, size: sealed.envelope.size, ...(event && { event }) };
    } finally {
      await sealed.dispose();
    }

    async function send({ envelope, sha256 }: SpooledFile) {
      signal.throwIfAborted();
      if (!needs.allows(origin)) throw new Error(UPLOADS_OFF_TEXT);
      const step = `Uploading to ${serverHost(origin)}`;
      onProgress({ step, done: null });
      return uploadEnvelopeBlob(origin, envelope, sha256, {
        fetch: needs.fetchWithProgress(progressOf(order, step, envelope.size)),
        sign: async (event) => sign(event),
        now: nowSeconds(clock),
        expiresAt: endsAt ?? undefined,
        signal,
      }).catch((error) => {
        // after the person has stopped the upload, the server may have the file all the same
        if (!error.status) needs.remember({ url: `${origin}/${sha256}`, sha256 });
        throw error;
      });
    }

    /** Gives the id of the file's event. Recipients of the message open the file without it, too. */
    async function announce(upload: { url: string; sha256: string; size: number }): Promise<string | null> {
      if (!needs.publish) return null;
      onProgress({ step: 'Announcing', done: null });
      const event = fileMetadataEvent(upload, nowSeconds(clock));
      const tags = endsAt === null ? event.tags : [...event.tags, ['expiration', String(endsAt)]];
      const signed = sign({ ...event, tags });
      try {
        await needs.publish(signed);
        return signed.id;
      } catch (error) {
        console.warn('A file could not be announced:', error);
        return null;
      }
    }
  };
}
