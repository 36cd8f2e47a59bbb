import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { nowSeconds } from '../../../../lib/flow/clock.ts';
import type { OrdinaryMessage } from '../../../../lib/gift-wrap/ordinary-message.ts';
import type { NostrEvent } from '../../../../lib/nostr/event.ts';
import { createFakeClock, settleQuickly } from '../../../../testing/fake-clock.ts';
import { seededRandom } from '../../../../testing/moody-relay.ts';
import { seedKeys } from '../../../../testing/seeded-keys.ts';
import { seeds } from '../../../../testing/seeds.ts';
import {
  createInboxRelay,
  createMemoryRecords,
  createPhone,
  createWriter,
  emptyCopy,
  type InboxRelay,
  openInbox,
} from './inbox-fixture.ts';
import type { InboxSigner } from './inbox-signer.ts';

vi.mock('../../../../lib/crypto/nostr-keys.ts', () => import('../../../../testing/quick-crypto.ts'));
vi.mock('../../../../lib/crypto/nip44.ts', () => import('../../../../testing/quick-crypto.ts'));

const SEEDS = seeds(process.env.INBOX_FIRST_RUN, 20);
const STEPS = 40;
const MINUTE_MS = 60_000;
const DAY_SECONDS = 86_400;
const URLS = ['wss://liar.example/', 'wss://a.example/', 'wss://b.example/'];
const MOST_KNOWN = 128;
const MOST_FROM_STRANGERS = 64;

beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));
afterEach(() => void vi.restoreAllMocks());

/** So many messages of each person have a place, whatever the others send. */
function fairShare(threads: readonly (readonly unknown[])[]): number {
  const places = (share: number) => threads.reduce((sum, { length }) => sum + Math.min(length, share), 0);
  let share = 0;
  while (share < MOST_KNOWN && places(share + 1) <= MOST_KNOWN) share++;
  return share;
}

