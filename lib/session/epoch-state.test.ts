import { expect, test } from 'vitest';
import { type NostrEvent, signEvent } from '../nostr/event.ts';
import { createEpochState, type EpochState } from './epoch-state.ts';
import { createRekeyLedger } from './rekey-ledger.ts';

const secret = (epoch: number, branch = 0) => new Uint8Array(32).fill(epoch + 100 * branch);
const rekey = (created_at: number) =>
  signEvent({ kind: 1462, created_at, tags: [], content: '' }, new Uint8Array(32).fill(1));
const begin = (epoch: number, branch = 0) =>
  createEpochState({ epoch, secret: secret(epoch, branch) }, createRekeyLedger());
const MONTH = 30 * 24 * 60 * 60;

/** Adds an epoch to the state. Returns whether the room's present key has changed. */
function hold(state: EpochState, epoch: number, at: number, branch = 0, event: NostrEvent = rekey(at)): boolean {
  const before = state.current;
  state.hold({ epoch, secret: secret(epoch, branch), rekey: event, now: at, after: state.at(epoch - 1)[0] });
  return state.current !== before;
}

test('of two rival keys every device ends with the same one, whatever their order of arrival', () => {
  const [early, late] = [rekey(10), rekey(20)];
  const [one, other] = [early, late].map(() => begin(0)) as [EpochState, EpochState];
  expect([hold(one, 1, 10, 0, early), hold(one, 1, 20, 1, late)]).toEqual([true, false]);
  expect([hold(other, 1, 20, 1, late), hold(other, 1, 10, 0, early)]).toEqual([true, true]);
  for (const state of [one, other]) {
    expect(state.current.secret).toEqual(secret(1));
    expect(state.past()).toHaveLength(2);
    expect(state.pastSecrets(30).map(({ epoch }) => epoch)).toEqual([0]);
  }

  // the room continued from the later one, so that is the one that others get
  const losing = one.at(1)[1];
  one.hold({ epoch: 2, secret: secret(2), rekey: rekey(30), now: 30, after: losing });
  expect(one.pastSecrets(30).map((past) => past.secret)).toEqual([secret(1, 1), secret(0)]);
});

test('a key from an earlier visit is replaced as well, once relays have shown its rekey', () => {
  const state = begin(1, 1);
  expect(hold(state, 1, 10)).toBe(false);
  const [mine] = state.at(1);
  if (mine) state.recognise(mine, rekey(20), mine, 20);
  expect(state.current.secret).toEqual(secret(1));
});

test('a key ends with the rekey that replaced it, or with the next known one', () => {
  const ledger = createRekeyLedger();
  const state = createEpochState({ epoch: 0, secret: secret(0) }, ledger);
  const times = () => [0, 1, 2, 3].map(state.leftAt);
  // another member gave the key two hours later, with the earlier ones that they had
  state.hold({ epoch: 3, secret: secret(3), now: 7200 });
  expect(times()).toEqual([7200, null, null, null]);
  const past = [1, 2].map((epoch) => ({ epoch, secret: secret(epoch), leftAt: epoch * 10 + 10 }));
  state.hold({ epoch: 3, secret: secret(3), past, now: 7200 });
  expect(times()).toEqual([20, 20, 30, null]);
  ledger.add({ epoch: 1, event: rekey(10) });
  expect(times()).toEqual([10, 20, 30, null]);

  // the room cannot have continued from a rival of the present key
  hold(state, 3, 40, 1);
  expect(state.past().map(({ leftAt, lost }) => [leftAt, lost])).toEqual([
    [10, undefined],
    [20, undefined],
    [30, undefined],
    [40, true],
  ]);
});

test('the last 32 epochs are held, and the last 16 of a month are handed on', () => {
  const state = begin(0);
  for (let epoch = 1; epoch <= 40; epoch++) hold(state, epoch, epoch * 10);
  expect([8, 9].map((epoch) => state.at(epoch).length)).toEqual([0, 1]);
  const past = state.pastSecrets(400).map(({ epoch }) => epoch);
  expect([past.length, past[0], past.at(-1)]).toEqual([16, 39, 24]);
  expect(state.pastSecrets(390 + MONTH).map(({ epoch }) => epoch)).toEqual([39, 38]);
});
