import { expect, test, vi } from 'vitest';
import { createLife } from '../../flow/life.ts';
import type { BoardPerson } from '../ports.ts';
import { createSignerAsks } from './signer-asks.ts';

function createPerson() {
  const answers: { resolve(text: string): void; reject(error: unknown): void }[] = [];
  const ask = () => new Promise<string>((resolve, reject) => answers.push({ resolve, reject }));
  const signer = { pubkey: 'ann', signEvent: vi.fn(), nip44: { encrypt: ask, decrypt: ask } };
  return { person: { ...createLife(), pubkey: 'ann', signer } as BoardPerson, answers };
}

test('a board whose turn it was not asks as soon as the signer has answered another one', async () => {
  const { person, answers } = createPerson();
  const [first, second] = [vi.fn(), vi.fn()];
  const [garden, choir] = [first, second].map((again) => createSignerAsks(person, () => true, again));
  const asking = garden?.person.signer.nip44.decrypt('ben', 'sealed');
  expect(choir?.mayAsk()).toBe(false);
  expect(second).not.toHaveBeenCalled();
  answers[0]?.resolve('secret');
  expect(await asking).toBe('secret');
  expect([first.mock.calls.length, second.mock.calls.length, choir?.mayAsk()]).toEqual([0, 1, true]);
});

test('a person who has refused is left alone until they come back to the window', async () => {
  const { person, answers } = createPerson();
  let isVisible = true;
  const again = vi.fn();
  const asks = createSignerAsks(person, () => isVisible, again);
  const asking = expect(asks.person.signer.nip44.decrypt('ben', 'sealed')).rejects.toThrow('no');
  answers[0]?.reject(new Error('no'));
  await asking;
  asks.look();
  expect(asks.mayAsk()).toBe(false);
  isVisible = false;
  asks.look();
  isVisible = true;
  expect([asks.mayAsk(), again.mock.calls.length]).toEqual([true, 0]);
});

test('a person who has signed in again is asked anew, and not twice while the signer thinks', async () => {
  const { person, answers } = createPerson();
  const again = vi.fn();
  const asks = createSignerAsks(person, () => true, again);
  const asking = expect(asks.person.signer.nip44.decrypt('ben', 'sealed')).rejects.toThrow('away');
  asks.askAnew();
  expect(asks.mayAsk()).toBe(false);
  answers[0]?.reject(new Error('Your signer is away.'));
  await asking;
  expect(asks.mayAsk()).toBe(false);
  again.mockClear();
  asks.askAnew();
  expect([asks.mayAsk(), again.mock.calls.length]).toEqual([true, 1]);
});

test('a person who signs in again while their signer from before keeps silent is asked by the new one', async () => {
  const { person, answers } = createPerson();
  const again = vi.fn();
  const asks = createSignerAsks(person, () => true, again);
  const asking = expect(asks.person.signer.nip44.decrypt('ben', 'sealed')).rejects.toThrow('gone');
  asks.returned();
  again.mockClear();
  answers[0]?.reject(new Error('gone'));
  await asking;
  expect([asks.mayAsk(), again.mock.calls.length]).toEqual([true, 1]);
});
