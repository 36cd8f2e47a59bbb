import { expect, inject, test } from 'vitest';
import { randomBytes } from '../../crypto/bytes.ts';
import { blobSha256Hex } from '../../files/envelope-blob.ts';
import { fetchWithProgress } from '../../files/fetch-with-progress.ts';
import { systemClock } from '../../flow/clock.ts';
import { openWriter } from '../session/board-session.ts';
import { openPlosketDatabase } from '../store/open-database.ts';
import { BOARD, countingBytes, createMember } from '../wire/wire-fixture.ts';
import { createUploadJournal } from './journal.ts';
import { openAttachment, sealAttachment } from './seal.ts';
import { uploadToServer } from './upload.ts';

test('a large file is stored while it is sealed, and reaches its server from there', async () => {
  const session = await openWriter({
    boardId: BOARD,
    device: 'cd'.repeat(32),
    database: await openPlosketDatabase(),
    clock: systemClock,
    locks: navigator.locks,
  });
  const journal = createUploadJournal(session, 'a'.repeat(64));
  const source = new File([randomBytes(20_000_000) as BlobPart], 'tea.webm');
  let pieces = 0;
  await journal.retain('tea', async (keepPiece) => {
    const sealed = await sealAttachment(source, undefined, (piece) => {
      pieces += 1;
      keepPiece(piece);
    });
    return { id: 'tea', cardId: 'card', createdAt: 1, ...sealed };
  });
  expect(pieces).toBeGreaterThan(1);

  const [kept] = journal.files;
  if (!kept) throw new Error('The file was not kept.');
  const opened = await openAttachment(kept.envelope, kept.file);
  expect(await blobSha256Hex(opened)).toBe(await blobSha256Hex(source));

  const { epoch } = await createMember();
  const device = { boardId: BOARD, epoch, deviceSecretKey: countingBytes(1) };
  const sent: number[] = [];
  const reason = await uploadToServer(`${inject('files')}/`, kept, device, {
    clock: systemClock,
    fetch: (...request) => fetch(...request),
    fetchWithProgress,
    signal: new AbortController().signal,
    onSent: (bytes) => sent.push(bytes),
  });
  expect(reason).toBeNull();
  expect(sent.at(-1)).toBe(kept.envelope.size);
});
