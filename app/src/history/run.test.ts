/*
 * Runs the whole recovery, from relay to box to search index, with the relay, the box, the phone
 * and the clock played by test doubles. setUp wires these together, and each press is one complete
 * run that loads its progress from the same records, so a second press goes on where the first one
 * saved. Work that waits on the fake clock has to go through whilePassing, which moves time on
 * until that work is done. The tests then compare what the box kept, what the index holds and
 * where the saved windows stand.
 */
import { expect, test } from 'vitest';
import { conversationKey, encryptNip44 } from '../../../lib/crypto/nip44.ts';
import { publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import { nowSeconds } from '../../../lib/flow/clock.ts';
import { type NostrEvent, signEvent } from '../../../lib/nostr/event.ts';
import { createBox } from '../../../testing/box.ts';
import { createFakeClock, type FakeClock } from '../../../testing/fake-clock.ts';
import {
  createInboxRelay,
  createMemoryRecords,
  createPhone,
  createWriter,
  openInbox,
} from '../people/inbox/inbox-fixture.ts';
import { boxDeletionBarrier, deleteImportedItem } from './delete-item.ts';
import { createHistoryIndex } from './history-index.ts';
import { createHistoryIndexStore } from './index-store.ts';
import { openBox } from './open-box.ts';
import { createMessageOpener } from './open-messages.ts';
import { loadRecoveryProgress, recoveryWindows, saveRecoveryProgress } from './progress.ts';
import { type RunReport, runRecovery } from './run.ts';

const annSk = new Uint8Array(32).fill(1);
const ANN = publicKeyOf(annSk);
const DAY = 86_400;

/** Lets time pass until the work is done. */
async function whilePassing<T>(clock: FakeClock, work: Promise<T>): Promise<T> {
  let isDone = false;
  const settled = work.finally(() => {
    isDone = true;
  });
  // A rejection that comes while the loop is still passing time would otherwise count as
  // unhandled. The caller gets it all the same, since settled itself is returned.
  settled.catch(() => {});
  while (!isDone) await clock.pass(500);
  return settled;
}

/**
 * Gives each setUp its own store name, "run 0", "run 1" and so on, so that no test finds the
 * documents of another.
 */
let indexes = 0;

/** Ann has a box at home, and a signer on her phone. People has opened nothing. */
function setUp() {
  const clock = createFakeClock();
  const now = () => nowSeconds(clock);
  const relay = createInboxRelay(clock, 'wss://relay.example/');
  const phone = createPhone(clock, annSk);
  const isOff = () => ({ mayUseRelays: true, isOn: false, isOnline: true, isVisible: true });
  const inbox = openInbox([relay], {
    account: ANN,
    clock,
    records: createMemoryRecords(),
    signer: () => phone.signer,
    conditions: isOff,
  });
  const records = createMemoryRecords();
  const name = `run ${indexes++}`;
  const index = createHistoryIndex({ store: createHistoryIndexStore(async () => name), clock });
  // What the box says goes to the same relay that the run reads from, so its answers can turn up
  // among the history.
  const box = createBox({ keeperSk: annSk, say: relay.take, now });
  // Counts only what the line to the box asks of its signer. Messages are opened with the phone's
  // signer, which keeps its own count.
  const asked = { encrypt: 0, sign: 0 };
  const signer = {
    pubkey: ANN,
    async encrypt(peer: string, text: string) {
      asked.encrypt++;
      return encryptNip44(text, conversationKey(annSk, peer));
    },
    async signEvent(event: Parameters<typeof signEvent>[0]) {
      asked.sign++;
      return signEvent(event, annSk);
    },
  };
  const open = () =>
    openBox({
      account: ANN,
      node: box.node,
      relays: [relay.url],
      clock,
      random: Math.random,
      signer,
      inbox,
      openPool: relay.openPool,
      async publish(event) {
        relay.take(event);
        box.hear(event);
      },
    });

  // Progress is loaded and a new line opened for each press, so runs share only the records, the
  // index, the inbox and the doubles. Without arguments the signal never aborts and the reports
  // are dropped.
  async function press(signal = new AbortController().signal, onReport = (_report: RunReport) => {}) {
    const progress = await loadRecoveryProgress(records, ANN, box.node);
    const line = await open();
    const opener = createMessageOpener({ account: ANN, clock, inbox });
    const report = await runRecovery({
      progress,
      windows: recoveryWindows(progress, [relay.url], now()),
      records,
      index,
      box: line,
      openMessages: opener.open,
      clock,
      signal,
      onReport,
    });
    opener.close();
    line.close();
    return report;
  }
  // Newest first and ten minutes apart unless told otherwise: Note 0 is dated now, and Note 129
  // lies 129 × 600 = 77,400 seconds back, still within one day.
  const notes = (count: number, secondsBack = (at: number) => at * 600) =>
    Array.from({ length: count }, (_, at) => {
      const note = { kind: 1, created_at: now() - secondsBack(at), tags: [], content: `Note ${at}` };
      const event = signEvent(note, annSk);
      relay.events.set(event.id, event);
      return event;
    });
  const untils = async () => (await loadRecoveryProgress(records, ANN, box.node)).windows.map(({ until }) => until);
  return {
    clock,
    now,
    relay,
    phone,
    box,
    index,
    records,
    asked,
    notes,
    untils,
    open: () => whilePassing(clock, open()),
    press: (...how: Parameters<typeof press>) => whilePassing(clock, press(...how)),
  };
}

test('both sides of a conversation come home, and the signer is asked four times for each request', async () => {
  const { clock, relay, phone, box, index, asked, press } = setUp();
  const [ann, ben] = [createWriter(clock, Math.random, annSk), createWriter(clock, Math.random)];
  // Even numbers are Ann's and odd ones Ben's. Ann's own messages come as the copy whose reader is
  // Ann, since she could not open the one meant for Ben.
  for (let at = 0; at < 40; at++) {
    const { copy } = await (at % 2
      ? ben.writes(ANN, `Ben ${at}`)
      : ann.writes(ben.pubkey, `Ann ${at}`, { reader: ANN }));
    relay.events.set(copy.id, copy);
  }
  const report = await press();
  expect(report).toMatchObject({ problem: null, messages: { stored: 40 }, closed: 0, finished: 2 });
  // Ann wrote the even numbers, so the six hits are 2, 20, 22, 24, 26 and 28. The participant is
  // Ben although Ann is the author, as it names the other side.
  expect(await index.search('ann 2')).toMatchObject([
    { participant: ben.pubkey },
    { participant: ben.pubkey },
    { participant: ben.pubkey },
    { participant: ben.pubkey },
    { participant: ben.pubkey },
    { participant: ben.pubkey },
  ]);
  const questions = asked.encrypt + asked.sign + phone.asked;
  // Each of the 40 copies costs two questions on top, because a gift wrap holds a seal that has to
  // be decrypted in its turn.
  expect(questions).toBe(4 * box.requests + 2 * 40);
  // what the box has said is no history
  const { requests } = box;
  // Were the box's answers taken for history, this press would hand them over and the number of
  // requests would rise.
  expect(await press()).toMatchObject({ problem: null, closed: 0 });
  expect([box.requests, box.kept.size]).toEqual([requests, 40]);
});

test('a relay that gives few at a time is read to the end, and the next press finds what is new', async () => {
  const { clock, now, relay, box, index, notes, untils, press } = setUp();
  // 130 notes at 50 a time need at least three reads, so the window has to move between pages.
  relay.most = 50;
  const begun = now();
  notes(130);
  await press();
  expect([box.kept.size, await index.count()]).toEqual([130, 130]);
  // One relay has two windows, one for each class, and both end thirty days back even though only
  // notes were there to read.
  expect(await untils()).toEqual([begun - 30 * DAY, begun - 30 * DAY]);
  await clock.pass(3000);
  notes(1, () => 1);
  // The note before this one is newer than the start of the first run, and this one is older than
  // the thirty days already read. The second press must therefore look both ways to reach 132.
  notes(1, () => 45 * DAY);
  await press();
  expect(box.kept.size).toBe(132);
});

test('one event that is too large, a refused one and a lost answer are no end, and are named', async () => {
  const { now, relay, box, index, notes, press } = setUp();
  const [first] = notes(20);
  // 600 tags of about 73 characters each make some 43,800 characters, in an event that must be
  // counted as too large without holding up the notes beside it.
  const tags = Array.from({ length: 600 }, (_, at) => ['p', at.toString(16).padStart(64, '0')]);
  const followed = signEvent({ kind: 3, created_at: now() - 60, tags, content: '' }, annSk);
  relay.events.set(followed.id, followed);
  box.refused.add(first?.id ?? '');
  box.mood = 'loses-answer';
  const { outcomes, tooLarge, problem } = await press();
  // Of 20 notes the refused one is missing from the index, which leaves 19. The large event was
  // never kept by the box, so it is not indexed either.
  expect([problem, outcomes.get('refused'), tooLarge, await index.count()]).toEqual([null, 1, 1, 19]);
});

test('with a full box no window moves, and with room again the next press brings everything', async () => {
  const { box, index, notes, untils, now, press } = setUp();
  notes(20);
  box.mood = 'full';
  const report = await press();
  // A box error stops its window without becoming the problem of the run. The window for messages
  // has nothing to hand over and still finishes, hence 1 and not 2.
  expect([report.outcomes.get('box error: full'), report.finished]).toEqual([1, 1]);
  // The larger value belongs to the notes, whose window must stay within the last day so that the
  // same page is read again.
  expect(Math.max(...(await untils()))).toBeGreaterThan(now() - DAY);
  box.mood = 'forgets-outcome';
  expect((await press()).outcomes.get('box error: incomplete receipt')).toBe(1);
  await press();
  expect([box.kept.size, await index.count()]).toEqual([20, 20]);
});

test('a box that is gone ends the run, as does a signer that sleeps, and nothing is given up', async () => {
  const { clock, relay, phone, box, index, notes, press } = setUp();
  notes(3);
  box.mood = 'gone';
  expect((await press()).problem).toBe('Private migration request timed out waiting for the box receipt.');
  box.mood = 'well';
  const { copy } = await createWriter(clock, Math.random).writes(ANN, 'Are you there?');
  relay.events.set(copy.id, copy);
  // The phone falls asleep once the box has answered for something, so the box can hold a message
  // that nobody could open yet. Windows are saved only after a page is searchable, which is why
  // the next press reads that page again.
  const sleeping = await press(undefined, ({ outcomes }) => {
    if (outcomes.size > 0) phone.mood = 'asleep';
  });
  expect(sleeping.problem).not.toBeNull();
  phone.mood = 'awake';
  expect((await press()).problem).toBeNull();
  expect((await index.search('')).map(({ text }) => text).sort()).toEqual([
    'Are you there?',
    'Note 0',
    'Note 1',
    'Note 2',
  ]);
});

test('a run that is stopped goes on with the next press, and each item is there once', async () => {
  const { relay, box, index, notes, press } = setUp();
  relay.most = 20;
  notes(100);
  const stop = new AbortController();
  // The count of pages covers both classes and goes up before a page is handed over, so the stop
  // falls in the middle of the second page.
  await press(stop.signal, ({ pages }) => pages === 2 && stop.abort());
  expect(await index.count()).toBeLessThan(100);
  await press();
  // Items handed over a second time are answered as duplicates, which a run treats like stored
  // ones. That fills the gaps in the index without adding copies.
  expect([await index.count(), box.kept.size]).toEqual([100, 100]);
});

test('what was deleted stays away, also when the box hears of it later', async () => {
  const { records, box, index, notes, open, press, clock } = setUp();
  const [first, second] = notes(5) as [NostrEvent, NostrEvent];
  await press();
  const line = await open();
  const recordPrivateTombstone = (id: string) => boxDeletionBarrier(line, id);
  const deleting = deleteImportedItem({ eventId: first.id, index, recordPrivateTombstone });
  expect(await whilePassing(clock, deleting)).toEqual({ box: 'recorded', device: 'removed' });
  line.close();

  // From here the state is built by hand that a deletion leaves behind when the box did not hear
  // of it: gone from the index, and its id among the untold.
  await index.remove(second.id);
  const progress = await loadRecoveryProgress(records, ANN, box.node);
  // The answers on this line came outside a run, so no run has noted them. Without this the next
  // press would meet them on the relay as new events.
  const passedOver = [...progress.passedOver, ...line.answers];
  await saveRecoveryProgress(records, { ...progress, passedOver, untold: [second.id] });
  await press();
  // Five notes less two leave three. The first barrier comes from the deletion above, the second
  // from the untold id, which the run reports before it reads any window.
  expect([await index.count(), [...box.barriers], box.kept.size]).toEqual([3, [first.id, second.id], 3]);
  expect((await loadRecoveryProgress(records, ANN, box.node)).untold).toEqual([]);
});

test('after many requests they leave one a second, so that relays take what the person writes meanwhile', async () => {
  const { clock, box, open } = setUp();
  const line = await open();
  const times: number[] = [];
  const askAll = async () => {
    for (let at = 0; at < 153; at++) {
      await line.ask({ op: 'delete', id: at.toString(16).padStart(64, '0') });
      times.push(clock.steadyMs());
    }
  };
  await whilePassing(clock, askAll());
  // After slice(1), the entry at a given index is compared with the one just before it in times,
  // so 153 requests give 152 gaps.
  const paused = times.slice(1).filter((time, at) => time - (times[at] as number) >= 1000);
  // Three gaps of a second or more fit 150 requests that go out freely and three that wait.
  expect([paused.length, box.requests]).toEqual([3, 153]);
});
