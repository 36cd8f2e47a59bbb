import { expect, test } from 'vitest';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { createMemoryRelay } from '../../../testing/memory-relay.ts';
import { nowSeconds } from '../../flow/clock.ts';
import { KINDS } from '../kinds.ts';
import { type EpochAnswer, encodeEpochGrant } from './epoch-request-wire.ts';
import { authority, authorityKeys, bytesFrom, createMember, roomId, roomKey } from './epochs-fixture.ts';
import { type FreshEpochOptions, requestFreshEpoch } from './fresh-epoch.ts';

const START = 1_767_225_600_000;

async function startAsking(changes: Partial<FreshEpochOptions> = {}) {
  const clock = createFakeClock(START);
  const relay = createMemoryRelay();
  const { device, credential } = await createMember(nowSeconds(clock));
  const left = new AbortController();
  let state: unknown = 'waiting';
  void requestFreshEpoch({
    transport: relay.connect(),
    clock,
    roomId,
    roomKey,
    authority,
    credential,
    deviceSk: device.secretKey,
    sealSks: () => [],
    floor: () => 2,
    timeoutMs: 20_000,
    signal: left.signal,
    ...changes,
  }).then(
    ({ epoch }) => {
      state = epoch;
    },
    (error) => {
      state = error.message;
    },
  );
  const requests = () => relay.events.filter(({ kind }) => kind === KINDS.EPOCH_REQUEST);

  /** Plays the authority's answer to one of the requests. Returns what the caller got. */
  async function answer(number: number, said: EpochAnswer | number) {
    const common = { secret: bytesFrom(32), removed: [], members: null, passed: [] };
    const grant = encodeEpochGrant({
      roomId,
      authoritySk: authorityKeys.secretKey,
      device: device.pubkey,
      request: requests().at(number)?.id ?? '',
      answer: typeof said === 'number' ? { epoch: said, ...common } : said,
      now: nowSeconds(clock),
    });
    await relay.connect().publish(grant);
    await clock.pass(0);
    return state;
  }
  return { clock, left, requests, answer, state: () => state };
}

test('asks three times, and accepts only a recent answer to the latest request', async () => {
  const { clock, requests, answer, state } = await startAsking();
  const sentAt: number[] = [];
  for (let second = 0; second <= 19; second++) {
    await clock.pass(second === 0 ? 0 : 1000);
    while (sentAt.length < requests().length) sentAt.push(second);
  }
  expect(sentAt).toEqual([0, 7, 14]);
  expect(await answer(0, 3)).toBe('waiting');
  expect(await answer(-1, 1)).toBe('waiting');
  expect(await answer(-1, { refused: 'unknown' })).toBe('waiting');
  expect(await answer(-1, 2)).toBe(2);
  await clock.pass(10_000);
  expect(state()).toBe(2);
});

test('says why the epoch was not confirmed', async () => {
  const silent = await startAsking();
  await silent.clock.pass(20_000);
  expect(silent.state()).toBe('room authority did not confirm admission');
  expect(silent.requests()).toHaveLength(3);

  const unknown = await startAsking();
  await unknown.clock.pass(0);
  expect(await unknown.answer(0, { refused: 'unknown' })).toBe('waiting');
  await unknown.clock.pass(20_000);
  expect(unknown.state()).toBe('nobody in this room has let you in yet');

  const removed = await startAsking();
  await removed.clock.pass(0);
  expect(await removed.answer(0, { refused: 'removed' })).toBe('you were removed from this room');

  const cancelled = await startAsking();
  cancelled.left.abort();
  await cancelled.clock.pass(20_000);
  expect(cancelled.state()).toBe('epoch admission cancelled');
  expect(cancelled.requests()).toHaveLength(1);

  const ended = await startAsking({ expiresAt: START / 1000 + 5 });
  await ended.clock.pass(7000);
  expect(ended.state()).toBe('epoch admission expired or clock moved backwards');

  const endless = await startAsking({ timeoutMs: 90_001 });
  await endless.clock.pass(0);
  expect(endless.state()).toBe('invalid fresh epoch deadline');
  expect(endless.requests()).toHaveLength(0);
});
