import { beforeEach, expect, test, vi } from 'vitest';
import { createMemoryArchive } from '../../testing/memory-archive.ts';
import type { MessageOptions } from '../chat/compose-message.ts';
import { buildConversation } from '../chat/conversation-view.ts';
import { CORRECTED_LATER, RETRACTED } from '../chat/message.ts';
import { type Filter, type NostrEvent, tagValue } from '../nostr/event.ts';
import { generateDeviceKeys, localIdentity } from '../room/credentials/local-identity.ts';
import { KINDS } from '../room/kinds.ts';
import { createPerson, type Person } from './person-fixture.ts';
import { authoritySk, createWorld, roomId, type World } from './session-fixture.ts';
import type { KeptEpoch } from './session-options.ts';

vi.mock('../crypto/nostr-keys.ts', () => import('../../testing/quick-crypto.ts'));
vi.mock('../crypto/nip44.ts', () => import('../../testing/quick-crypto.ts'));

const DAY_MS = 86_400_000;

beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));

/** Ann keeps the room, and Ben is in it. */
async function createRoom() {
  const world = createWorld();
  const line = world.relay.connect();
  const asked: Filter[] = [];
  const transport: typeof line = {
    ...line,
    subscribe(filters, ...rest) {
      asked.push(...filters);
      return line.subscribe(filters, ...rest);
    },
  };
  const ann = createPerson(world, 'Ann', { room: { authoritySk }, device: { archive: createMemoryArchive() } });
  const archive = createMemoryArchive();
  const ben = createPerson(world, 'Ben', { device: { archive, transport } });
  for (const person of [ann, ben]) await person.comes();
  return { world, ann, ben, asked, whole: archive.whole };
}

async function changesKey({ clock }: World, keeper: Person, times = 1): Promise<void> {
  for (let time = 0; time < times; time++) {
    await keeper.here().rekey({ removed: [] });
    await clock.pass(1000);
  }
}

/** What the person reads after opening the room and scrolling back, and what a search finds before they do. */
async function findsAll({ clock }: World, person: Person) {
  await person.goes();
  await person.comes();
  await clock.pass(5000);
  const { chat } = person.here();
  const texts = () => chat.messages().map(({ text }) => text);
  const found = new Set(texts());
  for (let next: number | null | undefined; next !== null; ) {
    const page = chat.readPast(next);
    await clock.pass(10_000);
    const { messages, next: before } = await page;
    for (const { text } of messages) found.add(text);
    next = before;
  }
  await scrollsBack(clock, person);
  return { read: texts(), found };
}

async function scrollsBack(clock: World['clock'], person: Person): Promise<void> {
  for (let more = 1; more > 0; ) {
    const page = person.here().chat.loadOlder();
    await clock.pass(10_000);
    more = await page;
  }
}

test.each([
  ['once a season', 1, 90, true],
  ['forty times in a day', 40, 0, true],
  ['forty times while a member is away', 40, 0, false],
])('members can read all that they have read after the key was changed %s', async (_, times, days, isHere) => {
  const { world, ann, ben, asked, whole } = await createRoom();
  const said: string[] = [];
  for (const word of ['Winter', 'Spring', 'Summer']) {
    await ben.says(word);
    said.push(word);
    if (!isHere) await ben.goes();
    await changesKey(world, ann, times);
    if (!isHere) await ben.comes();
    await world.clock.sleep(days * DAY_MS);
    await world.clock.pass(60_000);
  }
  // a device does not remember each of hundreds of keys
  for (const name of [...whole.keys()].slice(0, -8)) whole.delete(name);
  asked.length = 0;
  for (const person of [ann, ben]) {
    expect(await findsAll(world, person)).toEqual({ read: said, found: new Set(said) });
  }
  // relays are asked only for what they may still have
  expect(asked.filter(({ kinds, '#d': d }) => kinds?.includes(1460) && d?.includes(roomId))).toEqual([]);
});

