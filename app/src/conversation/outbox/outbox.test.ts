import { expect, test, vi } from 'vitest';
import { ConversationClosedError } from '../../../../lib/chat/errors.ts';
import type { Lock } from '../../../../lib/flow/lock.ts';
import { signEvent } from '../../../../lib/nostr/event.ts';
import { EventRejectedError } from '../../../../lib/nostr/relay-publisher.ts';
import { createFakeClock, type FakeClock } from '../../../../testing/fake-clock.ts';
import { followOtherWindows } from './follow-other-windows.ts';
import { createOutbox } from './outbox.ts';
import { createStorage } from './outbox-fixture.ts';
import { NotYetError, type PendingMessage, StorageStuckError } from './pending-message.ts';
import { createSavedMessages } from './saved-messages.ts';

const ROOM = 'ab'.repeat(32);
const KEY = `quendle.pending.${ROOM}`;
const SECRET = new Uint8Array(32).fill(2);
const MINUTE = 60_000;
const DAY = 24 * 60 * MINUTE;

/** What the windows of one program share. */
const createDevice = () => ({ ...createStorage(), clock: createFakeClock() });

/** A window that has the room open. */
function openWindow(device = createDevice(), isKept: Promise<void> = Promise.resolve()) {
  const world: { connected: boolean; route: string | null } = { connected: true, route: null };
  const acknowledged: string[] = [];
  const onStorageHold = vi.fn();
  const outbox = createOutbox({
    clock: device.clock,
    saved: createSavedMessages(device.store, device.lock, ROOM),
    connected: () => world.connected,
    route: () => world.route,
    onAcknowledged({ id }) {
      acknowledged.push(id);
      return isKept;
    },
    onStorageHold,
  });
  const states = () => outbox.messages().map(({ id, state }) => `${id} ${state}`);
  return { ...device, world, acknowledged, onStorageHold, outbox, states };
}

const accept = async () => {};

/** The next window may hold the lock before the last one hears that it has left it. */
const heardLate =
  (lock: Lock): Lock =>
  async (name, work) => {
    const done = await lock(name, work);
    await new Promise((resolve) => setTimeout(resolve));
    return done;
  };

function compose(clock: FakeClock, id: string, publish: PendingMessage['publish'] = accept): PendingMessage {
  const event = signEvent(
    { kind: 1460, created_at: Math.floor(clock.nowMs() / 1000), tags: [], content: id },
    SECRET,
    new Uint8Array(32),
  );
  return { id, channel: 'Chat', text: `text of ${id}`, files: [], event, publish, durable: true };
}

test('A message leaves when its hold ends, and can be undone until then', async () => {
  const { outbox, clock, kept, acknowledged } = openWindow();
  const publish = vi.fn(accept);
  await outbox.add(compose(clock, 'one', publish), 10_000);
  await outbox.add(compose(clock, 'two', publish), 10_000);

  await clock.pass(9_000);
  expect(publish).not.toHaveBeenCalled();
  expect((await outbox.take('one'))?.text).toBe('text of one');

  await clock.pass(1_000);
  expect(acknowledged).toEqual(['two']);
  expect(await outbox.take('two')).toBeNull();
  expect(publish).toHaveBeenCalledOnce();
  expect(kept.size).toBe(0);
});

test('Nothing can be taken back while a relay may be getting it', async () => {
  const { outbox, clock, states } = openWindow();
  await outbox.add(compose(clock, 'one', () => new Promise(() => {})));
  await clock.pass(0);
  expect(states()).toEqual(['one sending']);
  expect(await outbox.take('one')).toBeNull();
  expect(await outbox.discard('one')).toBe(false);
  expect(outbox.pending).toBe(1);
});

test('What no relay answered is tried with growing pauses, eight times', async () => {
  const { outbox, clock, states } = openWindow();
  const start = clock.nowMs();
  const tries: number[] = [];
  const publish = async () => {
    tries.push((clock.nowMs() - start) / 1000);
    throw new Error('no relay could be reached in time');
  };
  await outbox.add(compose(clock, 'one', publish));
  await clock.pass(20 * MINUTE);
  expect(tries).toEqual([0, 5, 20, 50, 110, 170, 230, 290]);
  expect(states()).toEqual(['one unknown']);

  // a new connection is a reason to try, and so is the person
  outbox.wake();
  await clock.pass(MINUTE);
  expect(tries).toHaveLength(9);
  await outbox.retry('one');
  await clock.pass(5_000);
  expect(tries).toHaveLength(11);
});

