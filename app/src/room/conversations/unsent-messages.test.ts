import { expect, test } from 'vitest';
import { KINDS, ROOM_EVENT_KINDS } from '../../../../lib/room/kinds.ts';
import { createFakeClock, settleQuickly } from '../../../../testing/fake-clock.ts';
import { createMemoryRelay } from '../../../../testing/memory-relay.ts';
import { createAnnsDevice, createReader, type Fate } from './windows-fixture.ts';

const HOUR = 3_600_000;

/** Ann at her device, and Ben, who reads what she writes and keeps the room. */
async function meet() {
  const world = { clock: createFakeClock(undefined, settleQuickly), relay: createMemoryRelay() };
  const { clock, relay } = world;
  const device = createAnnsDevice(world);
  const ben = await createReader(world);
  return {
    clock,
    relay,
    device,
    ben,
    reads: () => [...ben.read.values()],
    /** The device gets time while the work runs. */
    async during<T>(work: Promise<T>): Promise<T> {
      await clock.pass(1_000);
      return work;
    },
  };
}

test('what can still be undone goes out when its room is left, before the goodbye', async () => {
  const { clock, relay, device, during, reads } = await meet();
  device.settings.set('quendle.send-delay', '10');
  const window = await device.openWindow();
  await during(window.write('I am late'));
  expect(window.rows()).toMatchObject([{ text: 'I am late', actions: ['undo'] }]);

  await during(window.leave());
  expect(reads()).toEqual(['I am late']);
  expect(relay.events.slice(-2).map(({ kind }) => kind)).toEqual([KINDS.CHAT, ROOM_EVENT_KINDS.ROSTER]);
  await window.comeBack();
  await clock.pass(60_000);
  expect(reads()).toEqual(['I am late']);
});

test.each([0, 1, 2])('what was sent %i ms before its room is left goes out as well', async (milliseconds) => {
  const { clock, device, during, reads } = await meet();
  const window = await device.openWindow();
  await clock.pass(1_000);
  const written = window.write('On my way');
  await clock.pass(milliseconds);
  await during(window.leave());
  await written;
  expect(reads()).toEqual(['On my way']);
});

test('a message that this device cannot put into its archive stays in the outbox', async () => {
  const { clock, device, during } = await meet();
  const window = await device.openWindow();
  const isSaved = () => device.kept.has(`quendle.pending.${window.room.session.roomId}`);
  device.disk.isFull = true;
  await during(window.write('Not to be lost'));
  await clock.pass(60_000);
  expect([window.rows(), isSaved()]).toEqual([[], true]);

  device.disk.isFull = false;
  await during(window.leave());
  await during(window.comeBack());
  await clock.pass(60_000);
  expect([window.rows(), isSaved()]).toEqual([[], false]);
});

test('a message that another window has begun to send comes back when it is deleted or edited', async () => {
  const { clock, device, during, reads } = await meet();
  device.settings.set('quendle.send-delay', '10');
  const [one, other] = [await device.openWindow(() => 'lost'), await device.openWindow()];
  await during(one.write('Wait'));
  await during(other.leave());
  await during(other.comeBack());
  other.line.cut();
  const [message] = other.rows();
  expect(message).toMatchObject({ text: 'Wait', actions: ['undo'] });
  await during(one.leave());
  one.kill();

  const id = message?.id ?? '';
  await during(other.room.editPending(id));
  expect([other.room.draft.text, other.said.at(-1)?.text]).toEqual([
    '',
    'That message is already on its way, so it can no longer be edited here.',
  ]);
  expect(other.rows()).toMatchObject([{ id, actions: ['retry', 'delete'] }]);
  // now the person knows
  expect(await during(other.room.outbox.discard(id))).toBe(true);
  other.line.mend();
  await clock.pass(60_000);
  expect([other.rows(), reads(), device.kept.has(`quendle.pending.${other.room.session.roomId}`)]).toEqual([
    [],
    [],
    false,
  ]);
});

