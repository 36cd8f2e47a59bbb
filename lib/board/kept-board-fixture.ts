import { deriveEpoch } from '../session/kit.ts';
import type { KeeperChange } from './keeper/change.ts';
import { prepareBoardInvitation } from './keeper/invitation.ts';
import { createWorld, type Device } from './serve-board-fixture.ts';
import type { BoardCounters, BoardRow } from './store/board-rows.ts';
import { BOARD, countingBytes, NOW } from './wire/wire-fixture.ts';

const authoritySecretKey = new Uint8Array(32).fill(3);
const secret = countingBytes(0);

/** Ann keeps a board, Ben, Carl and Dora are on it, and all of them have it open. */
export async function createBoard(random = () => 0.5) {
  const { link: invite } = prepareBoardInvitation({
    authoritySecretKey,
    roomId: deriveEpoch({ epoch: 0, secret }).id,
    boardId: BOARD,
    created: NOW,
    checkpoint: null,
    current: { epoch: 0, secret },
    base: 'https://quendle.example/j/',
    relays: ['wss://a.example/'],
    at: NOW,
  });
  const world = createWorld(random, { invite });
  for (const relay of world.relays) relay.calm = true;
  const ann = await world.addDevice(1, 11);
  await keep(ann);
  const [ben, carl, dora] = [await world.addDevice(2, 21), await world.addDevice(3, 31), await world.addDevice(4, 41)];
  for (const device of [ann, ben, carl, dora]) device.open();
  await world.clock.pass(5_000);
  return { world, ann, ben, carl, dora };
}

/** The board is looked after from this device. */
export const keep = (device: Device) =>
  device.rows(async (rows) => {
    const { joinPhase: _phase, joinedPerson, joinedDevice, ...board } = (await rows.get('boards')) as BoardRow;
    const own = { creationPhase: 'ready', creator: joinedPerson, device: joinedDevice } as const;
    await rows.put('boards', { ...board, ...own } as BoardRow);
    const counters = (await rows.get('counters')) as BoardCounters;
    await rows.put('counters', { ...counters, nextDocSeq: 2 });
    await rows.put('docState', { boardId: BOARD, bytes: Uint8Array.of(0, 0), throughSeq: 1 });
    await rows.put('keeper', { boardId: BOARD, authoritySecretKey, epochZeroSecret: secret });
  });

export const write = (device: Device, name: string) => device.session()?.dispatch({ type: 'addColumn', name });

export const namesOn = ({ session }: Device) =>
  session()
    ?.snapshot()
    .columns.map(({ name }) => name)
    .sort()
    .join();

export async function remove(ann: Device, member: Device): Promise<boolean> {
  const person = await member.rows(async (rows) => (await rows.get('boards'))?.joinedPerson as string);
  return changeKey(ann, { kind: 'remove', people: [person] });
}

/** Changes the key, as the keeper's press does. */
export async function changeKey(ann: Device, change: KeeperChange): Promise<boolean> {
  const isBegun = ann.session()?.turn([], async ({ counters, save }) => {
    if (counters.keeperRekeyHold) return false;
    save({ keeperRekeyHold: { epoch: counters.currentEpoch + 1, intentId: null, change } });
    return true;
  });
  ann.lookAgain();
  return (await isBegun) ?? false;
}

export const stand = ({ rows }: Device) =>
  rows(async (all) => ({
    counters: await all.get('counters'),
    unsent: (await all.outbox.all()).length,
    ended: (await all.get('boards'))?.ended,
  }));