test.each([
  ['moved', new ConversationClosedError(), 1],
  ['refused', new EventRejectedError('every relay rejected the event (blocked)'), 8],
  ['waiting', new NotYetError('Waiting to move to the room’s node.'), 33],
  ['waiting', new StorageStuckError('Your node’s clock is wrong.'), 1],
])('A publication can end as %s: %s', async (state, error, tries) => {
  const { outbox, clock } = openWindow();
  const publish = vi.fn(async () => {
    throw error;
  });
  await outbox.add({ ...compose(clock, 'one', publish), storage: true });
  await clock.pass(30 * MINUTE);
  expect(publish).toHaveBeenCalledTimes(tries);
  expect(outbox.messages()[0]).toMatchObject({
    state,
    reason: error instanceof NotYetError ? error.message : null,
  });

  outbox.wakeStorage();
  await clock.pass(0);
  expect(publish).toHaveBeenCalledTimes(state === 'waiting' ? tries + 1 : tries);
});

test('Messages wait for a connection', async () => {
  const { outbox, clock, world, acknowledged, states } = openWindow();
  world.connected = false;
  await outbox.add(compose(clock, 'one'));
  await clock.pass(60 * MINUTE);
  expect(states()).toEqual(['one waiting']);

  world.connected = true;
  outbox.wake();
  await clock.pass(0);
  expect(acknowledged).toEqual(['one']);

  await outbox.arrived(['one', 'somebody else’s']);
  expect(states()).toEqual([]);
});

test('A refused message whose next try fell into a time without connection is tried when one comes', async () => {
  const { outbox, clock, world } = openWindow();
  const publish = vi.fn(accept).mockRejectedValueOnce(new EventRejectedError('every relay rejected the event (busy)'));
  await outbox.add(compose(clock, 'one', publish));
  await clock.pass(1_000);
  outbox.wake();
  world.connected = false;
  await clock.pass(MINUTE);
  expect(publish).toHaveBeenCalledOnce();
  world.connected = true;
  outbox.wake();
  await clock.pass(0);
  expect(outbox.pending).toBe(0);
});

test('A message that the conversation shows is out, whatever becomes of its publication', async () => {
  const { outbox, clock, acknowledged, kept } = openWindow();
  await outbox.add(
    compose(clock, 'one', async () => {
      await outbox.arrived(['one']);
      throw new Error('no relay could be reached in time');
    }),
  );
  await clock.pass(MINUTE);
  expect(acknowledged).toEqual(['one']);
  expect(outbox.pending).toBe(0);
  expect(kept.size).toBe(0);
});

test.each([
  { isKept: true, left: [] },
  { isKept: false, left: ['one unknown'] },
])('What its conversation takes no more, and shows all the same, stays until relays keep it: $isKept', async (then) => {
  const device = createDevice();
  const before = openWindow(device);
  await before.outbox.add(compose(device.clock, 'one', () => new Promise(() => {})));
  await device.clock.pass(0);
  before.outbox.close();

  const { outbox, states } = openWindow(device, new Promise(() => {}));
  await outbox.restore();
  const isKept = vi.fn(async () => then.isKept).mockResolvedValueOnce(false); // nobody can read it yet
  outbox.strand('one', { isKept, renew: async () => undefined });
  await device.clock.pass(0);
  expect(states()).toEqual(['one unknown']);
  await outbox.arrived(['one']);
  await device.clock.pass(MINUTE);
  expect(states()).toEqual(then.left);
});

test('A room holds at most fifty unsent messages, and each once', async () => {
  const { outbox, clock, world } = openWindow();
  world.connected = false;
  for (let index = 0; index < 50; index++) await outbox.add(compose(clock, `m${index}`));
  await expect(outbox.add(compose(clock, 'm7'))).rejects.toThrow('pending message already exists');
  await expect(outbox.add(compose(clock, 'more'))).rejects.toThrow('pending-message storage is full');
  expect(outbox.pending).toBe(50);
});

test('Unsent messages outlive the program, and one that was under way goes out again as the same event', async () => {
  const device = createDevice();
  const { clock } = device;
  const before = openWindow(device);
  const underWay = compose(clock, 'one', () => new Promise(() => {}));
  await before.outbox.add(underWay);
  await before.outbox.add({ ...compose(clock, 'two'), editable: true }, 10_000);
  await before.outbox.add({ ...compose(clock, 'in memory only'), durable: false }, 10_000);
  await clock.pass(0);
  before.outbox.close();

  await clock.pass(DAY / 2);
  const { outbox, acknowledged, states } = openWindow(device);
  const restored = await outbox.restore();
  expect(restored).toMatchObject([
    { id: 'one', state: 'unknown', event: underWay.event },
    { id: 'two', state: 'holding', editable: true, text: 'text of two' },
  ]);
  await clock.pass(MINUTE);
  expect(acknowledged).toEqual([]);

  const sent: string[] = [];
  for (const { id } of restored) outbox.resume(id, { publish: async (event) => sent.push(event.id) });
  await clock.pass(0);
  expect(sent).toEqual(restored.map(({ event }) => event.id));
  expect(device.kept.size).toBe(0);

  await expect(outbox.restore()).rejects.toThrow('restore pending messages before adding any');
  outbox.close();
  expect(states()).toEqual([]);
  expect(await openWindow(device).outbox.restore()).toEqual([]);
});

