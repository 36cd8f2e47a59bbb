/*
 * Runs the message composer against a made-up world whose clock, signer, relays, inbox lists and
 * stores each test can bend. A test sends or drafts something, lets the clock pass so that pending
 * work can run, and then looks at the phases, at what arrived on which relay and at what the
 * signer was asked. Many tests end or kill the program and start another in the same world, which
 * shows what survives on the disk.
 */
import { expect, it, test, vi } from 'vitest';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { createInboxRelay, createMemoryRecords, createPhone, openInbox } from '../inbox/inbox-fixture.ts';
import { ann, BEN, ben, createWritingAnn, never, ONE, OWN, TWO } from './write-fixture.ts';

const DAY = 86_400_000;
const YEAR = 365 * DAY;
const refuse = () => Promise.reject(new Error('blocked: not from here'));

/**
 * A fresh world with one started program. `phases` asks the composer anew at each call, so it
 * gives the present state of the messages to Ben.
 */
function begin() {
  const clock = createFakeClock();
  const world = createWritingAnn(clock);
  const program = world.start();
  const phases = () => program.composer.writtenTo(ben).map(({ phase }) => phase);
  return { clock, world, ...program, phases };
}

it('brings a message to the other one and to the own devices, and asks the signer four times', async () => {
  const { clock, world, composer, phases } = begin();
  composer.writeDraft(ben, '');
  composer.send(ben, 'Are you there?');
  await clock.pass(0);
  expect(phases()).toEqual(['sent']);
  expect(await world.benReads()).toMatchObject([{ author: ann, peer: ann, text: 'Are you there?' }]);
  // Ben's two relays get his copy first, the writer's own relay gets hers last.
  expect(world.arrived.map(([url]) => url)).toEqual([ONE, TWO, OWN]);
  // One encryption and one signature for each of the two copies.
  expect(world.asked).toEqual(['encrypt', 'sign', 'encrypt', 'sign']);
  // The last arrival is the own copy, and that same event must be the one recorded in the inbox.
  const copy = world.arrived.at(-1)?.[1];
  expect(world.recorded.at(-1)).toMatchObject({ status: 'sent', copy, message: { peer: ben } });
  // Once everything has arrived, neither the text nor the sealed events stay on the disk.
  expect([world.draftRecords.kept.size, world.unconfirmedRecords.kept.size]).toEqual([0, 0]);
});

it('says that a draft may be lost which a full disk did not take, until the disk has it', async () => {
  const log = vi.spyOn(console, 'warn').mockReturnValue();
  const { clock, world, composer } = begin();
  await clock.pass(0);
  // Just one write fails. The next one reaches the real store again.
  vi.spyOn(world.draftRecords, 'write').mockRejectedValueOnce(
    new DOMException('The disk is full.', 'QuotaExceededError'),
  );
  composer.writeDraft(ben, 'Are you');
  await clock.pass(0);
  expect(composer.mayLoseDrafts).toBe(true);
  // A change for somebody else is enough: keeping any draft also queues those the disk refused
  // before.
  composer.writeDraft(ann, '');
  await clock.pass(0);
  // The one record left is Ben's, as an empty draft is kept as no record at all.
  expect([composer.mayLoseDrafts, world.draftRecords.kept.size]).toEqual([false, 1]);
  log.mockRestore();
});

it('says in its tags which message is answered', async () => {
  const { clock, world, composer } = begin();
  // As no relay answers, the sealed message stays among the unconfirmed ones, where its tags can
  // be read.
  world.relay = never;
  composer.send(ben, 'Yes', '7'.repeat(64));
  await clock.pass(0);
  const [kept = ''] = world.unconfirmedRecords.kept.values();
  expect(JSON.parse(kept).rumor.tags).toEqual([
    ['p', ben],
    ['e', '7'.repeat(64)],
  ]);
});

it('dates messages of one second one after the other, unless the clock was set back', async () => {
  const { clock, world, composer } = begin();
  // Seconds between the date of each message and the clock, so 0 means dated right now.
  const ahead = () => composer.writtenTo(ben).map(({ sentAt }) => sentAt - clock.nowMs() / 1000);
  for (const text of ['One', 'Two', 'Three']) composer.send(ben, text);
  // The clock stands still between the three, so each is dated one second after the one before.
  expect(ahead()).toEqual([0, 1, 2]);
  // an answer stands below what it answers, though the other clock is ahead
  const message = { id: '', author: ben, text: '', members: [], sentAt: clock.nowMs() / 1000 + 9 };
  // Ben's message is dated 9 seconds ahead, so the answer must come at 10 to stand below it.
  world.threads.push({ peer: ben, messages: [message], unread: 1, sent: 0 });
  composer.send(ben, 'Answer');
  expect(ahead().at(-1)).toBe(10);
  // The earlier messages now lie about an hour ahead. Following them would date new ones far into
  // the future, so the next takes the clock's own time.
  clock.setBack(3_600_000);
  composer.send(ben, 'Four');
  expect(ahead().at(-1)).toBe(0);
});

