import { expect, test, vi } from 'vitest';
import { receiptIdHash } from '../../../../lib/chat/delivery-receipt.ts';
import type { ChatMessage } from '../../../../lib/chat/message.ts';
import { nowSeconds } from '../../../../lib/flow/clock.ts';
import { ROOM_EVENT_KINDS } from '../../../../lib/room/kinds.ts';
import { authoritySk, createWorld, openSession, roomId } from '../../../../lib/session/session-fixture.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { deviceInMemory, personInMemory } from '../../records/records-fixture.ts';
import { conversationIn } from '../conversation-fixture.ts';
import { createDeliveryReceipts } from './delivery-receipts.ts';
import { followDelivery } from './follow-delivery.ts';
import { createReceiptSender, type ReceiptSenderNeeds } from './receipt-sender.ts';

const [ADA, ANN, BOT] = ['a', 'b', 'c'].map((digit) => digit.repeat(64)) as [string, string, string];
const said = (participant: string, id: string, sentAt: number) =>
  ({ participant, id, sentAt, text: id }) as ChatMessage;

const checks = {
  note() {},
  stateOf: () => null,
  retry: async () => {},
  close() {},
  onChange: () => () => {},
};

/** A room into which people come. */
function createPlace() {
  const world = createWorld();
  const receipts = () => world.relay.events.filter(({ kind }) => kind === ROOM_EVENT_KINDS.DELIVERY_RECEIPT);
  async function enter(
    name: string,
    settings: readonly (readonly [string, string])[] = [],
    blocked?: ReadonlySet<string>,
    room: { readonly authoritySk?: Uint8Array } = {},
  ) {
    const session = openSession(world, name, {
      room,
      person: { blocked: blocked && { has: (participant) => blocked.has(participant), onChange: () => () => {} } },
    });
    await session.join();
    const records = personInMemory();
    function follow() {
      const conversation = conversationIn(session);
      const kept = createDeliveryReceipts({
        store: records,
        roomId,
        participant: session.participant,
        keepsRoom: session.keepsRoom,
        clock: world.clock,
      });
      conversation.life.onClose(kept.close);
      const delivery = followDelivery({
        conversation,
        roomId,
        checks,
        receipts: kept,
        settings: deviceInMemory(settings),
        records,
        clock: world.clock,
        policy: null,
        random: () => 0,
        isUnsent: () => false,
      });
      return { ...delivery, close: conversation.life.close };
    }
    return { session, follow, delivery: follow() };
  }
  return { world, receipts, enter };
}

test('a writer learns who has a message, also after a restart, and quiet people say nothing', async () => {
  const { world, receipts, enter } = createPlace();
  const [ada, ann] = [await enter('Ada'), await enter('Ann')];
  await enter('Max', [['quendle.delivery-receipts', 'off']]);
  await world.clock.pass(1_000);
  await ada.session.chat.send('Hello');
  await world.clock.pass(1_000);
  const [hello] = ada.session.chat.messages() as [ChatMessage];
  expect(ada.delivery.delivered(hello.id)).toEqual([]);

  await world.clock.pass(2_000);
  const byAnn = [{ participant: ann.session.participant, agent: false }];
  expect(ada.delivery.delivered(hello.id)).toMatchObject(byAnn);
  expect(receipts()).toHaveLength(1);
  expect(JSON.stringify(receipts())).not.toContain(hello.id);

  for (const { delivery } of [ada, ann]) await delivery.close();
  ann.follow();
  expect(ada.follow().delivered(hello.id)).toMatchObject(byAnn);
  await world.clock.pass(60_000);
  expect(receipts()).toHaveLength(1);
});

test('a member does not learn from receipts that another one has blocked them', async () => {
  const { world, enter } = createPlace();
  const mallory = await enter('Mallory');
  await mallory.session.chat.send('Before Ben came');
  const ben = await enter('Ben', [], new Set([mallory.session.participant]));
  await mallory.session.chat.send('Hello');
  await world.clock.pass(10_000);
  const said = mallory.session.chat.messages();
  expect([said.length, ben.session.chat.messages()]).toEqual([2, []]);
  const byBen = [{ participant: ben.session.participant }];
  for (const { id } of said) expect(mallory.delivery.delivered(id)).toMatchObject(byBen);
});

test('a keeper who has written nothing learns from receipts who has read while they were away', async () => {
  const { world, enter } = createPlace();
  const ann = await enter('Ann');
  const mira = await enter('Mira');
  await ann.session.chat.send('Chapter 4 for Thursday');
  await world.clock.pass(10_000);
  for (const { delivery, session } of [ann, mira]) {
    await delivery.close();
    await session.leave();
  }
  await world.clock.pass(3_600_000);
  const { session } = await enter('Tom', [], undefined, { authoritySk });
  await world.clock.pass(10_000);
  expect(session.nextMembers()).toContain(mira.session.participant);
});

