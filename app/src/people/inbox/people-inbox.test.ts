import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { nowSeconds } from '../../../../lib/flow/clock.ts';
import { createTurns } from '../../../../lib/flow/turns.ts';
import { readOrdinaryText } from '../../../../lib/gift-wrap/layers.ts';
import { createFakeClock, settleQuickly } from '../../../../testing/fake-clock.ts';
import {
  createInboxRelay,
  createMemoryRecords,
  createPhone,
  createWriter,
  emptyCopy,
  openInbox,
} from './inbox-fixture.ts';
import type { PeopleInboxNeeds } from './people-inbox.ts';

vi.mock('../../../../lib/crypto/nostr-keys.ts', () => import('../../../../testing/quick-crypto.ts'));
vi.mock('../../../../lib/crypto/nip44.ts', () => import('../../../../testing/quick-crypto.ts'));

beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));
afterEach(() => void vi.restoreAllMocks());

const MINUTE_MS = 60_000;
const DAY_MS = 24 * 60 * MINUTE_MS;

function setUp() {
  const clock = createFakeClock(undefined, settleQuickly);
  const [ann, ben, cem] = [1, 2, 3].map(() => createWriter(clock, Math.random)) as [
    ReturnType<typeof createWriter>,
    ReturnType<typeof createWriter>,
    ReturnType<typeof createWriter>,
  ];
  const relay = createInboxRelay(clock, 'wss://a.example/');
  const phone = createPhone(clock, ann.secretKey);
  const records = createMemoryRecords();
  const open = (needs: Partial<PeopleInboxNeeds> = {}, relays = [relay]) =>
    openInbox(relays, { account: ann.pubkey, clock, records, signer: () => phone.signer, ...needs });
  /** Shows Ann the inbox for a minute. Gives what she reads there, sorted. */
  const look = async (needs: Partial<PeopleInboxNeeds> = {}, relays = [relay]) => {
    const inbox = open(needs, relays);
    await clock.pass(MINUTE_MS);
    const texts = inbox.threads.flatMap(({ messages }) => messages.map(({ text }) => text));
    await inbox.close();
    return texts.sort();
  };
  return { clock, ann, ben, cem, relay, phone, records, open, look };
}

test('a message whose sender’s clock is ahead waits for its time, and one that ends goes at its time', async () => {
  const { clock, ann, ben, relay, open } = setUp();
  const inbox = open();
  const texts = () => inbox.threads.flatMap(({ messages }) => messages.map(({ text }) => text));
  relay.take((await ben.writes(ann.pubkey, 'from the future', { sentAt: nowSeconds(clock) + 600 })).copy);
  const tags = [['expiration', String(nowSeconds(clock) + 60)]];
  relay.take((await ben.writes(ann.pubkey, 'for a minute', { tags })).copy);
  await clock.pass(5_000);
  expect(texts()).toEqual(['for a minute']);
  await clock.pass(MINUTE_MS);
  expect(texts()).toEqual([]);
  await clock.pass(10 * MINUTE_MS);
  expect(texts()).toEqual(['from the future']);
});

test('a message that came while this computer’s clock was three hours behind shows soon after that is right', async () => {
  const { clock, ann, ben, relay, open } = setUp();
  clock.setBack(180 * MINUTE_MS);
  const inbox = open();
  const sentAt = nowSeconds(clock) + 180 * 60;
  relay.take((await ben.writes(ann.pubkey, 'Are you there?', { sentAt })).copy);
  await clock.pass(5_000);
  expect(inbox.threads).toEqual([]);
  clock.setBack(-180 * MINUTE_MS);
  await clock.pass(MINUTE_MS);
  expect(inbox.threads.map(({ peer }) => peer)).toEqual([ben.pubkey]);
});

test('Ann gets each letter once that came while she was away for weeks, also from a relay that was away for longer', async () => {
  const { clock, ann, ben, relay, phone, look } = setUp();
  const [second, added] = ['b', 'c'].map((name) => createInboxRelay(clock, `wss://${name}.example/`)) as [
    typeof relay,
    typeof relay,
  ];
  const write = async (text: string, ...relays: (typeof relay)[]) => {
    const { copy } = await ben.writes(ann.pubkey, text);
    for (const each of relays) each.take(copy);
  };
  const late = await ben.writes(ann.pubkey, 'sent three weeks late');
  await clock.sleep(20 * DAY_MS);
  await look({}, [relay, second]);
  await clock.sleep(DAY_MS);
  relay.take(late.copy);
  await write('first day', relay, second, added);
  await write('first day, second relay', second);
  await write('first day, added relay', added);
  await clock.sleep(40 * DAY_MS);
  second.setAway(true);
  // on another device she has added a relay meanwhile
  expect(await look({}, [relay, second, added])).toEqual([
    'first day',
    'first day, added relay',
    'sent three weeks late',
  ]);
  await clock.sleep(10 * DAY_MS);
  await look({}, [relay, second, added]);
  second.setAway(false);
  expect(await look({}, [relay, second, added])).toHaveLength(4);
  expect([...phone.opened.values()]).toEqual([1, 1, 1, 1]);
});