it('waits for no relay that stays silent while another has the message', async () => {
  const { clock, world, composer, phases } = begin();
  // The first relay never settles. The message counts as sent with the second, and the own copy
  // does not wait either.
  world.relay = (url) => (url === ONE ? never() : Promise.resolve());
  composer.send(ben, 'One');
  await clock.pass(0);
  expect(phases()).toEqual(['sent']);
  expect(world.arrived.map(([url]) => url)).toEqual([TWO, OWN]);
});

test('a signer that sleeps keeps the text, and the next start has it in the field again', async () => {
  const { clock, world, composer, phases, end } = begin();
  world.signer = never;
  composer.send(ben, 'Asked before the phone slept');
  composer.writeDraft(ben, 'And one more thing');
  await clock.pass(60_000);
  // A whole minute without an answer does not turn into a failure here.
  expect(phases()).toEqual(['preparing']);
  await end();
  const { composer: next } = world.start();
  await clock.pass(0);
  // What was sent but not sealed goes above what stood in the field, joined by a line break.
  expect(next.draftFor(ben)).toBe('Asked before the phone slept\nAnd one more thing');
  expect(next.writtenTo(ben)).toEqual([]);
  expect(world.arrived).toEqual([]);
});

// Each round allows one more write before the disk falls silent, so the program dies at a
// different point each time.
test('a program that ends between any two writes loses no text, and offers none again that was sent', async () => {
  for (let writes = 1; writes <= 6; writes++) {
    const { clock, world, composer, die } = begin();
    await clock.pass(0);
    // Both stores count down together, because the order of writes across them is what matters.
    let left = writes;
    const records = [world.draftRecords, world.unconfirmedRecords].map((each) => {
      // Taken before the spy replaces it; looked up later, it would be the mock calling itself.
      const { write } = each;
      return vi.spyOn(each, 'write').mockImplementation((changes) => (left-- > 0 ? write(changes) : never()));
    });
    composer.send(ben, 'Hello');
    await clock.pass(1_000);
    // The next program needs a disk that works again.
    for (const each of records) each.mockRestore();
    die();
    const { composer: next } = world.start();
    await clock.pass(0);
    const arrived = (await world.benReads()).map(({ text }) => text);
    // The text may return to the field only if it neither arrived nor lies sealed. Otherwise it
    // could be sent twice as two different messages.
    const isSealed = next.writtenTo(ben).length > 0;
    // what is sealed is the same message to whoever has it
    expect(next.draftFor(ben), `after ${writes}`).toBe(arrived.length > 0 || isSealed ? '' : 'Hello');
  }
});

test.each([1, 2, 3, 4])(
  'a person who is blocked meanwhile gets nothing, and the text stands in the field alone (%i)',
  async (steps) => {
    const { clock, world, composer, end } = begin();
    world.signer = async (answer) => {
      // The number of requests so far picks the moment: with 2, Ben is blocked while his seal is
      // being signed; with 4, while that of the own copy is.
      if (world.asked.length === steps) world.blocked.add(ben);
      return answer;
    };
    composer.send(ben, 'Hello');
    await clock.pass(0);
    expect(world.arrived).toEqual([]);
    await end();
    // The second composer starts after the first has ended, so it shows that the disk agrees with
    // what the screen said.
    for (const each of [composer, world.start().composer]) {
      await clock.pass(0);
      expect(each.writtenTo(ben)).toEqual([]);
      expect(each.draftFor(ben)).toBe('Hello');
    }
  },
);

test('two tabs that write to the same person keep what the other one has typed', async () => {
  const { clock, world, composer, end } = begin();
  const other = world.start();
  await clock.pass(0);
  composer.writeDraft(ben, 'A long letter');
  await clock.pass(0);
  // This tab started before the letter was typed, so it does not know that text. Its own writes
  // must leave the text alone and may add only what waits.
  other.composer.send(ben, 'One moment');
  await clock.pass(0);
  other.composer.writeDraft(ben, 'And');
  await clock.pass(0);
  await Promise.all([end(), other.end()]);
  const { composer: next } = world.start();
  await clock.pass(0);
  // The later "And" gives way: a tab does not replace a text that it has neither read nor written.
  expect(next.draftFor(ben)).toBe('A long letter');
  // This program has read the letter, so it may clear it.
  next.writeDraft(ben, '');
  await clock.pass(0);
  expect(world.draftRecords.kept.size).toBe(0);
});

