/*
 * Plays out a person's window with many rooms on a simulated network and clock, and checks what
 * arrives, in which order, and that nothing is lost in the end. `startProgram` subscribes to the
 * rooms and couples an outbox to room 0, and the maps `heard` and `sent` fill as the simulated
 * time passes. So the tests first let relays take events or write messages, then pass time, and
 * only then read the maps. The last test draws its disturbances from a seeded random source, so
 * that the same seed draws the same numbers again.
 */
import { expect, test } from 'vitest';
import { nowSeconds } from '../../../lib/flow/clock.ts';
import { bundleSubscriptions } from '../../../lib/nostr/bundled-subscriptions.ts';
import { signEvent } from '../../../lib/nostr/event.ts';
import { seededRandom } from '../../../testing/moody-relay.ts';
import { historyCount } from '../../../testing/seeds.ts';
import { createOutbox, type Outbox } from '../conversation/outbox/outbox.ts';
import { type Address, createNetwork, roomIdOf } from './windows-fixture.ts';

/** For another look: QUENDLE_ROOMS_SEED=7 */
const SEED = Number(process.env.QUENDLE_ROOMS_SEED ?? 1);
const HISTORIES = historyCount(1);

const CHAT = 1460;
/**
 * One key signs for everybody, so two events differ only by room, second and text.
 */
const SECRET = new Uint8Array(32).fill(1);
/** So many an open room asks; a watched one asks a single one. */
const QUESTIONS_OF_OPEN_ROOM = 7;
const ROOMS = 100;

type Network = ReturnType<typeof createNetwork>;

/**
 * The time comes from the simulated clock, and the `d` tag is what the subscriptions filter by.
 */
const say = ({ clock }: Network, room: number, text: string) =>
  signEvent({ kind: CHAT, created_at: nowSeconds(clock), tags: [['d', roomIdOf(room)]], content: text }, SECRET);

/** The program of somebody with so many rooms, of which the first is on screen. */
function startProgram(network: Network, rooms: number, from?: Address) {
  const { clock, openWindow } = network;
  const window = openWindow(from);
  window.show(0);
  const startedAt = clock.nowMs();
  /** `<room> <question> <text>`, with the seconds that it took. */
  const heard = new Map<string, number>();
  const open = (room: number) => {
    const view = window.connections.pool(`room:${roomIdOf(room)}`);
    // Room 0 asks its seven questions directly, while a watched room puts its single one through
    // the bundling.
    const line = room === 0 ? view : bundleSubscriptions(view);
    for (let question = 0; question < (room === 0 ? QUESTIONS_OF_OPEN_ROOM : 1); question++) {
      line.subscribe([{ kinds: [CHAT], '#d': [roomIdOf(room)], since: 1 }], ({ content }) => {
        // An event that arrives twice keeps one entry, with the later time, so the size of the map
        // counts distinct answers: one `hello` in room 0 gives seven, from `0 0 hello` to `0 6
        // hello`.
        heard.set(`${room} ${question} ${content}`, (clock.nowMs() - startedAt) / 1000);
      });
    }
    return view;
  };
  const [shown] = Array.from({ length: rooms }, (_, room) => open(room)) as [ReturnType<typeof open>];
  const sent = new Map<string, number>();
  const outbox: Outbox = createOutbox({
    clock,
    saved: { read: async () => [], write: async () => {} },
    // Asked anew at each call, since the connection comes and goes while the outbox lives.
    connected: () => shown.connected,
    onAcknowledged: ({ text }) => sent.set(text, (clock.nowMs() - startedAt) / 1000),
    onStorageHold() {},
  });
  // Two occasions to send what waits: the connection changes, or a relay takes events again after
  // a pause.
  shown.onConnection(outbox.wake);
  shown.onWritable(outbox.wake);
  const write = (text: string) => {
    const event = say(network, 0, text);
    const message = { id: event.id, channel: 'Chat', text, files: [], event, durable: true };
    return outbox.add({ ...message, publish: shown.publish });
  };
  const close = () => {
    outbox.close();
    window.end();
  };
  return { window, heard, sent, write, close };
}