test('a message that is made anew in two windows is read once', async () => {
  const { clock, device, during, reads } = await meet();
  const one = await device.openWindow();
  one.line.cut();
  await during(one.write('Late'));
  const other = await device.openWindow();
  other.line.cut();
  await clock.sleep(25 * HOUR);
  for (const { line } of [one, other]) line.mend();
  await clock.pass(1_000);
  const [late] = one.rows();
  expect([late, ...other.rows()]).toMatchObject([{ actions: ['retry', 'edit', 'delete'] }, { id: late?.id }]);
  await during(Promise.all([one, other].map(({ room }) => room.outbox.retry(late?.id ?? ''))));
  await clock.pass(60_000);
  expect([reads(), one.rows(), other.rows()]).toEqual([['Late'], [], []]);
});

test('what a relay left without an answer may be out, whatever is said of it later', async () => {
  const { clock, device, ben, during, reads } = await meet();
  const fates: Fate[] = ['answer lost'];
  const window = await device.openWindow(() => fates.shift() ?? 'refused');
  window.line.ear.isDeaf = true;
  await during(window.write('Hello'));
  expect(reads()).toEqual(['Hello']);
  await clock.pass(20_000);
  expect(window.rows()).toMatchObject([{ actions: ['retry', 'delete'] }]);

  // under the new key it cannot be sent again, and its relay is asked for it
  await during(ben.session.rekey({}));
  await clock.pass(60_000);
  const [row] = window.rows();
  expect(row?.actions).toEqual(['retry', 'delete', 'diagnose']);
  await during(expect(window.room.outbox.retry(row?.id ?? '')).rejects.toThrow('your relays do not say'));
  window.line.ear.isDeaf = false;
  window.line.cut();
  window.line.mend();
  await clock.pass(10_000);
  expect([window.rows(), reads()]).toEqual([[], ['Hello']]);
});

test.each<Fate>(['not kept', 'passed on, not kept'])(
  'what was %s still says so when the person comes back',
  async (then) => {
    const { clock, device, during, reads } = await meet();
    let fate = then;
    const window = await device.openWindow(() => fate);
    await during(window.write('Hello'));
    const id = window.room.conversation.log.messages()[0]?.id ?? '';
    const mark = () => [window.room.delivery.stateOf(id), window.rows()];
    async function comeBack() {
      await during(window.leave());
      await window.comeBack();
      await clock.pass(10_000);
    }
    await clock.pass(10_000);
    expect(mark()).toEqual(['not-kept', []]);
    await comeBack();
    expect(mark()).toEqual(['not-kept', []]);

    fate = 'arrives';
    await comeBack();
    expect([mark(), reads()]).toEqual([['sent', []], ['Hello']]);
    expect(device.kept.has(`quendle.pending.${window.room.session.roomId}`)).toBe(false);
    await comeBack();
    expect(mark()).toEqual([null, []]);
  },
);

test('what was set aside for a correction stays in the box, below the message that comes back', async () => {
  const { device, during } = await meet();
  const window = await device.openWindow();
  await during(window.write('Tee at four?'));
  device.settings.set('quendle.send-delay', '10');
  await during(window.write('And cake'));
  const { draft, actions, editPending } = window.room;
  draft.write('A long new text');
  actions?.editLatest();
  expect(draft.text).toBe('Tee at four?');
  await during(editPending(window.rows()[0]?.id ?? ''));
  expect([draft.subject, draft.text]).toEqual([null, 'And cake\nA long new text']);
});

test.each([
  ['somebody else', false],
  ['a person who has blocked them', true],
])('an unsent message waits for its writer when %s opens the room at the same device', async (_, isBlocked) => {
  const { clock, relay, device, during, reads } = await meet();
  const ann = await device.openWindow();
  ann.line.cut();
  await during(ann.write('See you at six'));
  await during(ann.leave());
  const blocked = { has: () => isBlocked, onChange: () => () => {} };
  const eve = await createAnnsDevice({ clock, relay }, device, blocked).openWindow();
  await clock.pass(120_000);
  expect([eve.rows(), reads()]).toEqual([[], []]);

  await during(eve.leave());
  await device.openWindow();
  await clock.pass(60_000);
  expect(reads()).toEqual(['See you at six']);
});