test('An answer that comes after the room was closed still counts', async () => {
  const { outbox, clock, kept } = openWindow();
  let answer = () => {};
  await outbox.add(compose(clock, 'one', () => new Promise<void>((resolve) => (answer = resolve))));
  await clock.pass(0);
  outbox.close();
  expect(kept.get(KEY)).toContain('"state":"unknown"');
  answer();
  await clock.pass(0);
  expect(kept.size).toBe(0);
});

test('After a day a message is only made anew, when the person asks for it', async () => {
  const { outbox, clock, world, acknowledged, kept } = openWindow();
  const publish = vi.fn(accept);
  const fresh = vi.fn(accept);
  const renew = vi
    .fn<NonNullable<PendingMessage['renew']>>()
    .mockResolvedValueOnce(undefined)
    .mockImplementationOnce(async ({ text, files }) => ({ ...compose(clock, 'new', fresh), text, files }));
  world.connected = false;
  await outbox.add({ ...compose(clock, 'old', publish), renew });
  await clock.pass(DAY);
  world.connected = true;
  outbox.wake();
  await clock.pass(MINUTE);
  expect(renew).not.toHaveBeenCalled();

  await outbox.retry('old');
  expect(outbox.messages()).toMatchObject([{ id: 'old', state: 'waiting', renewing: false }]);
  await outbox.retry('old');
  await clock.pass(0);
  expect(outbox.messages()).toMatchObject([{ id: 'new', text: 'text of old', acknowledged: true }]);
  expect(acknowledged).toEqual(['new']);
  expect(publish).not.toHaveBeenCalled();
  expect(kept.size).toBe(0);
});

test('Without storage nothing leaves, and nothing is lost', async () => {
  const { outbox, clock, store, onStorageHold, states, acknowledged } = openWindow();
  const { set } = store;
  await outbox.add(compose(clock, 'one'), 5_000);
  store.set = () => {
    throw new Error('The storage is full.');
  };
  await expect(outbox.add(compose(clock, 'two'))).rejects.toThrow('The storage is full.');
  await clock.pass(5_000);
  expect(onStorageHold).toHaveBeenCalledOnce();
  expect(states()).toEqual(['one waiting']);

  store.set = set;
  await outbox.retry('one');
  expect(acknowledged).toEqual(['one']);
});

test('Two windows keep each other’s messages, and what one settles is settled in both', async () => {
  const device = createDevice();
  const { clock, kept } = device;
  const [left, right] = [openWindow(device), openWindow(device)];
  const savedIds = () => JSON.parse(kept.get(KEY) ?? '[]').map(({ id }: { id: string }) => id);

  await left.outbox.add(compose(clock, 'of the left'), 10_000);
  await right.outbox.restore();
  const publish = vi.fn(accept);
  right.outbox.resume('of the left', { publish });
  await right.outbox.add(compose(clock, 'of the right'), 20_000);
  await left.outbox.add(compose(clock, 'another'), 20_000);
  expect(savedIds()).toEqual(['of the left', 'of the right', 'another']);

  // undone on the left while the right one waits for the hold to end
  expect(await left.outbox.take('of the left')).not.toBeNull();
  await clock.pass(10_000);
  expect(publish).not.toHaveBeenCalled();
  expect(right.states()).toEqual(['of the right holding']);

  await clock.pass(10_000);
  expect([left.acknowledged, right.acknowledged]).toEqual([['another'], ['of the right']]);
  expect(kept.size).toBe(0);
});

test('What another window has settled stays so, however much is saved at the same time', async () => {
  const device = createDevice();
  const [left, right] = [openWindow({ ...device, lock: heardLate(device.lock) }), openWindow(device)];
  await left.outbox.add(compose(device.clock, 'one'), 10_000);
  await right.outbox.restore();
  expect(await right.outbox.take('one')).not.toBeNull();
  await Promise.all(['two', 'three'].map((id) => left.outbox.add(compose(device.clock, id), 10_000)));
  expect(left.states()).toEqual(['two holding', 'three holding']);
  expect(device.kept.get(KEY)).not.toContain('"id":"one"');
});

test('A message cannot be taken back once another window sends it', async () => {
  const device = createDevice();
  const { clock } = device;
  const [left, right] = [openWindow(device), openWindow(device)];
  left.world.connected = false;
  await left.outbox.add(compose(clock, 'one'));
  await right.outbox.restore();
  right.outbox.resume('one', { publish: () => new Promise(() => {}) });
  await clock.pass(0);
  expect(right.states()).toEqual(['one sending']);
  expect(await left.outbox.take('one')).toBeNull();
  expect(device.kept.get(KEY)).toContain('"state":"unknown"');
});

