import { expect, test } from 'vitest';
import { type NostrEvent, signEvent } from '../nostr/event.ts';
import { createEpochState, type EpochState } from './epoch-state.ts';

const secret = (epoch: number, branch = 0) => new Uint8Array(32).fill(epoch + 100 * branch);
const rekey = (created_at: number) =>
  signEvent({ kind: 1462, created_at, tags: [], content: '' }, new Uint8Array(32).fill(1));
const MONTH = 30 * 24 * 60 * 60;

function hold(state: EpochState, epoch: number, at: number, branch = 0, event: NostrEvent = rekey(at)): boolean {
  return state.hold({ epoch, secret: secret(epoch, branch), rekey: event, at, after: state.at(epoch - 1)[0] });
}

test('every device ends with the same one of two rivals, in whatever order they come', () => {
  const [early, late] = [rekey(10), rekey(20)];
  const [one, other] = [early, late].map(() => createEpochState({ epoch: 0, secret: secret(0) })) as [
    EpochState,
    EpochState,
  ];
  expect([hold(one, 1, 10, 0, early), hold(one, 1, 20, 1, late)]).toEqual([true, false]);
  expect([hold(other, 1, 20, 1, late), hold(other, 1, 10, 0, early)]).toEqual([true, true]);
  for (const state of [one, other]) {
    expect(state.current.secret).toEqual(secret(1));
    expect(state.past()).toHaveLength(2);
    expect(state.pastSecrets(30).map(({ epoch }) => epoch)).toEqual([0]);
  }

  // the room has gone on from the later one: that is the one that others are told of
  const losing = one.at(1)[1];
  one.hold({ epoch: 2, secret: secret(2), rekey: rekey(30), at: 30, after: losing });
  expect(one.pastSecrets(30).map((past) => past.secret)).toEqual([secret(1, 1), secret(0)]);
});

test('a key from an earlier visit gives way as well, once relays have shown where it comes from', () => {
  const state = createEpochState({ epoch: 1, secret: secret(1, 1) });
  expect(hold(state, 1, 10)).toBe(false);
  const [mine] = state.at(1);
  expect(mine && state.recognise(mine, rekey(20))).toBe(true);
  expect(state.current.secret).toEqual(secret(1));
});

test('the last 32 epochs are held, and the last 16 of a month handed on', () => {
  const state = createEpochState({ epoch: 0, secret: secret(0) });
  for (let epoch = 1; epoch <= 40; epoch++) hold(state, epoch, epoch * 10);
  expect([8, 9].map((epoch) => state.at(epoch).length)).toEqual([0, 1]);
  const past = state.pastSecrets(400).map(({ epoch }) => epoch);
  expect([past.length, past[0], past.at(-1)]).toEqual([16, 39, 24]);
  expect(state.pastSecrets(390 + MONTH).map(({ epoch }) => epoch)).toEqual([39, 38]);
});
