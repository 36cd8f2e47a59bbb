import { toHex } from '../crypto/bytes.ts';
import { startSha256 } from '../crypto/sha256-stream.ts';
import { discard } from './blossom-request.ts';
import { announcedLength, readCappedBlob } from './capped-blob.ts';
import type { OpenedFile } from './envelope.ts';
import { openEnvelopeBlob } from './envelope-blob.ts';
import { FileServerError } from './file-server-error.ts';

/** Enough for the envelope of the largest file. */
export const ATTACHMENT_FETCH_MAX_BYTES = 272_629_760;

export type AttachmentSource = {
  readonly url: string;
  /** Of the envelope. */
  readonly sha256: string;
  readonly key: string;
};

export type FetchOptions = {
  readonly fetch: typeof fetch;
  readonly maxBytes?: number;
  readonly signal?: AbortSignal;
  /** Called while the file arrives. The length is what the server announced, which need not be so. */
  readonly onProgress?: (bytes: number, length: number | null) => void;
};

/** Fetches a file that a message names, checks that it is the very one, and opens it. */
export async function fetchAttachment(
  { url, sha256, key }: AttachmentSource,
  { fetch, maxBytes = ATTACHMENT_FETCH_MAX_BYTES, signal, onProgress }: FetchOptions,
): Promise<OpenedFile<Blob> & { readonly envelope: Blob }> {
  if (!/^https:/i.test(url)) throw new Error('An attachment can only be fetched over https.');
  const response = await fetch(url, {
    // the engine's own copy would outlast the room on this device
    cache: 'no-store',
    redirect: 'follow',
    credentials: 'omit',
    referrerPolicy: 'no-referrer',
    ...(signal && { signal }),
  });
  if (!response.ok) {
    discard(response);
    throw new FileServerError(`The server answered ${response.status}.`, { status: response.status });
  }
  const length = announcedLength(response);
  const hash = startSha256();
  let received = 0;
  const envelope = await readCappedBlob(response, maxBytes, (piece) => {
    hash.update(piece);
    received += piece.length;
    onProgress?.(received, length);
  });
  if (toHex(hash.digest()) !== sha256.toLowerCase()) {
    throw new Error('The download is not the file the message named.');
  }
  return openEnvelopeBlob(envelope, key, { signal });
}
