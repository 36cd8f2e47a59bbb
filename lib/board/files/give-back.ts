import { wipe } from '../../crypto/bytes.ts';
import { hasDropped } from '../../files/blossom-request.ts';
import { MOST_GIVEN_BACK_BYTES } from '../../files/kept-files.ts';
import type { SealedFile } from '../document/attachment-reference.ts';
import { inspectAttachmentReadiness } from '../places/board-servers.ts';
import type { BoardSession } from '../ports.ts';
import { type UploadNeeds, uploadToServer } from './upload.ts';
import { readDevice } from './uploader.ts';

type GiveBackNeeds = Pick<UploadNeeds, 'clock' | 'fetch' | 'fetchWithProgress'> & {
  readonly session: BoardSession;
  readonly person: string;
  /** Addresses that this window has given a file back to. A server may call a file gone that it has, and would get it at each opening. */
  readonly givenBack: Set<string>;
};

/** Uploads a file of a card once more to those of the board's servers that have dropped it, so that the others can open it again. */
export async function giveBackFile(
  { session, person, clock, fetch, fetchWithProgress, givenBack }: GiveBackNeeds,
  file: SealedFile,
  envelope: Blob,
): Promise<void> {
  if (envelope.size > MOST_GIVEN_BACK_BYTES) return;
  const { signal } = session;
  const { isShared, isHeld, servers } = await inspectAttachmentReadiness({ session, person, clock });
  if (!isShared || isHeld) return;
  for (const server of servers.current) {
    const address = server + file.hash;
    if (givenBack.has(address)) continue;
    // one that is not reached may still have it
    if (!(await hasDropped(address, { fetch, signal }).catch(() => false))) continue;
    const device = await readDevice(session);
    const needs = { clock, fetch, fetchWithProgress, signal, onSent() {} };
    const refusal = await uploadToServer(server, { file, envelope }, device, needs).finally(() =>
      wipe(device.deviceSecretKey),
    );
    if (refusal) console.warn('boards: a file server does not take a file back:', refusal);
    else givenBack.add(address);
  }
}
