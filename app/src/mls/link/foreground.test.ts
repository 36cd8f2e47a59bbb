/*
 * Runs the foreground's `run` against dialogs made with `createLife`, checking what a caller gets
 * when operations overlap, fail or lose their dialog. Gates hold a step open until the test
 * releases it, so the order of events is fixed without timers. The list `told` records that order.
 * The last test passes an operation on to a vault, to show that its end also reaches code that
 * kept a context made from it.
 */
import { expect, test } from 'vitest';
import { toHex } from '../../../../lib/crypto/bytes.ts';
import { sha256 } from '../../../../lib/crypto/hash.ts';
import { createLife } from '../../../../lib/flow/life.ts';
import { person } from '../../../../lib/mls/formats/formats-fixture.ts';
import { createPersonAsked, createVaults, ORIGIN } from '../../../../lib/mls/vault/vault-fixture.ts';
import { createOperationForeground } from './foreground.ts';
import { createGate } from './link-fixture.ts';

const NOTHING = toHex(sha256(new Uint8Array()));

test('one thing is done at a time, and it ends with all that it began', async () => {
  const { run } = createOperationForeground();
  const dialog = createLife();
  const end = createGate<void>();
  const told: string[] = [];
  const first = run(dialog, async (operation) => {
    // The handler stays pending until the gate opens. `perform` awaits `close()` in its `finally`,
    // so the value 'first' is ready early but reaches the caller only after 'closed' was told.
    operation.onClose(() => end.passed.then(() => told.push('closed')));
    return 'first';
  }).finally(() => told.push('first'));
  // Refused at once and not queued: this work is never called, so 'second' is missing from `told`
  // below.
  expect(await run(dialog, async () => told.push('second'))).toEqual({ state: 'busy' });
  end.open();
  expect(await first).toEqual({ state: 'done', value: 'first' });
  expect(told).toEqual(['closed', 'first']);
  // An error passes through to the caller while the dialog is open, yet the foreground is freed,
  // or 'third' would get "busy".
  const failing = run(dialog, async () => {
    throw new Error('The disk is full.');
  });
  await expect(failing).rejects.toThrow('The disk is full.');
  expect(await run(dialog, async () => 'third')).toEqual({ state: 'done', value: 'third' });
});

test('what comes after the dialog has closed is wiped, and the next dialog waits for its end', async () => {
  const { run } = createOperationForeground();
  const [dialog, next] = [createLife(), createLife()];
  const answer = createGate<Uint8Array>();
  const secret = Uint8Array.of(1, 2);
  const told: string[] = [];
  const first = run(dialog, async () => {
    const keys = [await answer.passed];
    told.push('first');
    return { keys };
  });
  // Not awaited: the dialog must stop being current while the work still waits for its answer.
  void dialog.close();
  // The running operation is no longer current, so this call waits for its end and does not get
  // "busy".
  const second = run(next, async () => told.push('next'));
  answer.open(secret);
  expect(await first).toEqual({ state: 'interrupted' });
  await second;
  // The bytes lay in an array inside an object, and the same `secret` is now zeros: the wipe goes
  // into nested values and works in place.
  expect([told, secret]).toEqual([['first', 'next'], new Uint8Array(2)]);
  expect(await run(dialog, async () => told.push('late'))).toEqual({ state: 'interrupted' });
  expect(told).toHaveLength(2);
});

test('a person is not asked to sign for an operation that is over', async () => {
  const { vault } = (await createVaults()).openWindow();
  const { asked, ask } = createPersonAsked();
  const { run } = createOperationForeground();
  const request = {
    v: 1,
    box: 'b'.repeat(64),
    method: 'GET',
    path: '/qmls/v1/capabilities',
    payload: NOTHING,
  } as const;
  const done = await run(createLife(), async (operation) => {
    const context = vault.context(ORIGIN, person, operation);
    await vault.overview(context);
    return { context, signed: await vault.signBoxRequestV1(context, request, ask) };
  });
  if (done.state !== 'done') throw new Error(done.state);
  expect(done.value.signed).toMatchObject({ ok: true });
  // The context outlives its operation here. The refusal comes before `ask`, so the person was
  // asked once in all.
  expect(await vault.signBoxRequestV1(done.value.context, request, ask)).toEqual({ ok: false, refusal: 'stale' });
  expect(asked).toHaveLength(1);
});
