/*
 * Tests the signal channel, which numbers what it sends, repeats it until it is confirmed and
 * filters what it receives. The first three tests drive one end by hand and look at what it
 * transmits and delivers. The last one connects two ends over a link that loses, doubles and
 * delays signals, lets them talk at random, and then checks what must have arrived once the link
 * is calm.
 */
import { expect, test, vi } from 'vitest';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { seededRandom } from '../../../testing/moody-relay.ts';
import { seeds } from '../../../testing/seeds.ts';
import type { CallSignal } from './call-signal.ts';
import { createSignalChannel, type SignalChannel } from './signal-channel.ts';

const [ANN, BEN] = ['a'.repeat(16), 'b'.repeat(16)];
const ice = (candidate: string): CallSignal => ({ type: 'ice', candidate });
const settle = () => Promise.resolve();

function oneEnd({ opener }: { opener?: { conn: string; seq: number } } = {}) {
  const clock = createFakeClock(undefined, settle);
  const [transmit, deliver] = [vi.fn<(signal: CallSignal) => void>(), vi.fn<(signal: CallSignal) => void>()];
  // A constant random value makes the times of the repeats predictable.
  const needs = { gen: 2, conn: ANN, opener, clock, random: () => 0.5, transmit, deliver };
  const channel = createSignalChannel({ ...needs, localDescription: () => undefined });
  // Empties the record as it reads it, so each call returns only what was sent since the last. A
  // bare `sent()` discards the first transmissions.
  const sent = () => transmit.mock.calls.splice(0).map(([signal]) => signal);
  // Addresses a signal from Ben's connection to Ann's. The given fields come last, so a test can
  // replace `conn` or `peerConn`.
  const from = (signal: CallSignal) => channel.receive({ gen: 2, conn: BEN, peerConn: ANN, ...signal });
  return { clock, channel, sent, from, deliver };
}

test('unconfirmed signals are repeated more and more rarely, and neighbouring candidates are sent together', async () => {
  const { clock, channel, sent, from } = oneEnd();
  for (const signal of [{ type: 'offer' } as const, ice('2'), ice('3'), ice('4')]) channel.send(signal);
  sent();
  const times: number[] = [];
  for (let second = 1; second <= 31; second++) {
    await clock.pass(1000);
    const again = sent();
    if (again.length === 0) continue;
    times.push(second);
    expect(again).toMatchObject([
      { type: 'offer', seq: 1 },
      { type: 'ice', first: 2, seq: 4, candidates: ['2', '3', '4'] },
    ]);
  }
  // The gaps are 1, 2, 4 and then 8 seconds, where they stop growing.
  expect(times).toEqual([1, 3, 7, 15, 23, 31]);
  // the far side is there, and has not received it
  for (let copy = 0; copy < 10; copy++) channel.remind();
  // Ten reminders in a row cause one repeat, of the offer and the joined candidates.
  expect(sent()).toHaveLength(2);
  // One confirmation covers all numbers up to 4.
  from({ type: 'ack', ack: 4 });
  await clock.pass(60_000);
  expect([sent(), channel.queueDepth]).toEqual([[], 0]);

  for (const signal of [ice('5'), { type: 'answer', re: 1 } as const, ice('7'), ice('8')]) channel.send(signal);
  sent();
  channel.reconnected();
  // The answer goes first. Candidate 5 stays alone because a group stands for all numbers in its
  // range, and 5 to 8 would include the answer's 6.
  expect(sent()).toMatchObject([
    { type: 'answer', seq: 6 },
    { first: 5, seq: 5 },
    { first: 7, seq: 8 },
  ]);
});

test('only signals of the connection that answers this one are accepted', async () => {
  const { clock, channel, sent, from, deliver } = oneEnd();
  channel.send({ type: 'offer' });
  sent();
  // Ben's own first connection, which he gives up for this one
  channel.receive({ type: 'ice', gen: 2, conn: 'c'.repeat(16), seq: 2, candidate: 'x' });
  from({ type: 'answer', re: 1, seq: 1 });
  // Ben's answer has settled which connection is the far side, so another `conn` is ignored, and
  // so is a signal meant for another `peerConn`.
  from({ type: 'ice', conn: 'c'.repeat(16), seq: 2, candidate: 'x' });
  from({ type: 'ice', peerConn: 'd'.repeat(16), seq: 2, candidate: 'x' });
  expect(deliver.mock.calls).toMatchObject([[{ type: 'answer' }]]);
  await clock.pass(200);
  expect(sent()).toMatchObject([{ type: 'ack', ack: 1, peerConn: BEN }]);

  for (let copy = 0; copy < 10; copy++) channel.receive({ type: 'offer', gen: 1, seq: 1, conn: BEN });
  // Ten signals of an older attempt bring a single `sync`, which tells the far side the current
  // number.
  expect(sent()).toEqual([{ type: 'sync', gen: 2, conn: ANN }]);
});