function openReceipts(store = personInMemory(), clock = createFakeClock()) {
  let changes = 0;
  const receipts = createDeliveryReceipts({ store, roomId, participant: ADA, clock });
  receipts.onChange(() => changes++);
  const hear = (participant: string, createdAt: number, ...ids: readonly string[]) =>
    receipts.receipt({ participant, agent: participant === BOT, createdAt, got: ids.map(receiptIdHash) });
  return { ...receipts, hear, clock, store, changes: () => changes };
}

test('a receipt waits for the message that it is about, and the first word of a person counts', () => {
  const receipts = openReceipts();
  const now = nowSeconds(receipts.clock);
  expect(receipts.since()).toBe(now);
  receipts.own([said(ADA, 'old', now - 1000)]);
  expect(receipts.since()).toBe(now - 1060);
  receipts.hear(ANN, now - 20, 'm1');
  receipts.hear(ANN, now - 30, 'm1');
  receipts.hear(ADA, now - 30, 'm1');
  expect([receipts.delivered('m1'), receipts.changes()]).toEqual([[], 0]);
  receipts.own([said(ADA, 'm1', now - 40)]);
  receipts.hear(ANN, now - 10, 'm1', 'of somebody else');
  receipts.hear(BOT, now - 10, 'm1');
  expect(receipts.delivered('m1')).toEqual([
    { participant: ANN, agent: false, at: now - 30 },
    { participant: BOT, agent: true, at: now - 10 },
  ]);
  expect(receipts.since()).toBe(now - 610);
  receipts.close();
  expect(openReceipts(receipts.store, receipts.clock).delivered('m1')).toEqual(receipts.delivered('m1'));
});

function openSender(more: Partial<ReceiptSenderNeeds> = {}) {
  const clock = createFakeClock();
  const sent: { ids: readonly string[]; at: number; index: number }[] = [];
  const needs: ReceiptSenderNeeds = {
    store: personInMemory(),
    roomId,
    participant: ADA,
    clock,
    random: () => 0.5,
    isOn: () => true,
    confirm: async (ids, at, index) => void sent.push({ ids, at, index }),
    ...more,
  };
  return { ...createReceiptSender(needs), clock, sent, needs, start: nowSeconds(clock) };
}

test('only what others said since this device first came here is confirmed, in turns and once', async () => {
  const sender = openSender();
  const { clock, sent, start } = sender;
  const reaction = { ...said(ANN, 'reaction', start), retracts: 'm1' };
  const before = [said(ANN, 'before', start - 61), said(ADA, 'mine', start), reaction];
  sender.received([...before, said(ANN, 'm1', start)]);
  await clock.pass(3_900);
  expect(sent).toEqual([]);
  await clock.pass(200);
  expect(sent).toEqual([{ ids: ['m1'], at: start + 4, index: 0 }]);

  const many = Array.from({ length: 2100 }, (_, index) => said(ANN, `n${index}`, start + 5));
  sender.received([said(ANN, 'm1', start), ...many]);
  await clock.pass(29_000);
  expect(sent).toHaveLength(1);
  await clock.pass(2_000);
  expect(sent.slice(1).map(({ ids, index }) => [ids.length, index])).toEqual(
    Array.from({ length: 8 }, (_, index) => [256, index]),
  );
  await clock.pass(31_000);
  expect(sent.at(-1)).toMatchObject({ index: 0, ids: { length: 52 } });

  // another window, or the next start, knows it too; and what was said in between is confirmed
  const next = createReceiptSender(sender.needs);
  next.received([...before, ...many, said(ANN, 'while away', start + 20)]);
  await clock.pass(10_000);
  expect(sent.at(-1)?.ids).toEqual(['while away']);
});

test('what cannot be confirmed is tried eight times', async () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  let attempts = 0;
  const sender = openSender({
    confirm: async () => {
      attempts++;
      throw new Error('no relay could be reached in time');
    },
  });
  sender.received([said(ANN, 'm1', sender.start)]);
  await sender.clock.pass(600_000);
  expect(attempts).toBe(8);
  expect(warn).toHaveBeenCalledOnce();
  warn.mockRestore();
});

test('a device that can keep nothing more goes on confirming', async () => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  const store = personInMemory();
  const { clock, sent, start, received } = openSender({ store });
  store.set = () => {
    throw new Error('The storage is full.');
  };
  for (const id of ['m1', 'm2']) {
    received([said(ANN, id, start)]);
    await clock.pass(60_000);
  }
  expect(sent.map(({ ids }) => ids)).toEqual([['m1'], ['m2']]);
  expect(warn).toHaveBeenCalled();
  warn.mockRestore();
});
