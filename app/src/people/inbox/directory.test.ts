/*
 * Checks when a lookup of published inbox lists answers, what it says while relays are silent, and
 * when it asks again. setUp replaces the relays with questions that the test answers by hand, and
 * counts the pools that are open. A lookup reads kept lists before it subscribes, so tests let the
 * clock pass by 0 before they touch a question. Time moves only through the fake clock, which
 * makes the waits of 500 and 8,000 milliseconds exact.
 */
import { expect, test, vi } from 'vitest';
import { newSecretKey } from '../../../../lib/crypto/nostr-keys.ts';
import { nowSeconds } from '../../../../lib/flow/clock.ts';
import { type NostrEvent, signEvent } from '../../../../lib/nostr/event.ts';
import { copyEvents } from '../../../../lib/nostr/event-copies.ts';
import { inboxRelayListTemplate } from '../../../../lib/nostr/inbox-relays.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { createNostrDirectory, type PublishedInboxes } from './directory.ts';

const [annSk, benSk] = [1, 2].map((digit) => new Uint8Array(32).fill(digit)) as [Uint8Array, Uint8Array];
const list = (secretKey: Uint8Array, relay: string, createdAt: number) =>
  signEvent(inboxRelayListTemplate([relay], createdAt), secretKey);
/**
 * The public keys are read off a list signed for this purpose alone.
 */
const [ANN, BEN] = [annSk, benSk].map((key) => list(key, 'wss://a.example/', 0).pubkey) as [string, string];

/** Relays that answer by hand. */
function setUp({ relays = 1, copies = [] }: { relays?: number; copies?: readonly NostrEvent[] } = {}) {
  const clock = createFakeClock();
  const now = nowSeconds(clock);
  const questions: { give(...events: readonly NostrEvent[]): void; end(): void }[] = [];
  let isConfirmed = false;
  let open = 0;
  const directory = createNostrDirectory({
    clock,
    openPool() {
      open++;
      return {
        subscribe(_filters, onEvent, onStoredEnd) {
          questions.push({
            give(...events) {
              for (const event of events) onEvent(event, '', true);
            },
            end: () => onStoredEnd?.(),
          });
          return () => {};
        },
        query: async () => ({ events: copies, complete: true }),
        health: () => Array(relays).fill({ readEvidence: isConfirmed ? 'confirmed' : undefined }) as never,
        close: () => void open--,
      };
    },
  });
  const news: string[] = [];
  directory.onNews((pubkey) => news.push(pubkey));
  /** What is answered by now. */
  function asks(...pubkeys: readonly string[]) {
    const asked: { answer: PublishedInboxes | null } = { answer: null };
    void directory.lookUp(pubkeys).then((answer) => {
      asked.answer = answer;
    });
    // The object is returned before the answer is there and filled in later, so a test can see
    // that a lookup is still waiting.
    return asked;
  }
  const answered = () => {
    // Relays must be confirmed before the end is told, because the directory checks at that moment
    // whether anybody has answered.
    isConfirmed = true;
    questions.at(-1)?.end();
  };
  return { clock, now, directory, questions, news, asks, answered, open: () => open };
}

test('the answer comes soon after both lists, and a newer one that is late still counts', async () => {
  const { clock, now, questions, news, asks } = setUp();
  const both = asks(ANN, BEN);
  await clock.pass(0);
  questions[0]?.give(list(annSk, 'wss://old.example/', now - 9), list(benSk, 'wss://b.example/', now));
  // This list is an hour ahead and is dropped. Nobody is missing any more, so it does not start
  // the half second anew either.
  questions[0]?.give(list(annSk, 'wss://far.example/', now + 3600));
  await clock.pass(499);
  expect(both.answer).toBeNull();
  await clock.pass(1);
  expect(both.answer?.get(ANN)).toEqual({ relays: ['wss://old.example/'], createdAt: now - 9 });

  news.length = 0;
  // The first list is a second newer than the known one and is news. The second is older and
  // changes nothing, so Ann is told of once.
  questions[0]?.give(list(annSk, 'wss://new.example/', now - 8), list(annSk, 'wss://older.example/', now - 99));
  expect(news).toEqual([ANN]);
  const again = asks(ANN);
  await clock.pass(0);
  expect([again.answer?.get(ANN)?.relays, questions.length]).toEqual([['wss://new.example/'], 1]);
});

test('a caller gets the known list at once, and a newer one is asked for', async () => {
  const { clock, now, questions, asks } = setUp();
  asks(ANN);
  await clock.pass(0);
  questions[0]?.give(list(annSk, 'wss://a.example/', now));
  // An hour is longer than the five minutes for which a list counts as fresh, so a second question
  // goes out while the old list is given.
  await clock.pass(3_600_000);
  const later = asks(ANN);
  await clock.pass(0);
  expect([later.answer?.get(ANN)?.relays, questions.length]).toEqual([['wss://a.example/'], 2]);
});

test('silence does not mean that a person has no inbox, and the question stays until there is an answer', async () => {
  const { clock, questions, news, asks, answered, open } = setUp();
  const silent = asks(ANN);
  await clock.pass(8_000);
  questions[0]?.end();
  // Null means that nobody has answered. Once a relay has, the same person gets an empty list of
  // relays and the date 0.
  expect(silent.answer?.get(ANN)).toBeNull();

  answered();
  await clock.pass(0);
  expect([news, open()]).toEqual([[ANN], 0]);
  const after = asks(ANN);
  await clock.pass(0);
  expect(after.answer?.get(ANN)).toEqual({ relays: [], createdAt: 0 });
});

test('a caller who asks the same meanwhile waits for the same answer, and a later question takes the place of the first', async () => {
  const { clock, questions, asks, open } = setUp();
  const [one, two] = [asks(ANN), asks(ANN)];
  await clock.pass(8_000);
  expect([one.answer, two.answer].map((answer) => answer?.get(ANN))).toEqual([null, null]);
  // The first question is no longer awaited after eight seconds, so it is closed and replaced
  // instead of shared.
  asks(ANN);
  await clock.pass(0);
  expect([questions.length, open()]).toEqual([2, 1]);
});

test('a list from a day on which this clock was a year ahead does not stand in the way of the right one', async () => {
  const { clock, now, directory, questions, asks } = setUp();
  const year = 365 * 86_400;
  // A negative step back puts the clock a year ahead, so the wrong list is accepted. After the
  // return it lies in the future and counts as missing, which is why the lookup waits for the
  // right one.
  clock.setBack(-year * 1000);
  directory.learn(list(annSk, 'wss://wrong.example/', now + year));
  clock.setBack(year * 1000);
  await clock.pass(3_600_000);
  const later = asks(ANN);
  await clock.pass(0);
  questions[0]?.give(list(annSk, 'wss://a.example/', now));
  await clock.pass(500);
  expect(later.answer?.get(ANN)?.relays).toEqual(['wss://a.example/']);
});

test('copies that strangers have filled are read once, however many relays hold them', async () => {
  const read = vi.fn(() => '[]');
  const terms = { account: ANN, subject: 'inbox' } as const;
  const copies = copyEvents([list(annSk, 'wss://a.example/', 0)], terms, newSecretKey(), 0);
  // The getter counts how often a copy is read. Five relays give the same copies, which are told
  // apart by id before their content is touched.
  for (const copy of copies) Object.defineProperty(copy, 'content', { get: read });
  const { clock, asks, answered } = setUp({ relays: 5, copies });
  asks(ANN);
  await clock.pass(0);
  answered();
  await clock.pass(0);
  expect(read).toHaveBeenCalledOnce();
});
