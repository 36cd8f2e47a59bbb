import { describe, expect, test } from 'vitest';
import { A, createSending } from '../send/send-fixture.ts';
import { BOARD, NOW } from '../wire/wire-fixture.ts';
import { createRelayPace, reserveSendBudget } from './budget.ts';

describe('a device sends', () => {
  test('five events at once, and then one every two seconds', async () => {
    const { open, device, rows } = await createSending();
    const session = await open();
    const own = { boardId: BOARD, epoch: 0, origin: 'local', devicePubkey: device, bytes: new Uint8Array() } as const;
    const ids = Array.from({ length: 6 }, (_, index) => `${index}`.repeat(64));
    await rows(async (all) => {
      for (const eventId of ids) {
        await all.put('signed', { ...own, eventId, createdAt: NOW, possiblyPublished: true, returnedBy: [] });
      }
    });
    const reserve = (from: number, to: number, steadyMs: number, clockId = 'a') =>
      session.turn(['device', 'signed'], (turn) =>
        reserveSendBudget(turn, { device, eventIds: ids.slice(from, to), clockId, steadyMs }),
      );
    expect(await reserve(0, 5, 0)).toEqual({ granted: true });
    expect(await reserve(5, 6, 0)).toEqual({ granted: false, retryAfterMs: 2_000 });
    expect(await reserve(0, 5, 0)).toEqual({ granted: true });
    expect(await reserve(5, 6, 9_000, 'after a restart')).toEqual({ granted: false, retryAfterMs: 2_000 });
    expect(await reserve(5, 6, 11_000, 'after a restart')).toEqual({ granted: true });
    ids.push('ff'.repeat(32));
    await expect(reserve(6, 7, 20_000)).rejects.toThrow('Missing authorised local update');
  });

  test('everything but edits only as long as edits keep their share', () => {
    let now = 0;
    const pace = createRelayPace({ steadyMs: () => now });
    expect([pace.take(A, 'other'), pace.take(A, 'other'), pace.take(A, 'edit')]).toEqual([0, 2_000, 0]);
    now = 2_000;
    expect([pace.take(A, 'other'), pace.take('wss://b.example/', 'other')]).toEqual([2_000, 0]);
    for (let sent = 0; sent < 4; sent++) expect(pace.take(A, 'edit')).toBe(0);
    expect(pace.take(A, 'edit')).toBe(2_000);
  });
});