test.each([
  ['leaves the room', (window: AbortController) => window.abort(), 2000],
  ['crashes', () => {}, 2 * MINUTE],
])(
  'What a member wrote offline in a window that then %s goes out from the window that stays',
  async (_, end, after) => {
    const device = createDevice();
    const { clock, kept } = device;
    const heard: ((event: MessageEvent) => void)[] = [];
    const follow = async ({ outbox }: ReturnType<typeof openWindow>, publish = accept) => {
      const life = new AbortController();
      await outbox.restore();
      followOtherWindows({
        clock,
        roomId: ROOM,
        signal: life.signal,
        channel: {
          addEventListener: (_type: string, hear: unknown) => void heard.push(hear as (typeof heard)[0]),
          postMessage: (data) => heard.forEach((hear) => void hear({ data } as MessageEvent)),
          close() {},
        },
        async takeOver(hasOneLeft) {
          for (const { id } of await outbox.takeOver(hasOneLeft)) outbox.resume(id, { publish });
        },
      });
      return life;
    };
    const [stays, goes] = [openWindow(device), openWindow(device)];
    const publish = vi.fn(accept);
    const lives = [await follow(stays, publish), await follow(goes)] as const;
    for (const { world } of [stays, goes]) world.connected = false;
    await goes.outbox.add(compose(clock, 'one'));
    goes.outbox.close();
    end(lives[1]);
    await clock.pass(after);
    expect(stays.states()).toEqual(['one waiting']);
    stays.world.connected = true;
    stays.outbox.wake();
    await clock.pass(0);
    expect([publish.mock.calls.length, stays.acknowledged, kept.size]).toEqual([1, ['one'], 0]);
    lives[0].abort();
  },
);

test('What a window takes over stays saved, however much it writes at the same time', async () => {
  const device = createDevice();
  const [stays, goes] = [openWindow({ ...device, lock: heardLate(device.lock) }), openWindow(device)];
  for (const { world } of [stays, goes]) world.connected = false;
  await goes.outbox.add(compose(device.clock, 'one'));
  goes.outbox.close();
  await Promise.all([stays.outbox.takeOver(true), stays.outbox.add(compose(device.clock, 'two'))]);
  const saved = JSON.parse(device.kept.get(KEY) ?? '[]').map(({ id }: { id: string }) => id);
  expect(saved.toSorted()).toEqual(['one', 'two']);
});

test('A window leaves alone what another one is sending', async () => {
  const device = createDevice();
  const [left, right] = [openWindow(device), openWindow(device)];
  await right.outbox.takeOver(false);
  await left.outbox.add(compose(device.clock, 'one'), 10_000);
  expect(await right.outbox.takeOver(false)).toEqual([]);
  await device.clock.pass(10_000);
  expect([await right.outbox.takeOver(false), left.acknowledged]).toEqual([[], ['one']]);

  // the files of this one are in the memory of the window that sends it
  const held = { bring: () => Promise.reject(new NotYetError('later')), drop() {} };
  await left.outbox.add({ ...compose(device.clock, 'two'), storage: true, held });
  for (let look = 0; look < 3; look++) {
    await device.clock.pass(MINUTE);
    expect(await right.outbox.takeOver(false)).toEqual([]);
  }
});

test('Saved messages that cannot be read are neither sent nor overwritten', async () => {
  const { outbox, clock, kept } = openWindow();
  kept.set(KEY, '{"broken');
  await expect(outbox.restore()).rejects.toThrow('pending-message storage is unreadable');
  // the person has read this by now, and need not read it again each minute
  vi.spyOn(console, 'warn').mockImplementationOnce(() => {});
  expect(await outbox.takeOver(false)).toEqual([]);
  await expect(outbox.add(compose(clock, 'one'))).rejects.toThrow('pending-message storage is unreadable');
  expect(kept.get(KEY)).toBe('{"broken');
});

test('What was written for the person’s own relay leaves by no other way, also after a restart', async () => {
  const device = createDevice();
  const { outbox, world, clock, states } = openWindow(device);
  world.route = 'wss://home.example/events';
  world.connected = false;
  const publish = vi.fn(accept);
  await outbox.add(compose(clock, 'one', publish));
  world.route = null;
  world.connected = true;
  outbox.wake();
  await clock.pass(MINUTE);
  expect(states()).toEqual(['one moved']);

  outbox.close();
  const next = openWindow(device);
  await next.outbox.restore();
  next.outbox.resume('one', { publish });
  await next.outbox.retry('one').catch(() => {});
  await clock.pass(MINUTE);
  expect(publish).not.toHaveBeenCalled();
});