test('what waits for the signer belongs to the tab that sent it, for as long as there is one', async () => {
  const { clock, world, composer, die } = begin();
  let answer = () => {};
  const answered = new Promise<void>((resolve) => {
    answer = resolve;
  });
  // Each request hangs until `answer` is called, which keeps the messages unsealed throughout.
  world.signer = (given) => answered.then(() => given);
  composer.send(ben, 'One');
  await clock.pass(0);
  const other = world.start();
  await clock.pass(0);
  // The first tab still holds the lock of its message, so the second leaves it out.
  expect(other.composer.draftFor(ben)).toBe('');
  other.composer.send(ben, 'Two');
  await clock.pass(0);
  die();
  const { composer: third } = world.start();
  await clock.pass(0);
  // The dead tab no longer holds "One", but "Two" still belongs to the living one.
  expect(third.draftFor(ben)).toBe('One');
  await other.end();
  const { composer: last } = world.start();
  await clock.pass(0);
  // "One" has become field text by now, while "Two" was still waiting and therefore goes above it.
  expect(last.draftFor(ben)).toBe('Two\nOne');
  answer();
});

test('what is sealed and has not arrived can be sent again after a start: the very same events', async () => {
  const { clock, world, composer, phases, end } = begin();
  const tried = new Set<string>();
  // Notes the id of each event that is offered, though none is taken.
  world.relay = (_url, { id }) => {
    tried.add(id);
    return refuse();
  };
  composer.send(ben, 'Hello');
  await clock.pass(0);
  expect(phases()).toEqual(['unconfirmed']);
  // Only the recipient's relays are listed, not the own one that refused as well.
  expect(composer.writtenTo(ben)[0]?.unconfirmed).toEqual([ONE, TWO]);
  await end();
  // also after starts with a wrong date
  for (const wrong of [YEAR, -YEAR]) {
    clock.setBack(wrong);
    const started = world.start();
    await clock.pass(0);
    await started.end();
    clock.setBack(-wrong);
  }

  const { composer: next } = world.start();
  await clock.pass(0);
  expect(next.draftFor(ben)).toBe('');
  const [message] = next.writtenTo(ben);
  expect(message).toMatchObject({ text: 'Hello', phase: 'unconfirmed' });
  // Ben's relays take it now and the own one does not, so only the writer's copy is still open.
  world.relay = (url) => (url === OWN ? refuse() : Promise.resolve());
  next.retry(message?.id ?? '');
  await clock.pass(0);
  expect(next.writtenTo(ben)[0]?.phase).toBe('copy-unconfirmed');
  world.relay = async () => {};
  next.retry(message?.id ?? '');
  await clock.pass(0);
  expect(next.writtenTo(ben)[0]?.phase).toBe('sent');
  // What arrives in the end has the ids that were refused at first: nothing was sealed again.
  expect(new Set(world.arrived.map(([, { id }]) => id))).toEqual(tried);
  // The second retry leaves out a relay that already has the message.
  expect(world.arrived.filter(([url]) => url === ONE)).toHaveLength(1);
  expect(world.asked).toHaveLength(4);
  expect(world.unconfirmedRecords.kept.size).toBe(0);
});

test.each([
  [28, true],
  [30, false],
  [31, false],
])(
  'a message that waited for %i days can be sent again only if its reader still finds it: %s',
  async (days, isOffered) => {
    const { clock, world, composer, phases, end } = begin();
    const inbox = createInboxRelay(clock, ONE);
    const records = createMemoryRecords();
    const phone = createPhone(clock, BEN);
    // Opens Ben's inbox for a minute and closes it. The records are shared between looks, so a
    // later look goes on from what an earlier one has kept.
    async function benLooks(): Promise<readonly string[]> {
      const shown = openInbox([inbox], { account: ben, clock, records, signer: () => phone.signer });
      await clock.pass(60_000);
      const texts = shown.threads.flatMap(({ messages }) => messages.map(({ text }) => text));
      await shown.close();
      return texts;
    }

    world.random = () => 0.999; // dated as far back as it may be
    world.relay = refuse;
    composer.send(ben, 'Hello');
    await clock.pass(0);
    const [{ id } = { id: '' }] = composer.writtenTo(ben);
    await clock.sleep(days * DAY);
    // This look comes before the message is delivered, so Ben's inbox has already read past the
    // day it was written.
    await benLooks();

    // Only what reaches Ben's first relay is put into his inbox; the others just accept.
    world.relay = async (url, event) => void (url === ONE && inbox.take(event));
    expect(phases()).toEqual(isOffered ? ['unconfirmed'] : []);
    composer.retry(id); // it may have stood on screen since yesterday
    await clock.pass(0);
    // Past the limit, a retry with an id from before must do nothing, so the relay holds no event.
    expect([phases(), inbox.events.size]).toEqual(isOffered ? [['sent'], 1] : [[], 0]);
    await end();
    const next = world.start();
    await clock.pass(0);
    expect(next.composer.writtenTo(ben)).toEqual([]);
    // what Ben is given within a day of his last look does not reach far back
    await clock.sleep(DAY * 0.9);
    await benLooks();
    await clock.sleep(DAY * 0.2);
    expect(await benLooks()).toEqual(isOffered ? ['Hello'] : []);
  },
);

