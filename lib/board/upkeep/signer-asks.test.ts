import { expect, test, vi } from 'vitest';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import { createLife } from '../../flow/life.ts';
import type { BoardPerson } from '../ports.ts';
import { createSignerAsks } from './signer-asks.ts';

/** Ann has some boards open. */
function createAnn() {
  const clock = createFakeClock();
  const answers: { resolve(text: string): void; reject(error: unknown): void }[] = [];
  const ask = () => new Promise<string>((resolve, reject) => answers.push({ resolve, reject }));
  const signer = { pubkey: 'ann', signEvent: vi.fn(), nip44: { encrypt: ask, decrypt: ask } };
  const person = { ...createLife(), pubkey: 'ann', signer } as BoardPerson;
  const window = { isVisible: true };
  const openBoard = () => {
    const askAgain = vi.fn();
    const asks = createSignerAsks({ person, clock, isVisible: () => window.isVisible, askAgain });
    return { asks, askAgain, decrypt: () => asks.person.signer.nip44.decrypt('ben', 'sealed') };
  };
  return { clock, answers, window, openBoard };
}

test('a board whose turn it was not asks as soon as the signer has answered another one', async () => {
  const { answers, openBoard } = createAnn();
  const [garden, choir] = [openBoard(), openBoard()];
  const asking = garden.decrypt();
  expect(choir.asks.mayAsk()).toBe(false);
  expect(choir.askAgain).not.toHaveBeenCalled();
  answers[0]?.resolve('secret');
  expect(await asking).toBe('secret');
  expect([garden.askAgain.mock.calls.length, choir.askAgain.mock.calls.length]).toEqual([0, 1]);
  expect(choir.asks.mayAsk()).toBe(true);
});

test('a person who has refused is left alone until they come back to the window', async () => {
  const { answers, window, openBoard } = createAnn();
  const { asks, askAgain, decrypt } = openBoard();
  const asking = expect(decrypt()).rejects.toThrow('no');
  answers[0]?.reject(new Error('no'));
  await asking;
  asks.look();
  expect(asks.mayAsk()).toBe(false);
  window.isVisible = false;
  asks.look();
  window.isVisible = true;
  expect([asks.mayAsk(), askAgain.mock.calls.length]).toEqual([true, 0]);
});

test('a person who presses for it is asked anew after a failure, and not twice while the signer shows the question', async () => {
  const { clock, answers, openBoard } = createAnn();
  const { asks, askAgain, decrypt } = openBoard();
  const asking = expect(decrypt()).rejects.toThrow('away');
  await clock.pass(2000);
  asks.tryNow();
  expect(asks.mayAsk()).toBe(false);
  answers[0]?.reject(new Error('Your signer is away.'));
  await asking;
  expect(asks.mayAsk()).toBe(false);
  askAgain.mockClear();
  asks.tryNow();
  expect([asks.mayAsk(), askAgain.mock.calls.length]).toEqual([true, 1]);
});

test('a person who has woken their phone and presses is asked anew, although the phone had a minute for the first question', async () => {
  const { clock, answers, openBoard } = createAnn();
  const [garden, choir] = [openBoard(), openBoard()];
  const unheard = expect(garden.decrypt()).rejects.toThrow();
  await clock.pass(20_000);
  choir.asks.tryNow();
  await unheard;
  expect([choir.asks.mayAsk(), garden.askAgain.mock.calls.length]).toEqual([true, 1]);
  const asking = choir.decrypt();
  // an answer to the first question lets no board ask beside the second one
  answers[0]?.resolve('late');
  await clock.pass(0);
  expect(garden.asks.mayAsk()).toBe(false);
  answers[1]?.resolve('secret');
  expect(await asking).toBe('secret');
});

test('a person who signs in again while their signer from before keeps silent is asked by the new one', async () => {
  const { answers, openBoard } = createAnn();
  const { asks, askAgain, decrypt } = openBoard();
  const asking = expect(decrypt()).rejects.toThrow('gone');
  asks.returned();
  askAgain.mockClear();
  answers[0]?.reject(new Error('gone'));
  await asking;
  expect([asks.mayAsk(), askAgain.mock.calls.length]).toEqual([true, 1]);
});