test('an earlier version never repeats which offer it withdrew to give an answer', async () => {
  const { clock, channel, from, deliver, sent } = oneEnd();
  from({ type: 'answer', seq: 1 });
  const offer = channel.send({ type: 'offer' });
  from({ type: 'ice', seq: 3, candidate: 'x' });
  // An answer without `re` that came before the offer does not count, and the candidate waits
  // until an answer names this offer.
  expect(deliver).not.toHaveBeenCalled();
  from({ type: 'answer', re: offer, seq: 5 });
  expect(deliver.mock.calls).toMatchObject([[{ candidate: 'x' }], [{ type: 'answer' }]]);
  await clock.pass(200);
  // Numbers 2 and 4 never came, yet 5 is confirmed: the channel does not wait for what lies before
  // an answer.
  expect(sent().at(-1)).toMatchObject({ type: 'ack', ack: 5 });
});

/** Loses, doubles and delays the signals of two channels, until it is switched off. */
function createPair(seed: number) {
  const random = seededRandom(seed);
  const clock = createFakeClock(undefined, settle);
  let isCalm = false;
  // `far` is a function because Ann's end is made before Ben's exists.
  const end = (conn: string, far: () => SignalChannel, opener?: { conn: string; seq: number }) => {
    const heard: CallSignal[] = [];
    const carry = (signal: CallSignal) => clock.later(() => far().receive(signal), isCalm ? 10 : random() * 3000);
    const channel = createSignalChannel({
      gen: 1,
      conn,
      opener,
      clock,
      random,
      transmit(signal) {
        // `talk` sometimes sends 80 candidates at once, and a reader refuses more than 64 in one
        // signal.
        if (signal.candidates) expect(signal.candidates.length).toBeLessThanOrEqual(64);
        if (isCalm || random() >= 0.3) carry(signal);
        // Drawn separately from the loss above, so a signal may arrive twice, once or not at all.
        if (!isCalm && random() < 0.2) carry(signal);
      },
      deliver: (signal) => void heard.push(signal),
      localDescription: () => undefined,
    });
    return { channel, heard, sent: [] as CallSignal[], dropped: new Set<number>() };
  };
  const ann: ReturnType<typeof end> = end(ANN, () => ben.channel);
  const ben: ReturnType<typeof end> = end(BEN, () => ann.channel, { conn: ANN, seq: 1 });
  const calm = () => {
    isCalm = true;
  };
  return { ann, ben, random, clock, calm };
}

async function talk(seed: number): Promise<void> {
  const { ann, ben, random, clock, calm } = createPair(seed);
  for (let step = 0; step < 150; step++) {
    const [speaker, other] = random() < 0.5 ? [ann, ben] : [ben, ann];
    const chance = random();
    const offer = speaker.channel.outstandingOffer;
    // Null when the other side has no open offer or this one has answered it already.
    const toAnswer = speaker.sent.some(({ re }) => re === other.channel.outstandingOffer)
      ? null
      : other.channel.outstandingOffer;
    const say = (signal: CallSignal) => speaker.sent.push({ ...signal, seq: speaker.channel.send(signal) });
    const takeBack = () => {
      if (offer === null) return;
      speaker.channel.drop(offer);
      speaker.dropped.add(offer);
    };
    if (chance < 0.1) takeBack();
    else if (offer === null && chance < 0.15) say({ type: 'offer' });
    else if (toAnswer !== null && speaker.heard.some(({ seq }) => seq === toAnswer) && chance < 0.4) {
      // An open offer of one's own is withdrawn before the other side's is answered.
      takeBack();
      say({ type: 'answer', re: toAnswer });
    } else for (let count = random() < 0.02 ? 80 : 1; count > 0; count--) say(ice(`${speaker.sent.length}`));
    if (random() < 0.1) speaker.channel.reconnected();
    await clock.pass(random() * 1000);
  }
  calm();
  // A minute leaves time for several repeats even at the longest gap.
  await clock.pass(60_000);

  for (const [speaker, listener] of [
    [ann, ben],
    [ben, ann],
  ] as const) {
    expect(speaker.channel.queueDepth).toBe(0);
    const descriptions = listener.heard.filter(({ type }) => type !== 'ice').map(({ seq }) => seq);
    // Fails for a repeat such as 1, 5, 5 as well as for a wrong order such as 5, 1.
    expect(descriptions).toEqual([...new Set(descriptions)].toSorted((a, b) => (a ?? 0) - (b ?? 0)));
    const candidates = new Set(listener.heard.flatMap(({ candidate, candidates = [] }) => [candidate, ...candidates]));
    const lastAnswer = listener.heard.findLast(({ type }) => type === 'answer')?.seq ?? 0;
    for (const { type, candidate, seq = 0, re } of speaker.sent) {
      // Candidates older than the last answer heard may be missing. If that answer was 5, number 4
      // may be lost but 6 must be there.
      if (type === 'ice' && seq > lastAnswer) expect(candidates).toContain(candidate);
      if (type === 'offer' && !speaker.dropped.has(seq)) expect(descriptions).toContain(seq);
      // An answer need not arrive when the listener has withdrawn the offer it belongs to.
      if (type === 'answer' && re !== undefined && !listener.dropped.has(re)) expect(descriptions).toContain(seq);
    }
  }
}

test('over unreliable relays everything arrives in the end: descriptions once and in their order', async () => {
  for (const seed of seeds('1')) {
    await talk(seed).catch((error) => {
      // The seed makes the failing run repeatable.
      throw new Error(`seed ${seed}`, { cause: error });
    });
  }
});
