import * as Y from 'yjs';
import { createTestBoard } from '../lib/board/document/board-fixture.ts';
import { deriveClientId } from '../lib/board/encoding/client-ids.ts';
import { BOARD_RECORD_KIND, BOARD_UPDATE_KIND } from '../lib/board/encoding/kinds.ts';
import { installBoard } from '../lib/board/join/install-board.ts';
import { receiveUpdateEvent } from '../lib/board/receive/receive.ts';
import { AUTHORITY, recordBody, signRecord } from '../lib/board/record/record-fixture.ts';
import { openWriter } from '../lib/board/session/board-session.ts';
import { openPlosketDatabase } from '../lib/board/store/open-database.ts';
import { updatePayload } from '../lib/board/wire/build-payloads.ts';
import { splitIntoParts, type WrittenPart } from '../lib/board/wire/parts.ts';
import { BOARD, countingBytes, createMember, NOW } from '../lib/board/wire/wire-fixture.ts';
import { toHex } from '../lib/crypto/bytes.ts';
import { sha256 } from '../lib/crypto/hash.ts';
import type { Clock } from '../lib/flow/clock.ts';
import { systemClock } from '../lib/flow/clock.ts';
import type { NostrEvent } from '../lib/nostr/event.ts';
import { createLargeBoard } from './large-board.ts';

const RELAY = 'wss://relay.example/';
/** Nobody may send much more in ten minutes. */
const WINDOW_EDITS = 500;
const WINDOW_SECONDS = 600;

/** The members' words for their devices hold at that time. */
const startedAt = performance.now();
const clock: Clock = {
  ...systemClock,
  nowMs: () => (NOW + 24 * 60 * 60) * 1000 + performance.now() - startedAt,
};

type Edit = { readonly event: NostrEvent; readonly bytes: Uint8Array };

/** As they come from one other device. */
async function writeEdits(count: number): Promise<readonly Edit[]> {
  const ben = await createMember(0, 5, 6);
  const board = createTestBoard(deriveClientId(BOARD, ben.device, 0));
  return Array.from({ length: count }, (_, index) => {
    board.meta.set(`memberName:${index % 50}`, `Ben ${index}`);
    const bytes = board.edits.at(-1) as Uint8Array;
    const sh = toHex(sha256(bytes));
    const [part] = splitIntoParts(bytes, 1) as [WrittenPart];
    const at = NOW + Math.floor(index / WINDOW_EDITS) * WINDOW_SECONDS;
    return { bytes, event: ben.send(BOARD_UPDATE_KIND, 'u', updatePayload([0], sh, part), { at }) };
  });
}

async function openLargeBoard(state: Uint8Array) {
  const ann = await createMember(0, 1, 2);
  const keeper = await createMember(0, 1, 2, 'record');
  const database = await openPlosketDatabase();
  const { person, device, cred: credential, cert: certificate, epoch: keys } = ann;
  await database.write(['device'], async (rows) => {
    await rows.device.put({ id: 'identity:key:device', pubkey: device, secretKey: new Uint8Array(32).fill(2) });
  });
  const event = keeper.send(BOARD_RECORD_KIND, 'r', { rec: signRecord(recordBody(person)) });
  await installBoard(
    { database, clock, lock: (_name, work) => work() },
    {
      boardId: BOARD,
      person,
      device,
      authority: AUTHORITY,
      created: NOW,
      keys,
      roomId: keys.id,
      checkpoint: null,
      secret: countingBytes(0),
      welcomeId: 'ee'.repeat(32),
      records: [{ epoch: 0, event }],
      credential,
      certificate,
      snapshot: { state, vector: Y.decodeStateVector(Y.encodeStateVectorFromUpdate(state)) },
    },
  );
  return openWriter({ boardId: BOARD, device, database, clock, locks: navigator.locks });
}

function openBareDatabase(): Promise<IDBDatabase> {
  return new Promise((resolve, reject) => {
    const opening = indexedDB.open('bare', 1);
    opening.onupgradeneeded = () => void opening.result.createObjectStore('updates', { autoIncrement: true });
    opening.onsuccess = () => resolve(opening.result);
    opening.onerror = () => reject(opening.error);
  });
}

const store = (database: IDBDatabase, bytes: Uint8Array): Promise<void> =>
  new Promise((resolve, reject) => {
    const turn = database.transaction('updates', 'readwrite', { durability: 'strict' });
    turn.objectStore('updates').add(bytes);
    turn.oncomplete = () => resolve();
    turn.onabort = () => reject(turn.error);
  });

async function time(edits: readonly Edit[], take: (edit: Edit) => unknown): Promise<number> {
  const begin = performance.now();
  for (const edit of edits) await take(edit);
  return performance.now() - begin;
}

/** In milliseconds, for each of the rounds. */
export type EditTimes = {
  readonly arriving: readonly number[];
  /** The bare library with the same ones, and one bare transaction for each. */
  readonly bare: readonly number[];
  /** The one before them, for which the board gets its second copy. */
  readonly first: number;
};

async function timeEdits(onBoard: number, rounds: number, inRound: number): Promise<EditTimes> {
  const state = Y.encodeStateAsUpdate(createLargeBoard(onBoard));
  const [opening, ...edits] = await writeEdits(rounds * inRound + 1);
  const session = await openLargeBoard(state);
  const receive = async ({ event }: Edit) => {
    const { status, reason } = await receiveUpdateEvent({ session, clock }, event, {
      epoch: 0,
      relay: RELAY,
      isVerified: true,
    });
    if (status !== 'applied') throw new Error(`An edit was not taken: ${status} ${reason}`);
  };
  const doc = new Y.Doc();
  Y.applyUpdate(doc, state);
  const database = await openBareDatabase();
  const keep = async ({ bytes }: Edit) => {
    Y.applyUpdate(doc, bytes);
    await store(database, bytes);
  };
  await keep(opening as Edit);
  const first = await time([opening as Edit], receive);
  const [arriving, bare]: [number[], number[]] = [[], []];
  for (let begin = 0; begin < edits.length; begin += inRound) {
    const round = edits.slice(begin, begin + inRound);
    arriving.push(await time(round, receive));
    bare.push(await time(round, keep));
  }
  return { first, arriving, bare };
}

Object.assign(globalThis, { timeEdits });
