import { expect, inject, test } from 'vitest';
import { randomBytes } from '../../crypto/bytes.ts';
import { blobSha256Hex } from '../../files/envelope-blob.ts';
import { fetchWithProgress } from '../../files/fetch-with-progress.ts';
import { systemClock } from '../../flow/clock.ts';
import { openPlosketDatabase } from '../store/open-database.ts';
import { BOARD, countingBytes, createMember } from '../wire/wire-fixture.ts';
import { writeWaitingFile } from './entry.ts';
import { openAttachment, sealAttachment } from './seal.ts';
import { uploadToServer } from './upload.ts';
import { findWaitingFile } from './waiting-rows.ts';

test('a file that waits is kept whole, and reaches its server from there', async () => {
  const source = new File([randomBytes(3_000_000) as BlobPart], 'tea.png');
  const { file, envelope } = await sealAttachment(source);
  const database = await openPlosketDatabase();
  const owner = { person: 'a'.repeat(64), boardId: BOARD };
  const waiting = { id: 'tea', cardId: 'card', createdAt: 1, file, envelope };
  await database.write(['device'], ({ device }) => device.put(writeWaitingFile(owner, waiting)));

  const kept = await database.read(['device'], ({ device }) => findWaitingFile(device, owner, 'tea'));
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
