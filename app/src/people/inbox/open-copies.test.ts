import { expect, test } from 'vitest';
import { pause } from '../../../../lib/flow/clock.ts';
import type { NostrEvent } from '../../../../lib/nostr/event.ts';
import { createFakeClock, settleQuickly } from '../../../../testing/fake-clock.ts';
import { createCopyOpener, type OpeningFailure } from './open-copies.ts';

const HOUR_MS = 3_600_000;

/** A signer that fails as the test says for each copy, or opens it. */
function setUp(failureOf: (id: string) => OpeningFailure | null) {
  const clock = createFakeClock(undefined, settleQuickly);
  const asked: string[] = [];
  const taken: string[] = [];
  async function ask(id: string): Promise<void> {
    asked.push(id);
    await pause(clock, 100);
    const failure = failureOf(id);
    if (failure) throw failure;
  }
  const opener = createCopyOpener({
    clock,
    open: ({ id }) => ask(id).then(() => ({ kind: 'nothing' })),
    prove: () => ask('proof'),
    judge: (failure) => failure as OpeningFailure,
    take: ({ id }) => taken.push(id),
    onChange() {},
  });
  opener.start();
  const add = (...ids: readonly string[]) => {
    for (const id of ids) opener.add({ id, content: id.startsWith('long') ? 'x'.repeat(60_000) : id } as NostrEvent);
  };
  return { clock, asked, taken, opener, add };
}

test('a signer that sleeps is asked ever more rarely, and for everything when it wakes', async () => {
  let isAsleep = true;
  const { clock, asked, taken, opener, add } = setUp(() => (isAsleep ? 'trouble' : null));
  add('a', 'b', 'c');
  await clock.pass(24 * HOUR_MS);
  expect(asked.length).toBeLessThan(320);
  expect([opener.signer, taken]).toEqual(['silent', []]);
  isAsleep = false;
  opener.start();
  await clock.pass(1_000);
  expect([opener.signer, taken.toSorted()]).toEqual(['answers', ['a', 'b', 'c']]);
});

test('a copy for which the signer never answers does not hold up the others for long', async () => {
  const { clock, taken, add } = setUp((id) => (id.startsWith('bad') ? 'trouble' : null));
  add(...Array.from({ length: 50 }, (_, index) => `bad ${index}`));
  await clock.pass(24 * HOUR_MS);
  add('good');
  await clock.pass(31_000);
  expect(taken).toEqual(['good']);
});

test('hundreds of copies that are too long for the way to the signer hold up no short one', async () => {
  const { clock, taken, opener, add } = setUp((id) => (id.startsWith('long') ? 'trouble' : null));
  add(...Array.from({ length: 256 }, (_, index) => `long ${index}`));
  await clock.pass(60_000);
  add('good');
  await clock.pass(31_000);
  expect(taken).toEqual(['good']);
  await clock.pass(HOUR_MS);
  expect(opener.signer).toBe('answers');
});

test('a refusal ends the asking until the person tries again, and loses nothing', async () => {
  let isAllowed = false;
  const { clock, asked, taken, opener, add } = setUp(() => (isAllowed ? null : 'refused'));
  add('a', 'b');
  await clock.pass(HOUR_MS);
  add('c');
  await clock.pass(HOUR_MS);
  expect([opener.signer, asked.length]).toEqual(['refuses', 1]);
  isAllowed = true;
  opener.start();
  await clock.pass(1_000);
  expect(taken.toSorted()).toEqual(['a', 'b', 'c']);
});

test('a copy is given up once a signer that opens others has failed with it twice, or at once by the key itself', async () => {
  const failures: Partial<Record<string, OpeningFailure>> = { one: 'unclear', two: 'unclear', forged: 'copy' };
  const { clock, asked, taken, add } = setUp((id) => failures[id] ?? null);
  add('good', 'one', 'two', 'forged');
  await clock.pass(HOUR_MS);
  expect(taken).toEqual(['good', 'forged', 'one', 'two']);
  // one question serves all that failed before it
  expect(asked).toEqual(['good', 'one', 'two', 'forged', 'proof', 'one', 'proof', 'two', 'proof']);
});

test.each<OpeningFailure>(['unclear', 'trouble', 'refused'])(
  'a signer that opens nothing at all proves nothing about a copy (%s)',
  async (ownFault) => {
    let isWell = false;
    const { clock, asked, taken, opener, add } = setUp((id) => {
      if (isWell) return null;
      return id === 'proof' ? ownFault : 'unclear';
    });
    add('a', 'b', 'c');
    await clock.pass(24 * HOUR_MS);
    expect(asked.length).toBeLessThan(700);
    expect([opener.signer, taken]).toEqual([ownFault === 'refused' ? 'refuses' : 'silent', []]);
    isWell = true;
    opener.start();
    await clock.pass(1_000);
    expect(taken.toSorted()).toEqual(['a', 'b', 'c']);
  },
);