test.each([1, 2])(
  'a member finds what was said while they were away between older messages of their own device (%i changes of the key)',
  async (changes) => {
    const { world, ann, ben } = await createRoom();
    await ben.says('Winter');
    await ben.goes();
    const words = ['Spring', 'Summer'].slice(0, changes);
    for (const word of words) {
      await changesKey(world, ann);
      await ann.says(word);
      await world.clock.sleep(60 * DAY_MS);
    }
    await ann.says('Autumn');
    const { read } = await findsAll(world, ben);
    expect(read).toEqual(['Winter', ...words, 'Autumn']);
  },
);

test.each([
  ['a newcomer', 'stays'],
  ['a newcomer', 'was removed'],
  ['a member who was away for months', 'stays'],
  ['a member who was away for months', 'was removed'],
])(
  'on a later visit, too, %s finds what was said before the room changed its key, by a writer who %s',
  async (reader, fate) => {
    const { world, ann, ben } = await createRoom();
    const { clock } = world;
    const cem = createPerson(world, 'Cem', { device: { archive: createMemoryArchive() } });
    const said = Array.from({ length: 150 }, (_, day) => `Day ${day}`);
    if (reader !== 'a newcomer') await cem.comes();
    await cem.goes();
    for (const text of said) {
      await ben.says(text);
      await clock.sleep(DAY_MS);
    }
    await ann.here().rekey({ removed: fate === 'was removed' ? [ben.pubkey] : [] });
    await clock.sleep(60 * DAY_MS);
    await ann.says('Summer');
    await cem.comes();
    await clock.pass(10_000);
    ann.here().letIn(cem.pubkey);
    await clock.pass(60_000);
    // the screen asks for one page by itself
    const page = cem.here().chat.loadOlder();
    await clock.pass(10_000);
    await page;
    await cem.goes();
    await clock.sleep(DAY_MS);
    await ann.says('Autumn');
    const all = [...said, 'Summer', 'Autumn'];
    expect(await findsAll(world, cem)).toEqual({ read: all, found: new Set(all) });
  },
);

test.each([
  ['before they had the room’s present key', false],
  ['as it came', true],
])('a newcomer who has looked back %s misses nothing when they do so again', async (_, isSlow) => {
  const { world, ann, ben } = await createRoom();
  await ben.says('Winter');
  await changesKey(world, ann);
  await ann.says('Spring');
  await world.clock.sleep(60 * DAY_MS);
  await ann.says('Summer');
  for (const person of [ann, ben]) await person.goes();
  const line = world.relay.connect();
  let isHeldBack = isSlow;
  let answersLate = () => {};
  const transport: typeof line = {
    ...line,
    subscribe(filters, take, onEnd, ...rest) {
      const answer: typeof onEnd = (...end) => {
        if (isHeldBack && filters[0]?.until !== undefined) answersLate = () => onEnd?.(...end);
        else onEnd?.(...end);
      };
      return line.subscribe(filters, take, answer, ...rest);
    },
  };
  const cem = createPerson(world, 'Cem', { device: { archive: createMemoryArchive(), transport } });
  await cem.comes();
  const page = cem.here().chat.loadOlder();
  await world.clock.pass(10_000);
  await ann.comes();
  await world.clock.pass(30_000);
  isHeldBack = false;
  answersLate();
  await page;
  for (let more = 0; more < 2; more++) {
    const next = cem.here().chat.loadOlder();
    await world.clock.pass(10_000);
    await next;
  }
  expect(cem.reads()).toEqual(['Ben: Winter', 'Ann: Spring', 'Ann: Summer']);
});

test('what was said under the first key comes back where an earlier version forgot it', async () => {
  const { world, ann, ben } = await createRoom();
  await ben.says('Winter');
  await ben.goes();
  await changesKey(world, ann, 2);
  const archive = createMemoryArchive();
  const kept: KeptEpoch[] = [];
  const cem = createPerson(world, 'Cem', { device: { archive }, on: { epoch: (epoch) => void kept.push(epoch) } });
  await cem.comes();
  await cem.goes();
  const { left: _, ...forgetful } = kept.at(-1) as KeptEpoch;
  const past = forgetful.past.filter(({ epoch }) => epoch > 0);
  const later = createPerson(world, 'Cem', { room: { epoch: { ...forgetful, past } }, device: { archive } });
  await world.clock.sleep(90 * DAY_MS);
  await later.comes();
  expect(await findsAll(world, later)).toEqual({ read: ['Winter'], found: new Set(['Winter']) });
});