test('Ann gets what came while she was away for weeks, also when she unblocks a person as she comes back', async () => {
  const { clock, ann, ben, cem, relay, look } = setUp();
  relay.take((await cem.writes(ann.pubkey, 'blocked')).copy);
  await look({ isBlocked: (pubkey) => pubkey === cem.pubkey });
  relay.take((await ben.writes(ann.pubkey, 'first day')).copy);
  await clock.sleep(40 * DAY_MS);
  expect(await look()).toEqual(['blocked', 'first day']);
});

test('what Ann writes on one device stands on the other as hers, once, and the person she wrote to is no stranger', async () => {
  const { clock, ann, ben, relay, open } = setUp();
  const [here, there] = [open(), open({ records: createMemoryRecords() })];
  relay.take((await ben.writes(ann.pubkey, 'Are you there?')).copy);
  await clock.pass(5_000);
  expect(here.isKnown(ben.pubkey)).toBe(false);

  const { rumor, copy } = await ann.writes(ben.pubkey, 'Yes', { reader: ann.pubkey });
  const { id, created_at: sentAt, content: text } = rumor;
  const members = [ann.pubkey, ben.pubkey].sort();
  const message = { id, author: ann.pubkey, sentAt: sentAt + 1, text, members, peer: ben.pubkey };
  for (const status of ['unconfirmed', 'sent', 'copy-unconfirmed'] as const) {
    here.recordOutgoing({ message, copy, status });
  }
  relay.take(copy);
  await clock.pass(5_000);
  expect(here.threads[0]?.messages).toMatchObject([{ text: 'Are you there?' }, { text: 'Yes', sendStatus: 'sent' }]);
  const [thread] = there.threads;
  expect(thread).toMatchObject({ peer: ben.pubkey, sent: 1 });
  expect(thread?.messages).toHaveLength(2);
  for (const each of [here, there]) expect(each.isKnown(ben.pubkey)).toBe(true);
});

test('what Ann has answered on one device is read on the others, and what comes after the answer is not', async () => {
  const { clock, ann, ben, relay, open } = setUp();
  const [here, there] = [open(), open({ records: createMemoryRecords() })];
  const unread = () => [here, there, late].map(({ threads }) => threads[0]?.unread);
  for (let count = 0; count < 200; count++) relay.take((await ben.writes(ann.pubkey, `${count}`)).copy);
  await clock.pass(MINUTE_MS);
  const late = open({ records: createMemoryRecords() });
  const ids = here.threads[0]?.messages.map(({ id }) => id);
  expect(await here.markRead(new Set(ids))).toBe(true);
  expect(unread()).toEqual([0, 64, undefined]);

  relay.take((await ann.writes(ben.pubkey, 'Yes', { reader: ann.pubkey })).copy);
  await clock.pass(MINUTE_MS);
  expect(unread()).toEqual([0, 0, 0]);

  const behind = nowSeconds(clock) - 90;
  relay.take((await ben.writes(ann.pubkey, 'Good', { sentAt: behind })).copy);
  await clock.pass(MINUTE_MS);
  expect(unread()).toEqual([1, 1, 1]);
});

test('a blocked person vanishes, and what they wrote meanwhile comes back with them', async () => {
  const { clock, ann, ben, cem, relay, open } = setUp();
  const blocked = new Set<string>();
  const inbox = open({ isBlocked: (pubkey) => blocked.has(pubkey) });
  for (const writer of [ben, cem]) relay.take((await writer.writes(ann.pubkey, 'before')).copy);
  await clock.pass(5_000);
  blocked.add(ben.pubkey);
  inbox.update();
  relay.take((await ben.writes(ann.pubkey, 'meanwhile')).copy);
  await clock.pass(5_000);
  expect(inbox.threads.map(({ peer }) => peer)).toEqual([cem.pubkey]);
  blocked.clear();
  inbox.update();
  await clock.pass(5_000);
  expect(inbox.threads.find(({ peer }) => peer === ben.pubkey)?.messages).toHaveLength(2);
});