// An absent entry leaves the usual relays, an empty list means none are named, and null that the
// list could not be had. The last value is true only where the recipient's own list is the
// obstacle.
test.each<[string, Partial<Record<'theirs' | 'mine', string[] | null>>, string, boolean]>([
  ['they have no inbox', { theirs: [] }, 'This person needs usable inbox relays', true],
  ['their inbox is this computer', { theirs: ['ws://localhost:8080/'] }, 'This person needs usable inbox relays', true],
  ['the writer has none', { mine: [] }, 'Publish your inbox relays in Settings', false],
  ['nobody has answered', { theirs: null }, 'Inbox relays could not be checked.', false],
])('says why a message stays here: %s', async (_name, { theirs, mine }, status, isUnreachable) => {
  const { clock, world, composer } = begin();
  if (theirs !== undefined) world.inboxes.set(ben, theirs && { relays: theirs });
  if (mine !== undefined) world.inboxes.set(ann, mine && { relays: mine });
  composer.send(ben, 'Hello');
  await clock.pass(0);
  const [message] = composer.writtenTo(ben);
  expect(message).toMatchObject({ phase: 'not-sent', status: expect.stringContaining(status), isUnreachable });
  // The relays are checked before the signer is bothered.
  expect(world.asked).toEqual([]);
  composer.takeBack(message?.id ?? '');
  expect(composer.draftFor(ben)).toBe('Hello');
  expect(composer.writtenTo(ben)).toEqual([]);
});

test.each<[string, string]>([
  ['nip46-sign_event-timeout', 'Your signer did not answer the request to sign your inbox copy.'],
  ['nip46-sign_event-publish-failed', 'Quendle could not reach your remote signer to sign your inbox copy.'],
  ['User rejected', 'Your signer refused to sign your inbox copy.'],
  ['out of order', 'Quendle could not sign your inbox copy.'],
])('when the signer fails with "%s", it goes on from there', async (failure, status) => {
  const { clock, world, composer } = begin();
  world.signer = async (answer) => {
    // The fourth request is the signature for the own copy. A retry makes it five, so the same
    // signer then answers.
    if (world.asked.length === 4) throw new Error(failure);
    return answer;
  };
  composer.send(ben, 'Hello');
  await clock.pass(0);
  const [message] = composer.writtenTo(ben);
  expect(message).toMatchObject({ phase: 'not-sent', status: expect.stringContaining(status) });
  composer.retry(message?.id ?? '');
  await clock.pass(0);
  // The three results from before are kept, and only the missing signature is asked for again.
  expect(world.asked.slice(4)).toEqual(['sign']);
  expect(await world.benReads()).toMatchObject([{ text: 'Hello', id: message?.id }]);
});

test('a seal that says something else is not sent, and made anew', async () => {
  const { clock, world, composer } = begin();
  // An encrypted text is a string and passes unchanged. A signed event comes back with a tag that
  // was not in the request.
  world.signer = async (answer) => (typeof answer === 'string' ? answer : { ...answer, tags: [['client', 'signer']] });
  composer.send(ben, 'Hello');
  await clock.pass(0);
  const [message] = composer.writtenTo(ben);
  expect(message?.status).toContain('Your signer returned an invalid seal for the recipient’s copy.');
  world.signer = async (answer) => answer;
  composer.retry(message?.id ?? '');
  await clock.pass(0);
  // The first two requests led to the bad seal. Its encryption is not reused, so all four steps
  // follow.
  expect(world.asked.slice(2)).toEqual(['encrypt', 'sign', 'encrypt', 'sign']);
});

test('a recipient who turns out to read on another relay gets there what was sent meanwhile', async () => {
  const { clock, world, composer } = begin();
  composer.send(ben, 'Hello');
  await clock.pass(0);
  const MOVED = 'wss://moved.example/';
  world.inboxes.set(ben, { relays: [TWO, MOVED] });
  // Makes the new list known. The second relay is on it too but has the message, so only the added
  // one is brought a copy.
  world.hearOf(ben);
  await clock.pass(0);
  expect(world.arrived.map(([url]) => url)).toEqual([ONE, TWO, OWN, MOVED]);

  // Ten minutes later a changed list no longer leads to another delivery: the count stays at four.
  await clock.pass(600_000);
  world.inboxes.set(ben, { relays: ['wss://later.example/'] });
  world.hearOf(ben);
  await clock.pass(0);
  expect(world.arrived).toHaveLength(4);
});
