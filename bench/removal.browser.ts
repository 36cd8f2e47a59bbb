import * as Y from 'yjs';
import { installBoard } from '../lib/board/join/install-board.ts';
import type { BoardSession } from '../lib/board/ports.ts';
import { AUTHORITY, AUTHORITY_KEY } from '../lib/board/record/record-fixture.ts';
import { createRelayPace } from '../lib/board/relays/budget.ts';
import type { ServedBoard } from '../lib/board/serve-board.ts';
import { serveBoard } from '../lib/board/serve-board.ts';
import { openWriter } from '../lib/board/session/board-session.ts';
import { openPlosketDatabase } from '../lib/board/store/open-database.ts';
import { BOARD, countingBytes, createMember, NOW } from '../lib/board/wire/wire-fixture.ts';
import { fromBase64url } from '../lib/crypto/bytes.ts';
import { createBoardNetwork } from '../plosket/src/boards/network.ts';
import { boardPerson, clockBehind } from './board-person.ts';
import type { SharedBoard } from './shared-board.ts';

let session: BoardSession;
let served: ServedBoard;

/** The device of one of the people on the board. It has all that is there. */
async function open(
  { record, aheadMs }: SharedBoard,
  [personByte, deviceByte]: readonly [number, number],
  isKeeper: boolean,
) {
  const [database, clock] = [await openPlosketDatabase(), clockBehind(aheadMs)];
  const {
    person,
    personKey,
    device,
    cred: credential,
    cert: certificate,
    epoch: keys,
  } = await createMember(0, personByte, deviceByte);
  const state = fromBase64url(await (await fetch('/j/state.txt')).text());
  await database.write(['device'], async (rows) => {
    await rows.device.put({
      id: 'identity:key:device',
      pubkey: device,
      secretKey: new Uint8Array(32).fill(deviceByte),
    });
    await rows.device.put({ id: `identity:credential:${person}:${device}`, credential });
  });
  const lock = <T>(_name: string, work: () => Promise<T>) => work();
  const secret = countingBytes(0);
  await installBoard(
    { database, clock, lock },
    {
      boardId: BOARD,
      person,
      device,
      authority: AUTHORITY,
      created: NOW,
      keys,
      roomId: keys.id,
      checkpoint: null,
      secret,
      records: [{ epoch: 0, event: record }],
      credential,
      certificate,
      snapshot: { state, vector: Y.decodeStateVector(Y.encodeStateVectorFromUpdate(state)) },
      ...(isKeeper
        ? { keeper: { authoritySecretKey: AUTHORITY_KEY, epochZeroSecret: secret } }
        : { welcomeId: 'ee'.repeat(32) }),
    },
  );
  session = await openWriter({ boardId: BOARD, device, database, clock, locks: navigator.locks });
  served = (await serveBoard(session, {
    person: boardPerson(personKey),
    database,
    clock,
    random: Math.random,
    fetch: fetch.bind(globalThis),
    isOnline: () => true,
    isVisible: () => true,
    lock,
    pace: createRelayPace(clock),
    openRelays: createBoardNetwork(clock),
  })) as ServedBoard;
}

/** Gives the time of the press. */
async function remove(person: string): Promise<number> {
  const change = { kind: 'remove', people: [person] } as const;
  const reviewed = await served.kept?.review(change);
  if (!reviewed) throw new Error('Only the keeper can do that');
  const pressed = Date.now();
  if (await served.kept?.change(change, reviewed)) throw new Error('Others would go as well');
  return pressed;
}

/** As soon as this device has the board's next key. */
async function write(title: string, epoch: number): Promise<void> {
  await until(async () => (await session.turn([], async ({ counters }) => counters.currentEpoch)) >= epoch);
  const status = session.snapshot().columns[0]?.id ?? '';
  await session.dispatch({ type: 'createRecord', input: { status, title } });
}

/** Gives the time at which the card was there. */
async function sees(title: string): Promise<number> {
  await until(async () => session.snapshot().records.some((card) => card.title === title));
  return Date.now();
}

async function until(isSo: () => Promise<boolean>): Promise<void> {
  while (!(await isSo())) await new Promise((resolve) => setTimeout(resolve, 20));
}

Object.assign(globalThis, { open, remove, write, sees });
