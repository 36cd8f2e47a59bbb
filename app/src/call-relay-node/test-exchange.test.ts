/*
 * Connects several exchanges to one in-memory relay under a fake clock, so that a question and its
 * answer travel the whole way through sealing, opening and the checks between. `setUp` shares the
 * clock, the relay and the mocked `run` among all who enter, and `run` shows whether a check took
 * place. The last test needs none of this: it hands plain findings to `judgeProbe`.
 */
import { expect, test, vi } from 'vitest';
import { judgeProbe } from '../../../lib/calls/ice/outside-probe.ts';
import type { RelayTestOutcome } from '../../../lib/calls/signals/relay-test.ts';
import { publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import { createLife } from '../../../lib/flow/life.ts';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { createMemoryRelay } from '../../../testing/memory-relay.ts';
import { HAS_LEFT, NOT_HOSTING } from './hosted/hosted-relay.ts';
import { createRelayTestExchange, type RelayTestNeeds } from './test-exchange.ts';

/**
 * The same byte gives the same key, so `enter(1, …)` acts as ANN and `enter(2, …)` as BEN.
 */
const key = (byte: number) => new Uint8Array(32).fill(byte);
const [ANN, BEN] = [publicKeyOf(key(1)), publicKeyOf(key(2))];
const ENDPOINT = `wirrel://${publicKeyOf(key(9))}?relay=wss%3A%2F%2Frelay.example%2F`;
const login = { urls: ['turn:198.41.0.4:3478?transport=udp'], username: 'u', credential: 'c' };

function setUp() {
  const clock = createFakeClock();
  const relay = createMemoryRelay();
  const run = vi.fn(async (): Promise<RelayTestOutcome> => ({ ok: true }));
  // `host` is the person whom this device's `testOffer` names as the relay's owner.
  // `hostedEndpoint` is what the device itself would ask about.
  const enter = (number: number, hostedEndpoint: string | null, host: string | null) => {
    const life = createLife();
    const participants = [
      { participant: 'a'.repeat(64), devices: [ANN] },
      { participant: 'b'.repeat(64), devices: [BEN] },
    ];
    const session = { roomId: 'f'.repeat(64), device: publicKeyOf(key(number)), participants: () => participants };
    const share = { hostedEndpoint, testOffer: () => ({ host, usable: true }), testLogin: async () => login };
    const needs = { session, transport: relay.connect(), clock, deviceSk: key(number), share, run };
    return { life, exchange: createRelayTestExchange(life, needs as unknown as RelayTestNeeds) };
  };
  return { clock, run, enter };
}

test('another device checks at most once a minute whether it reaches the relay', async () => {
  const { clock, run, enter } = setUp();
  const ann = enter(1, ENDPOINT, null).exchange;
  enter(2, null, 'a'.repeat(64));
  // The 1 ms after asking lets the signals and the answer through. The second question thus comes
  // about 58,001 ms after the first check and is declined, the third after about 60,002 ms, past
  // the pause of 60,000.
  const ask = async (waitMs = 0) => {
    await clock.pass(waitMs);
    const answer = ann.ask(BEN);
    await clock.pass(1);
    return answer;
  };
  expect(await ask()).toMatchObject({ ok: true });
  expect(await ask(58_000)).toMatchObject({ ok: false, stage: 'declined' });
  expect(await ask(2000)).toMatchObject({ ok: true });
  expect(run).toHaveBeenCalledTimes(2);
});

test('a member can have devices check their own relay, and no other one’s', async () => {
  const { clock, run, enter } = setUp();
  const ann = enter(1, ENDPOINT, null).exchange;
  // BEN takes the relay to be of 'c', but ANN belongs to 'a', so BEN stays silent instead of
  // declining.
  enter(2, null, 'c'.repeat(64));
  const answers = Promise.all([1, 2, 3, 4].map(() => ann.ask(BEN)));
  // Four questions are still open, which is the limit, so a fifth is refused at once.
  await expect(ann.ask(BEN)).rejects.toThrow(HAS_LEFT);
  // Exactly the time after which an unanswered question ends with null.
  await clock.pass(45_000);
  expect([await answers, run.mock.calls]).toEqual([[null, null, null, null], []]);
  await expect(enter(2, null, null).exchange.ask(ANN)).rejects.toThrow(NOT_HOSTING);
});

test('a probe says how far it came', () => {
  // Each case below changes one or two of these findings, so the expected stage follows from that
  // change.
  const seen = {
    turnHost: '198.41.0.4',
    hasRelayed: true,
    reflexive: ['8.8.8.8'],
    hosts: [],
    isProved: false,
    local: null,
  };
  expect(judgeProbe({ ...seen, isProved: true })).toEqual({ ok: true });
  expect(judgeProbe(seen)).toEqual({ ok: false, stage: 'inbound' });
  expect(judgeProbe({ ...seen, reflexive: [] })).toEqual({ ok: false, stage: 'stun' });
  expect(judgeProbe({ ...seen, hasRelayed: false })).toEqual({ ok: false, stage: 'allocate' });
  // The reflexive address now equals `turnHost`, which adds `sameNetwork` to good and bad outcomes
  // alike.
  const near = { ...seen, reflexive: ['198.41.0.4'] };
  expect(judgeProbe({ ...near, isProved: true })).toEqual({ ok: true, sameNetwork: true });
  expect(judgeProbe(near)).toEqual({ ok: false, stage: 'inbound', sameNetwork: true });
});
