import { beforeEach, expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { publicKeyOf } from '../../../../lib/crypto/nostr-keys.ts';
import { systemClock } from '../../../../lib/flow/clock.ts';
import { createLife } from '../../../../lib/flow/life.ts';
import { createSecondHand } from '../../../../lib/flow/second-hand.ts';
import { createMemoryStore } from '../../../../lib/storage/memory-store.ts';
import { createSharedStore } from '../../records/stores.ts';
import { type ChannelChecks, createChannelChecks } from './channel-checks.ts';
import { showVerifyDialog } from './verify-dialog.tsx';

const [ANN, BEN] = [1, 2].map((byte) => publicKeyOf(new Uint8Array(32).fill(byte))) as [string, string];

beforeEach(() => {
  document.body.innerHTML = '';
});

/** Each hears the other at once. */
function setUp() {
  const people = new Map<string, ChannelChecks>();
  const person = (own: string, other: string) => {
    const checks = createChannelChecks({
      roomId: 'a'.repeat(64),
      own,
      clock: systemClock,
      store: createSharedStore(createMemoryStore()),
      lock: (_name, work) => work(),
      isBlocked: () => false,
      send: async (text) => void setTimeout(() => people.get(other)?.receive(own, text)),
    });
    people.set(own, checks);
    return checks;
  };
  const [ann, ben] = [person(ANN, BEN), person(BEN, ANN)];
  const onCompared = vi.fn();
  const show = (checks: ChannelChecks, peer: string) =>
    showVerifyDialog(document, {
      checks,
      peer,
      name: 'Ben',
      checkedAs: null,
      onCompared,
      life: createLife(),
      seconds: createSecondHand(systemClock),
    });
  return { ann, ben, show, onCompared };
}
const press = (name: string) => page.getByRole('button', { name }).click();

test('one asks, the other accepts, and both find the same words', async () => {
  const { ann, ben, show, onCompared } = setUp();
  show(ann, BEN);
  await press('Start word check');
  await expect.element(page.getByRole('status')).toHaveTextContent('Waiting for the other person.');
  await expect.poll(() => ben.with(ANN)).toHaveLength(1);
  const [asked] = ben.with(ANN);
  await ben.accept(asked?.request.id ?? '');
  await expect.element(page.getByRole('status')).toHaveTextContent('Compare both sets of words');
  const wordsOfBen = () => ben.with(ANN).map((check) => ben.wordsOf(check))[0];
  await expect.poll(wordsOfBen).toBeTruthy();
  const words = wordsOfBen();
  for (const word of `${words?.theySay} ${words?.youSay}`.split(' ')) {
    await expect.element(page.getByText(word, { exact: true }).first()).toBeVisible();
  }
  await press('They match, mark them checked');
  await expect.poll(() => onCompared).toHaveBeenCalledOnce();
  expect(document.querySelector('dialog')).toBeNull();
});

test('a member who is asked to compare words may decline', async () => {
  const { ann, ben, show } = setUp();
  await ann.start(BEN);
  await expect.poll(() => ben.with(ANN)).toHaveLength(1);
  show(ben, ANN);
  await expect.element(page.getByRole('status')).toHaveTextContent('They asked to compare words.');
  await press('Decline check');
  await expect.element(page.getByRole('status')).toHaveTextContent('Start a new check');
});
