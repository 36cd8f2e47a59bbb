import { expect, test, vi } from 'vitest';
import type { NostrEvent } from '../../nostr/event.ts';
import { devicePrefix } from '../encoding/client-ids.ts';
import { drainReceiverInbox } from './drain.ts';
import { giveUpFrozenWaits } from './frozen-waits.ts';
import { JUDGED_STORES, resetReceiverJudgements, trimJudgedUpdates } from './judged.ts';
import { createOther, createReceiving } from './receive-fixture.ts';

vi.mock('../../crypto/nostr-keys.ts', () => import('../../../testing/quick-crypto.ts'));
vi.mock('../../crypto/nip44.ts', () => import('../../../testing/quick-crypto.ts'));

test('in a closed epoch, an edit that builds on a missing one is given up, and taken when that one comes after all', async () => {
  const ann = await createReceiving();
  const [ben, carl] = [await createOther(21), await createOther(31)];
  const { boardId } = ann.session;
  const first = carl.write('a', 1);
  const missing = carl.write('name', 'Tea');
  ben.hear(...carl.board.edits);
  const answer = ben.write('name', 'Tea!');
  await ann.receive(first);
  expect(await ann.receive(answer)).toMatchObject({ status: 'staged' });
  const close = (keep: readonly string[]) =>
    ann.rows(async (rows) => {
      const records = await rows.get('records', 0);
      if (!records) throw new Error();
      await rows.put('records', { ...records, view: { ...records.view, closing: { epoch: 0, keep, sv: [] } } });
    });
  const [benKept, bothKept] = [[ben], [ben, carl]].map((kept) => kept.map(({ member }) => devicePrefix(member.device)));

  await close(benKept ?? []);
  expect(await giveUpFrozenWaits(ann.needs, [])).toBe(0);
  expect(await giveUpFrozenWaits(ann.needs, [0])).toBe(1);
  expect(await ann.rows((rows) => rows.all('judged'))).toMatchObject([{ boardId, reason: 'impossible' }]);
  expect(await ann.receive(answer)).toEqual({ status: 'duplicate' });

  await close(bothKept ?? []);
  expect(await ann.receive(missing)).toMatchObject({ status: 'applied', freesOthers: true });
  expect(await drainReceiverInbox(ann.needs)).toBe(1);
  expect(await ann.meta()).toEqual({ a: 1, name: 'Tea!' });
});

test('edits are judged anew when the records have changed', async () => {
  const ann = await createReceiving();
  const ben = await createOther(21);
  const cut = (sv: readonly (readonly [number, number])[]) =>
    ann.session.turn([...JUDGED_STORES, 'records'], async (turn) => {
      const records = await turn.rows.get('records', 0);
      if (!records) throw new Error();
      await turn.rows.put('records', { ...records, view: { ...records.view, closing: { epoch: 0, keep: [], sv } } });
      await resetReceiverJudgements(turn);
    });
  await cut([]);
  ben.board.meta.set('text', 'x'.repeat(30_000));
  const parts = ben.sign(ben.board.edits[0] as Uint8Array);
  for (const part of parts) await ann.receive(part);
  expect(await ann.rows((rows) => rows.all('judged'))).toMatchObject(parts.map(() => ({ rejection: 'frozen-cut' })));
  expect(await ann.meta()).toEqual({});

  await cut([[ben.board.doc.clientID, 1]]);
  expect(await drainReceiverInbox(ann.needs)).toBe(1);
  expect(Object.keys(await ann.meta())).toEqual(['text']);
});

test('the oldest judgements are forgotten', async () => {
  const ann = await createReceiving();
  const { boardId } = ann.session;
  const left = await ann.rows(async (rows) => {
    for (let at = 0; at < 2050; at++) {
      const event = { created_at: at } as NostrEvent;
      const of = { boardId, eventId: `${at}`, epoch: 0, participant: 'p', device: 'd', receivedAt: 0, byteLength: 1 };
      await rows.put('judged', { ...of, event, reason: 'refused' });
    }
    await trimJudgedUpdates(rows);
    return rows.all('judged');
  });
  expect(left).toHaveLength(2048);
  expect(Math.min(...left.map(({ event }) => event.created_at))).toBe(2);
});