const photo = (name: string) => ({
  url: `https://files.example/${name}`,
  sha256: name.repeat(64),
  key: 'a'.repeat(64),
});

/** The conversation as a person sees it once they have looked back as far as it goes. */
async function seesAll({ clock }: World, person: Person) {
  await scrollsBack(clock, person);
  return buildConversation(person.here().chat.messages()).stream.map(({ retracted, shown }) =>
    retracted ? 'retracted' : [shown.text, ...(shown.attachments ?? []).map(({ sha256 }) => sha256[0])].join(' '),
  );
}

test.each<{ how: string; text?: string; options: (id: string) => MessageOptions; seen: string; newcomer: string }>([
  { how: 'retracted it', options: (retracts) => ({ retracts }), seen: 'retracted', newcomer: 'retracted' },
  {
    how: 'corrected it',
    text: 'The code is new',
    options: (replaces) => ({ replaces, attachments: [photo('c'), photo('d')] }),
    seen: 'The code is new c d',
    newcomer: `${CORRECTED_LATER} c`,
  },
  {
    how: 'taken back a photo',
    options: (replaces) => ({ replaces, attachments: [photo('b')] }),
    seen: 'The code is 4711 b',
    newcomer: 'The code is 4711 b',
  },
  {
    how: 'only added a photo',
    options: (replaces) => ({ replaces, attachments: [photo('b'), photo('c'), photo('d')] }),
    seen: 'The code is 4711 b c d',
    newcomer: 'The code is 4711 b c',
  },
])(
  'newcomers do not read the old words of a message whose writer has taken back $how under a key that members have forgotten',
  async ({ text = 'The code is 4711', options, seen, newcomer }) => {
    const { world, ann, ben } = await createRoom();
    await ben.here().chat.send('The code is 4711', { attachments: [photo('b'), photo('c')] });
    await world.clock.pass(1000);
    await ben.says('Winter');
    const id = ben.here().chat.messages()[0]?.id ?? '';
    await changesKey(world, ann);
    await world.clock.sleep(40 * DAY_MS);
    await ben.goes();
    await ben.comes();
    await seesAll(world, ben);
    await ben.here().chat.send(text, options(id));
    await world.clock.pass(1000);
    await ben.goes();
    for (let change = 0; change < 2; change++) {
      await changesKey(world, ann);
      await world.clock.sleep(60 * DAY_MS);
    }
    await ann.goes();
    await ann.comes();
    const cem = createPerson(world, 'Cem', { device: { archive: createMemoryArchive() } });
    await cem.comes();
    await world.clock.pass(30_000);
    expect(await seesAll(world, cem)).toEqual([newcomer, 'Winter']);
    expect(await seesAll(world, ann)).toEqual([seen, 'Winter']);
  },
);

test('two devices of one person say only once what relays first refused, also about a hundred messages', async () => {
  const { world, ann } = await createRoom();
  const { clock, relay } = world;
  const identity = localIdentity(generateDeviceKeys().secretKey);
  const createDevice = () =>
    createPerson(world, 'Cem', { person: { identity }, device: { archive: createMemoryArchive() } });
  const [laptop, phone] = [createDevice(), createDevice()];
  const isUnderFirstKey = (event: NostrEvent) => event.kind === KINDS.CHAT && tagValue(event, 'd') === roomId;
  const count = () => relay.events.filter(isUnderFirstKey).length;
  await laptop.comes();
  for (let said = 0; said < 100; said++) {
    await laptop.here().chat.send(`Word ${said}`);
    await clock.pass(2100);
  }
  await clock.pass(3_600_000);
  await changesKey(world, ann);
  relay.refuse = (event) => (isUnderFirstKey(event) ? { error: new Error('rate-limited') } : null);
  for (const { id } of laptop.here().chat.messages()) {
    await laptop.here().chat.send(RETRACTED, { retracts: id });
    await clock.pass(2100);
  }
  await laptop.goes();
  expect(count()).toBe(100);

  relay.refuse = () => null;
  for (let visit = 0; visit < 3; visit++) {
    await Promise.all([laptop.comes(), phone.comes()]);
    await clock.pass(300_000);
    expect(count()).toBe(200);
    await Promise.all([laptop.goes(), phone.goes()]);
    await changesKey(world, ann);
    await clock.sleep(20 * DAY_MS);
  }
  const dan = createPerson(world, 'Dan');
  await dan.comes();
  await clock.pass(30_000);
  expect(new Set(await seesAll(world, dan))).toEqual(new Set(['retracted']));
});