async function play(seed: number): Promise<void> {
  const random = seededRandom(seed);
  seedKeys(random);
  const below = (most: number) => Math.floor(random() * most);
  const pick = <T>(all: readonly T[]) => all[below(all.length)] as T;
  const clock = createFakeClock(undefined, settleQuickly);
  const ann = createWriter(clock, random);
  const others = Array.from({ length: 5 }, () => createWriter(clock, random));
  const [friends, strangers] = [others.slice(0, 2), others.slice(2)];
  const followed = new Set(friends.map(({ pubkey }) => pubkey));
  const known = new Set(followed);
  const phone = createPhone(clock, ann.secretKey);
  const relays = URLS.map((url) => createInboxRelay(clock, url));
  const [liar, ...honest] = relays as [InboxRelay, InboxRelay, InboxRelay];
  const take = (copy: NostrEvent, to: readonly InboxRelay[] = relays) => {
    for (const relay of to) relay.take(copy);
  };
  const records = createMemoryRecords();
  /** What was written to Ann or by her. */
  const written: OrdinaryMessage[] = [];
  const window = { isVisible: true };
  const isKeyHere = random() < 0.3;
  const signer: InboxSigner = isKeyHere ? { ...phone.signer, isHere: true, judge: () => 'copy' } : phone.signer;
  const open = () =>
    openInbox(relays, {
      account: ann.pubkey,
      clock,
      records,
      signer: () => signer,
      conditions: () => ({ mayUseRelays: true, isOn: true, isOnline: true, isVisible: window.isVisible }),
      isContact: (pubkey) => followed.has(pubkey),
    });
  let inbox = open();
  // it knows then from where on it has to read
  await clock.pass(1_000);

  liar.prepare = () => {
    for (let count = 0; count < 3; count++) {
      const made = emptyCopy(ann.pubkey, nowSeconds(clock) - below(30 * DAY_SECONDS));
      liar.events.set(made.id, made);
    }
  };

  async function receive(from: ReturnType<typeof createWriter>, to: readonly InboxRelay[] = honest, ahead = 0) {
    const dates = { sentAt: nowSeconds(clock) + ahead };
    const { rumor, copy } = await from.writes(ann.pubkey, `${from.pubkey.slice(0, 4)} ${written.length}`, dates);
    const { id, created_at: sentAt, content: text } = rumor;
    written.push({ id, author: from.pubkey, sentAt, text, members: [], peer: from.pubkey });
    take(copy, to);
  }

  const steps: readonly (() => unknown)[] = [
    () => receive(pick(friends)),
    () => receive(pick(friends), [pick(honest)]),
    () => receive(pick(others)),
    async () => {
      const stranger = pick(strangers);
      for (let count = below(60); count > 0; count--) await receive(stranger);
    },
    async () => {
      const [writer, ahead] = [pick(others), below(DAY_SECONDS)];
      for (let count = below(60); count > 0; count--) await receive(writer, honest, ahead);
    },
    () => {
      for (let count = below(400); count > 0; count--) take(emptyCopy(ann.pubkey, nowSeconds(clock) - below(100)));
    },
    async () => {
      const { pubkey } = pick(others);
      const { rumor, copy } = await ann.writes(pubkey, 'from Ann', { reader: ann.pubkey });
      const { id, created_at: sentAt, content: text } = rumor;
      const message = { id, author: ann.pubkey, sentAt, text, members: [ann.pubkey, pubkey].sort(), peer: pubkey };
      // or on another device of hers
      if (random() < 0.5) inbox.recordOutgoing({ message, copy, status: 'sent' });
      take(copy, honest);
      written.push(message);
      known.add(pubkey);
    },
    () => {
      const { pubkey } = pick(others);
      followed.add(pubkey);
      known.add(pubkey);
      inbox.update();
    },
    () => {
      if (isKeyHere) return;
      phone.mood = pick(['awake', 'asleep', 'refuses', 'locked', 'busy']);
      phone.delayMs = random() < 0.3 ? 3_000 : 50;
    },
    () => {
      for (const relay of relays) relay.setAway(random() < 0.3);
    },
    () => {
      for (const relay of relays) relay.most = random() < 0.3 ? 20 : 500;
    },
    () => {
      window.isVisible = !window.isVisible;
      inbox.update();
    },
    async () => {
      // what it is asked for at that moment it would be asked for again
      while (phone.open > 0) await clock.pass(1000);
      await inbox.close();
      inbox = open();
    },
    async () => {
      if (random() < 0.7) return;
      while (phone.open > 0) await clock.pass(1000);
      await inbox.close();
      const [writer, days] = [pick(friends), below(60)];
      await receive(writer);
      await clock.sleep(days * DAY_SECONDS * 1000);
      inbox = open();
    },
    () => inbox.refresh(),
    () => clock.pass(below(30) * MINUTE_MS),
    () => clock.pass(below(DAY_SECONDS) * 1000),
  ];
  for (let step = 0; step < STEPS; step++) {
    await pick(steps)();
    await clock.pass(below(3_000));
  }

  phone.mood = 'awake';
  phone.delayMs = 50;
  for (const relay of relays) relay.setAway(false);
  window.isVisible = true;
  inbox.update();
  // as the line above the list asks
  await clock.pass(MINUTE_MS);
  for (let presses = 0, asked = 0; presses < 60 && (inbox.status || phone.asked > asked); presses++) {
    asked = phone.asked;
    // it would keep the signer busy for ever
    if (!inbox.status) liar.prepare = () => {};
    inbox.refresh();
    await clock.pass(MINUTE_MS);
  }

  const shown = inbox.threads.flatMap(({ messages }) => messages);
  const isOfKnown = ({ peer = '' }) => known.has(peer);
  const isFriend = (pubkey = '') => friends.some((friend) => friend.pubkey === pubkey);
  // of people who were strangers at first, relays are not asked for more
  const since = nowSeconds(clock) - 30 * DAY_SECONDS;
  const threads = others.map(({ pubkey }) =>
    written
      .filter(({ peer }) => peer === pubkey && known.has(pubkey))
      .sort((a, b) => b.sentAt - a.sentAt || (a.id < b.id ? 1 : -1)),
  );
  const due = threads
    .flatMap((all) => all.slice(0, fairShare(threads)))
    .filter(({ peer, sentAt }) => (sentAt > since || isFriend(peer)) && sentAt <= nowSeconds(clock));
  const ids = new Set(shown.map(({ id }) => id));
  expect(
    due.filter(({ id }) => !ids.has(id)).map(({ text }) => text),
    `run ${seed}: missing`,
  ).toEqual([]);
  expect(ids.size, `run ${seed}`).toBe(shown.length);
  expect(shown.filter((message) => !isOfKnown(message)).length).toBeLessThanOrEqual(MOST_FROM_STRANGERS);
  const twice = written.filter((message) => isFriend(message.author) && (phone.opened.get(message.id) ?? 0) > 1);
  expect(
    twice.map(({ text }) => text),
    `run ${seed}: asked for twice`,
  ).toEqual([]);
  await inbox.close();
}

test(
  'whatever strangers, relays and the signer do, all that known people wrote shows in the end, and is opened once',
  async () => {
    for (const run of SEEDS) await play(run);
  },
  60_000 + SEEDS.length * 2_000,
);
