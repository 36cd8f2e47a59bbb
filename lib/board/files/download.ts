import { toHex } from '../../crypto/bytes.ts';
import { startSha256 } from '../../crypto/sha256-stream.ts';
import { discard, serverRequest } from '../../files/blossom-request.ts';
import { readCappedBlob } from '../../files/capped-blob.ts';
import { ENVELOPE_MEDIA_TYPE } from '../../files/envelope-format.ts';
import { FileServerError } from '../../files/file-server-error.ts';
import type { Clock } from '../../flow/clock.ts';
import { messageOf } from '../../message-of.ts';
import type { SealedFile } from '../document/attachment-reference.ts';
import { type Patience, whileItMoves } from './while-it-moves.ts';

export type DownloadNeeds = {
  readonly clock: Clock;
  readonly fetch: typeof fetch;
  readonly signal: AbortSignal;
  onReceived?(bytes: number): void;
};

export class NoValidAttachmentError extends Error {
  override readonly name = 'NoValidAttachmentError';
  /** Whether no server has said that the file is gone. */
  readonly isUnanswered: boolean;

  constructor(isUnanswered: boolean) {
    super('No file server returned a valid attachment');
    this.isUnanswered = isUnanswered;
  }
}

/** The first copy that is whole and the very one. */
export async function downloadEnvelope(
  file: Pick<SealedFile, 'hash' | 'encryptedSize'>,
  servers: readonly string[],
  needs: DownloadNeeds,
): Promise<Blob> {
  const { clock, signal } = needs;
  let isUnanswered = true;
  for (const server of servers) {
    try {
      return await whileItMoves(clock, signal, (ending, patience) => fetchFrom(server, file, ending, patience, needs));
    } catch (error) {
      signal.throwIfAborted();
      console.warn('boards: a file server has not given a file:', messageOf(error));
      isUnanswered &&= isSilence(error);
    }
  }
  throw new NoValidAttachmentError(isUnanswered);
}

async function fetchFrom(
  server: string,
  { hash, encryptedSize }: Pick<SealedFile, 'hash' | 'encryptedSize'>,
  signal: AbortSignal,
  patience: Patience,
  { fetch, onReceived }: DownloadNeeds,
): Promise<Blob> {
  const response = await fetch(server + hash, {
    ...serverRequest(signal),
    method: 'GET',
    headers: { Accept: ENVELOPE_MEDIA_TYPE },
  });
  const { status, ok } = response;
  if (!ok) {
    discard(response);
    throw new FileServerError(`The server answered ${status}.`, { status });
  }
  const sum = startSha256();
  let received = 0;
  const envelope = await readCappedBlob(response, encryptedSize, (piece) => {
    patience.renew();
    sum.update(piece);
    received += piece.length;
    onReceived?.(received);
  });
  if (toHex(sum.digest()) !== hash) throw new Error('Attachment envelope hash mismatch');
  return envelope;
}

/** A connection that breaks is a `TypeError` of the engine. */
function isSilence(error: unknown): boolean {
  if (error instanceof TypeError) return true;
  return error instanceof FileServerError && (error.status === null || error.status >= 500);
}
