import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { seededRandom } from '../../testing/moody-relay.ts';
import { countUuids, seedKeys } from '../../testing/seeded-keys.ts';
import { seeds } from '../../testing/seeds.ts';
import type { BoardCommand } from './commands.ts';
import { createWorld, type Device } from './serve-board-fixture.ts';
import { documentDigest } from './snapshot/check-state.ts';
import type { BoardView } from './view.ts';

vi.mock('../crypto/nostr-keys.ts', () => import('../../testing/quick-crypto.ts'));
vi.mock('../crypto/nip44.ts', () => import('../../testing/quick-crypto.ts'));
vi.mock('../crypto/secret-box.ts', () => import('../../testing/quick-crypto.ts'));

const SEEDS = seeds(process.env.BOARD_FIRST_RUN, 3);
const STEPS = 60;
const HOUR_MS = 3_600_000;
const DAY_MS = 24 * HOUR_MS;

/**
 * The number of half minutes after which all members must have the same board, if no relay has lost anything that others must give back.
 */
const SOON = 50;
const LATER = 12;
/** Some of what relays have lost is looked for once a day. */
const AFTER_CLEANING_UP = 40;

// warnings about relays that are away, and programs that have ended
beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));
afterEach(() => void vi.restoreAllMocks());

/** Something that a person does, and how to find out later whether it is there. */
type Edit = {
  readonly command: BoardCommand;
  /** The card whose text it has changed: others may have done the same. */
  readonly cardId?: string;
  isIn(view: BoardView): boolean;
};

/** `mayRewrite` is false for all but the first of several edits in one moment: they would undo each other. */
function chooseEdit(view: BoardView, text: string, random: () => number, mayRewrite: boolean): Edit {
  const pick = <T>(from: readonly T[]) => from[Math.floor(random() * from.length)];
  const dice = random();
  const column = pick(view.columns);
  const card = pick(view.records);
  if (!column || dice < 0.1) {
    return { command: { type: 'addColumn', name: text }, isIn: (now) => now.columns.some(({ name }) => name === text) };
  }
  const { id: status } = column;
  if (!card || dice < 0.3) {
    const id = `card ${text}`;
    const command = { type: 'createRecord', input: { id, status, title: text } } as const;
    return { command, isIn: ({ records }) => records.some((each) => each.id === id) };
  }
  if (mayRewrite && dice < 0.35) {
    // an edit that takes several events
    const { id } = card;
    const description = `${card.description.replace(/x{100,}/g, '')} ${'x'.repeat(30_000 + random() * 120_000)} ${text}`;
    const command = { type: 'updateRecordFields', id, patch: { description } } as const;
    return {
      command,
      cardId: id,
      isIn: ({ records }) => hasWord(records.find((each) => each.id === id)?.description, text),
    };
  }
  const { id } = card;
  const on = ({ records }: BoardView) => records.find((each) => each.id === id);
  if (mayRewrite && dice < 0.6) {
    const field = dice < 0.5 ? 'title' : 'description';
    const patch = { [field]: `${card[field]} ${text}` };
    const command = { type: 'updateRecordFields', id, patch } as const;
    return { command, cardId: id, isIn: (now) => hasWord(on(now)?.[field], text) };
  }
  if (dice < 0.75) {
    const command = { type: 'checklistAdd', recordId: id, text } as const;
    return { command, isIn: (now) => on(now)?.checklist.some((item) => item.text === text) === true };
  }
  if (dice < 0.9) {
    const command = { type: 'addComment', recordId: id, authorPubkey: 'ab'.repeat(32), text } as const;
    return { command, isIn: (now) => on(now)?.comments.some((comment) => comment.text === text) === true };
  }
  return { command: { type: 'moveRecord', id, toColumn: status, before: null, after: null }, isIn: () => true };
}

const hasWord = (text: unknown, word: string) => `${text}`.split(' ').includes(word);