/** Somebody has said hello in each of the rooms. */
function greetEverywhere(network: Network): void {
  for (let room = 0; room < ROOMS; room++) network.relays[0]?.take(say(network, room, 'hello'));
}

test('a hundred rooms are asked in the same moment, where no relay asks for a pause', async () => {
  const network = createNetwork(Math.random);
  greetEverywhere(network);
  const { heard } = startProgram(network, ROOMS);
  await network.clock.pass(500);
  // Seven answers for room 0 and one for each of the other 99 make 106.
  expect(heard.size).toBe(QUESTIONS_OF_OPEN_ROOM + ROOMS - 1);
});

test('after a pause the message that waited leaves first, then the room on screen hears, then all others', async () => {
  const network = createNetwork(seededRandom(SEED));
  greetEverywhere(network);
  const { heard, sent, write } = startProgram(network, ROOMS, network.address(400));
  await write('I am back');
  await network.clock.pass(300_000);
  // The space after the 0 keeps the room number whole, and `hello` leaves out the person's own
  // message, which room 0 may hear as well.
  const shown = [...heard].filter(([about]) => about.startsWith('0 ') && about.endsWith('hello'));
  const others = [...heard].filter(([about]) => !about.startsWith('0 '));
  // Must stand before the comparisons of time: the least of an empty list is Infinity and the
  // greatest is -Infinity, so with nothing heard they would hold by themselves.
  expect([shown.length, others.length]).toEqual([QUESTIONS_OF_OPEN_ROOM, ROOMS - 1]);
  // A message that never left counts as infinitely late and fails the comparison below.
  const out = sent.get('I am back') ?? Number.POSITIVE_INFINITY;
  const [first, last] = [shown, others].map((each) => each.map(([, after]) => after)) as [number[], number[]];
  expect(out).toBeLessThan(Math.min(...first));
  expect(Math.max(...first)).toBeLessThan(Math.min(...last));
});

test('through lost lines, new starts, pauses and a sleeping computer every room hears everything in the end', async () => {
  // One sequence of random numbers runs through all histories, so a later history depends on those
  // before it and comes about again only when they run too.
  const random = seededRandom(SEED);
  const upTo = (most: number) => Math.floor(random() * most);
  for (let history = 0; history < HISTORIES; history++) {
    const network = createNetwork(random, { relays: 1 + upTo(3) });
    const { clock, relays } = network;
    const rooms = 1 + upTo(120);
    const address = network.address(upTo(500));
    const said = new Map<string, number>();
    const written = new Set<string>();
    // The actions read this variable when they run, so after a new start they reach the new
    // program.
    let program = startProgram(network, rooms, address);
    const actions = [
      () => relays[upTo(relays.length)]?.cut(),
      () => clock.sleep(upTo(3_600_000)),
      () => program.window.show(upTo(rooms)),
      async () => {
        // Numbered by what this program has written so far. A new start empties `written` and
        // brings a new `sent`, so both begin at nothing and their sizes stay comparable.
        const text = `mine ${written.size}`;
        written.add(text);
        await program.write(text);
      },
      () => {
        if (program.sent.size < written.size) return; // what is unsent outlives the program elsewhere
        program.close();
        written.clear();
        program = startProgram(network, rooms, address);
      },
    ];
    for (let step = 0; step < 30; step++) {
      const [room, text] = [upTo(rooms), `${step}`];
      // The step number is unique within a history, so the text alone identifies the event and its
      // room.
      said.set(text, room);
      relays[upTo(relays.length)]?.take(say(network, room, text));
      await actions[upTo(actions.length)]?.();
      // The fourth power makes short waits frequent and long ones rare: 0.5 gives 75 seconds, and
      // the limit is 20 minutes.
      await clock.pass(random() ** 4 * 1_200_000);
    }
    await clock.pass(600_000);

    // Only the program that runs last is asked. After a new start it has to hear again what was
    // said before it, which its `since: 1` asks for.
    const missing = [...said].filter(([text, room]) => !program.heard.has(`${room} 0 ${text}`));
    // The number of the history stands on both sides only so that a failure shows it.
    expect({ history, missing, unsent: written.size - program.sent.size }).toEqual({ history, missing: [], unsent: 0 });
    program.close();
  }
});