test('messages that a stranger dates ahead take no place from those of others', async () => {
  const { clock, ann, ben, cem, relay, open } = setUp();
  const inbox = open();
  for (let count = 0; count < 80; count++) {
    relay.take((await cem.writes(ann.pubkey, `${count}`, { sentAt: nowSeconds(clock) + 80_000 })).copy);
  }
  await clock.pass(MINUTE_MS);
  relay.take((await ben.writes(ann.pubkey, 'It is me')).copy);
  await clock.pass(MINUTE_MS);
  expect(inbox.threads.map(({ peer }) => peer)).toEqual([ben.pubkey]);
});

test('a stranger who was answered once takes no place from friends, however much they send', async () => {
  const { clock, ann, ben, cem, relay, open } = setUp();
  const keepInvitation = vi.fn<PeopleInboxNeeds['keepInvitation']>(async () => 'later');
  const inbox = open({ isContact: (pubkey) => pubkey === ben.pubkey, keepInvitation });
  const invited = [['quendle-invitation', '1', 'ab'.repeat(32)]];
  const invitation = await ben.writes(ann.pubkey, 'https://quendle.example/j/#…', { tags: invited });
  relay.take(invitation.copy);
  for (let count = 0; count < 50; count++) relay.take((await ben.writes(ann.pubkey, `${count}`)).copy);
  relay.take((await ann.writes(cem.pubkey, 'Who are you?', { reader: ann.pubkey })).copy);
  await clock.pass(MINUTE_MS);
  const sentAt = nowSeconds(clock) + 3_600;
  for (let count = 0; count < 200; count++) relay.take((await cem.writes(ann.pubkey, `${count}`, { sentAt })).copy);
  await clock.pass(10 * MINUTE_MS);
  for (let count = 0; count < 300; count++) {
    relay.take((await cem.writes(ann.pubkey, `${count}`, { sentAt, tags: invited })).copy);
    if (count % 50 === 0) inbox.refresh();
  }
  await clock.pass(10 * MINUTE_MS);
  expect(inbox.threads.find(({ peer }) => peer === ben.pubkey)?.messages).toHaveLength(50);
  await clock.pass(60 * MINUTE_MS);
  expect(inbox.threads.find(({ peer }) => peer === cem.pubkey)?.messages).toHaveLength(128 - 50);
  keepInvitation.mockClear();
  inbox.refresh();
  relay.take((await ben.writes(ann.pubkey, 'Hello')).copy);
  await clock.pass(MINUTE_MS);
  expect(keepInvitation).toHaveBeenCalledWith(invitation.rumor);
});

test('a friend who was never answered keeps their places while it is still being read who is a friend', async () => {
  const { clock, ann, ben, relay, phone, open } = setUp();
  for (let count = 0; count < 100; count++) relay.take((await ben.writes(ann.pubkey, `${count}`)).copy);
  const first = open({ isContact: () => true });
  await clock.pass(MINUTE_MS);
  await first.close();
  let isRead = false;
  const ready = clock.pass(1_000).then(() => {
    isRead = true;
  });
  const second = open({ ready, isContact: () => isRead });
  await ready;
  await clock.pass(MINUTE_MS);
  expect(second.threads[0]?.messages).toHaveLength(100);
  expect(Math.max(...phone.opened.values())).toBe(1);
});

test.each([0, 1, 2, 3, 4, 5])(
  'a message that is recorded while the kept ones are read joins them (%i)',
  async (turns) => {
    const { clock, ann, ben, relay, phone, open } = setUp();
    for (let count = 0; count < 5; count++) relay.take((await ben.writes(ann.pubkey, `${count}`)).copy);
    const first = open();
    await clock.pass(MINUTE_MS);
    await first.close();
    const { rumor, copy } = await ann.writes(ben.pubkey, 'Yes', { reader: ann.pubkey });
    const message = readOrdinaryText(rumor, ann.pubkey);
    const found = await ben.writes(ann.pubkey, 'found elsewhere');
    const second = open();
    for (let turn = 0; turn < turns; turn++) await null;
    for (const { id, created_at } of relay.events.values()) {
      second.recordOutgoing({ message, copy: { ...copy, id: `own ${id}`, created_at }, status: 'sent' });
    }
    second.take(found.copy, { kind: 'text', message: readOrdinaryText(found.rumor, ann.pubkey) });
    void second.markRead(new Set([found.rumor.id]));
    await clock.pass(MINUTE_MS);
    expect(second.threads).toMatchObject([{ messages: { length: 7 }, unread: 5 }]);
    expect(Math.max(...phone.opened.values())).toBe(1);
  },
);