test.each(SEEDS)(
  'whatever happened on the way, all devices have one board in the end, and nothing typed is lost (%i)',
  async (seed) => {
    const random = seededRandom(seed);
    seedKeys(seededRandom(-1 - seed));
    countUuids();
    const world = createWorld(random);
    const { clock, relays } = world;
    const pick = <T>(from: readonly T[]): T => from[Math.floor(random() * from.length)] as T;
    const devices: Device[] = [];
    for (const person of [1, 2, 3]) {
      for (const device of [1, 2]) devices.push(await world.addDevice(person, 10 * person + device));
    }
    const readers = [await world.addDevice(4, 41), await world.addDevice(5, 51)];
    devices.push(...readers);
    const isLong = random() < 0.5;
    /** In a long history, one of them is away for a hundred days, and relays clean up. */
    let traveller: Device | null = null;
    const kept: (Edit & { readonly text: string })[] = [];
    let texts = 0;

    function write(device: Device, mayRewrite = true): void {
      const session = device.session();
      if (!session || readers.includes(device)) return;
      const text = `t${++texts}`;
      const edit = chooseEdit(session.snapshot(), text, random, mayRewrite);
      session.dispatch(edit.command).then(
        () => void kept.push({ ...edit, text }),
        () => {}, // its person was told
      );
    }

    const wrongClocks = new Set<Device>();
    async function happensTo(device: Device): Promise<void> {
      const dice = random();
      if (!device.isOn()) device.open();
      else if (!device.session() && dice < 0.7) device.wake();
      else if (dice < 0.55) {
        const count = 1 + Math.floor(random() * 4);
        for (let at = 0; at < count; at++) write(device, at === 0);
      } else if (dice < 0.65) {
        device.killAfter(Math.floor(random() * 60));
        write(device);
      } else if (dice < 0.7) device.kill();
      else if (dice < 0.8) {
        write(device);
        device.open();
      } else if (dice < 0.9) device.sleep();
      else if (wrongClocks.delete(device)) await device.setClock(0);
      else {
        wrongClocks.add(device);
        await device.setClock(pick([-2 * HOUR_MS, 365 * DAY_MS]));
      }
    }

    /** Meanwhile, relays clean up what is older than a month. */
    async function sleepFor(days: number): Promise<void> {
      await clock.sleep(days * DAY_MS);
      const oldest = (clock.nowMs() - 30 * DAY_MS) / 1000;
      for (const relay of relays) relay.forget(({ created_at }) => created_at < oldest);
    }

    async function findProblems(): Promise<readonly string[]> {
      const problems: string[] = [];
      const digests = new Set<string>();
      for (const { name, session, rows } of devices) {
        const open = session();
        const digest = open?.turn([], async ({ doc }) => documentDigest(doc));
        await clock.pass(0);
        digests.add((await digest) ?? '');
        const [unsent, inbox] = await rows((all) => Promise.all([all.outbox.all(), all.all('inbox')]));
        // parts of a sending that was cut short stay for a week
        const waiting = inbox.filter(({ whole }) => !whole).length;
        const status = open?.snapshot().status;
        if (status !== 'saved') problems.push(`${name} is ${status}`);
        if (unsent.length > 0) problems.push(`${name} has not sent ${unsent.length} edits`);
        if (waiting > 0) problems.push(`${name} cannot place ${waiting} edits`);
      }
      return digests.size > 1 ? [...problems, `there are ${digests.size} boards`] : problems;
    }

    const forgetsAt = Math.floor(random() * STEPS);
    const leavesAt = isLong ? Math.floor(random() * STEPS) : STEPS;
    for (let step = 0; step < STEPS; step++) {
      if (step === forgetsAt) relays[0]?.forget();
      if (step === leavesAt) {
        traveller = pick(devices);
        traveller.kill();
      }
      const relay = pick(relays);
      if (random() < 0.1) relay.isSilent = !relay.isSilent;
      const device = pick(devices);
      if (device !== traveller) await happensTo(device);
      await clock.pass(Math.floor(random() ** 3 * 60_000));
      if (random() < 0.05) await clock.sleep(HOUR_MS / 3);
      if (random() < 0.03) await clock.sleep(7 * DAY_MS);
      if (step > leavesAt && random() < 0.2) await sleepFor(10);
    }
    if (isLong) await sleepFor(100);

    for (const relay of relays) Object.assign(relay, { isSilent: false, calm: true });
    for (const device of devices) {
      await device.setClock(0);
      device.killAfter(Number.POSITIVE_INFINITY);
      device.wake();
      if (!device.session()) device.open();
    }
    let problems: readonly string[] = ['nobody has looked'];
    const rounds = SOON + (isLong ? AFTER_CLEANING_UP : LATER);
    for (let round = 0; round < rounds && problems.length > 0; round++) {
      await clock.pass(30_000);
      problems = await findProblems();
      if (round >= SOON) await clock.sleep(2 * HOUR_MS);
    }
    expect(problems).toEqual([]);

    const view = (devices[0] as Device).session()?.snapshot() as BoardView;
    const replaced = devices.flatMap((device) => device.replaced());
    const isTold = ({ text, cardId }: (typeof kept)[number]) =>
      replaced.some(({ recordId, mine }) => recordId === cardId && hasWord(mine, text));
    expect(kept.filter((edit) => !edit.isIn(view) && !isTold(edit)).map(({ text }) => text)).toEqual([]);
    expect(kept.length).toBeGreaterThan(STEPS / 4);
    for (const device of devices) device.kill();
  },
);