test.each(['another device', 'another window', 'a device whose disk is full'])(
  'what was taken back long after a change of the key is not said again by %s',
  async (other) => {
    const { world, ann } = await createRoom();
    const { clock, relay } = world;
    const archive = createMemoryArchive();
    let isFull = false;
    const keep: typeof archive.keep = (...kept) => void (isFull || archive.keep(...kept));
    const identity = localIdentity(generateDeviceKeys().secretKey);
    const device = { deviceSk: generateDeviceKeys().secretKey, archive: { ...archive, keep } };
    const laptop = createPerson(world, 'Cem', { person: { identity }, device });
    const second = createPerson(world, 'Cem', {
      person: { identity },
      device: other === 'another device' ? { archive: createMemoryArchive() } : device,
    });
    const present = other === 'a device whose disk is full' ? [laptop] : [laptop, second];
    const count = () => relay.events.filter(({ kind, tags }) => kind === KINDS.CHAT && tags[0]?.[1] === roomId).length;
    async function lookBack(): Promise<void> {
      for (const person of present) await person.comes();
      for (const person of present) await scrollsBack(clock, person);
      await clock.pass(60_000);
    }

    await lookBack();
    for (let word = 0; word < 20; word++) await laptop.says(`Word ${word}`);
    await clock.pass(3_600_000);
    await changesKey(world, ann);
    for (const person of present) await person.goes();
    await clock.sleep(60 * DAY_MS);
    // on the first visit they learn of the new key, and from the second one on relays are not asked under the old one
    await lookBack();
    for (const person of present) await person.goes();
    await lookBack();
    isFull = other === 'a device whose disk is full';
    for (const { id } of laptop.here().chat.messages()) {
      await laptop.here().chat.send(RETRACTED, { retracts: id });
      await clock.pass(3000);
    }
    for (let visit = 0; visit < 3; visit++) {
      await clock.pass(60_000);
      expect(count()).toBe(40);
      for (const person of present) await person.goes();
      await clock.sleep(DAY_MS);
      await lookBack();
    }
  },
);

test.each(['before', 'after'])(
  'a relay that refuses old dates does not keep a person from taking back newer words %s the old ones',
  async (order) => {
    const { world, ann, ben } = await createRoom();
    const { clock, relay } = world;
    await ben.says('Long ago');
    await clock.sleep(400 * DAY_MS);
    await ben.says('The code is 4711');
    await clock.pass(60_000);
    await changesKey(world, ann);
    const refuseAfter = (days: number) => {
      const oldest = clock.nowMs() / 1000 - days * 86_400;
      relay.refuse = ({ created_at }) => (created_at < oldest ? { error: new Error('invalid: too old') } : null);
    };
    refuseAfter(0);
    const [old, newer] = ben.here().chat.messages();
    for (const message of order === 'before' ? [newer, old] : [old, newer]) {
      await ben.here().chat.send(RETRACTED, { retracts: message?.id });
      await clock.pass(1000);
    }
    refuseAfter(365);
    await clock.pass(300_000);
    await ben.goes();
    await changesKey(world, ann);
    await clock.sleep(60 * DAY_MS);
    await changesKey(world, ann);
    await ann.goes();
    await ann.comes();
    const cem = createPerson(world, 'Cem');
    await cem.comes();
    expect(await seesAll(world, cem)).toEqual(['Long ago', 'retracted']);
  },
);