test('a full disk is told, and what it did not take is kept as soon as it does', async () => {
  const { clock, ann, ben, relay, records, phone, open } = setUp();
  const inbox = open();
  await clock.pass(5_000);
  records.isFull = true;
  relay.take((await ben.writes(ann.pubkey, 'one')).copy);
  await clock.pass(5_000);
  expect(inbox.status?.code).toBe('notSaved');
  records.isFull = false;
  relay.take((await ben.writes(ann.pubkey, 'two')).copy);
  await clock.pass(5_000);
  expect(inbox.status).toBeNull();
  await inbox.close();
  phone.mood = 'asleep';
  relay.setAway(true);
  const again = open();
  await clock.pass(0);
  expect(again.threads[0]?.messages).toHaveLength(2);
});

test.each(['locked', 'busy'] as const)('no message is lost while the signer is %s', async (mood) => {
  const { clock, ann, ben, relay, phone, open } = setUp();
  phone.mood = mood;
  const inbox = open();
  for (let count = 0; count < 40; count++) relay.take((await ben.writes(ann.pubkey, `${count}`)).copy);
  await clock.pass(60 * MINUTE_MS);
  if (mood === 'locked') {
    expect(inbox.status?.code).toBe('signerAway');
    phone.mood = 'awake';
    inbox.refresh();
    await clock.pass(MINUTE_MS);
  }
  expect(inbox.threads[0]?.messages).toHaveLength(40);
});

test('an empty letter each second holds up no other letter where the key lies on this device', async () => {
  const { clock, ann, ben, relay, phone, records, open } = setUp();
  const signer = { ...phone.signer, isHere: true };
  const inbox = open({ signer: () => signer });
  for (let minute = 0; minute < 30; minute++) {
    for (let second = 0; second < 60; second++) relay.take(emptyCopy(ann.pubkey, nowSeconds(clock)));
    await clock.pass(MINUTE_MS);
  }
  relay.take((await ben.writes(ann.pubkey, 'Hello')).copy);
  await clock.pass(5_000);
  expect(inbox.threads).toHaveLength(1);
  // nor does it wear out the disk
  expect(records.written).toBeLessThan(10_000_000);
  await inbox.close();
  phone.mood = 'asleep';
  const again = open({ signer: () => signer });
  await clock.pass(MINUTE_MS);
  expect([again.threads.length, again.status]).toEqual([1, null]);
});

test('an invitation is opened once, and offered until it is kept', async () => {
  const { clock, ann, ben, relay, phone, open } = setUp();
  const keepInvitation = vi.fn<PeopleInboxNeeds['keepInvitation']>(async () => 'later');
  const { rumor, copy } = await ben.writes(ann.pubkey, 'https://quendle.example/j/#…', {
    tags: [['quendle-invitation', '1', 'ab'.repeat(32)]],
  });
  relay.take(copy);
  const first = open({ keepInvitation });
  await clock.pass(5_000);
  await first.close();
  expect(keepInvitation).toHaveBeenCalledWith(rumor);

  keepInvitation.mockClear().mockResolvedValue('open');
  for (const _start of [1, 2]) {
    const inbox = open({ keepInvitation });
    await clock.pass(5_000);
    await inbox.close();
  }
  expect(keepInvitation).toHaveBeenCalledExactlyOnceWith(rumor);
  expect(phone.opened.get(rumor.id)).toBe(1);

  const own = await ann.writes(ben.pubkey, 'made here', { reader: ann.pubkey });
  open().skip(own.copy);
  relay.take(own.copy);
  await clock.pass(5_000);
  expect(phone.opened.has(own.rumor.id)).toBe(false);
});

test('one window at a time reads, and the others say so and show what is kept', async () => {
  const { clock, ann, ben, relay, phone, open } = setUp();
  const inTurn = createTurns();
  const lock: PeopleInboxNeeds['lock'] = (_name, work) => inTurn(work);
  relay.take((await ben.writes(ann.pubkey, 'Hello')).copy);
  const first = open({ lock });
  await clock.pass(5_000);
  const second = open({ lock });
  await clock.pass(5_000);
  expect([first.status, second.status?.code]).toEqual([null, 'otherWindow']);
  expect(second.threads).toHaveLength(1);
  await first.close();
  relay.take((await ben.writes(ann.pubkey, 'Still there?')).copy);
  await clock.pass(5_000);
  expect([second.status, second.threads[0]?.messages.length]).toEqual([null, 2]);
  expect([...phone.opened.values()]).toEqual([1, 1]);
});
