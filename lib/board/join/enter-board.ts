import { wipe } from '../../crypto/bytes.ts';
import type { Attempt } from '../../flow/attempt.ts';
import { type Clock, nowSeconds } from '../../flow/clock.ts';
import type { Lock } from '../../flow/lock.ts';
import { authoriseDevice } from '../keys/authorise-device.ts';
import { loadLocalIdentity } from '../keys/local-identity.ts';
import { issueSubKeyCertificate } from '../keys/signing-keys.ts';
import type { AlsoWritten, BoardPerson } from '../ports.ts';
import { readSnapshotOffThread } from '../snapshot/read-off-thread.ts';
import type { PlosketDatabase } from '../store/open-database.ts';
import {
  anchorOf,
  type EnteredBoard,
  type EnteredSnapshot,
  installBoard,
  type JudgedRecords,
} from './install-board.ts';
import type { BoardNow, KnownEpoch, LookNeeds } from './read-board-now.ts';

export type EnterNeeds = LookNeeds & {
  readonly person: BoardPerson;
  readonly database: PlosketDatabase;
  readonly clock: Clock;
  readonly lock: Lock;
  readonly fetch: typeof fetch;
  readonly readSnapshot?: typeof readSnapshotOffThread;
};

/** A board with the records that let the person in. */
export type OpenBoardNow = BoardNow & { readonly judged: JudgedRecords };

type Way = Pick<EnteredBoard, 'keeper'> & {
  readonly welcomeId?: string;
  /** Begun while the person was asked for something. */
  readonly reading?: SnapshotReading;
};

/** The newest snapshot of a board, as its records were then. */
export type SnapshotReading = {
  readonly recordId: string | undefined;
  /** Null when there is none that can be trusted. */
  readonly snapshot: Promise<EnteredSnapshot | null>;
};

/**
 * Brings a board onto this device that the person may enter. False when no snapshot of it is there yet, which a newcomer needs in a later
 * epoch. In the first one, all edits lie on the relays.
 */
export async function enterBoard(
  attempt: Attempt,
  board: KnownEpoch & { readonly secret: Uint8Array },
  found: OpenBoardNow,
  way: Way,
  also: AlsoWritten,
  needs: EnterNeeds,
): Promise<boolean> {
  const { person, database, clock } = needs;
  const { reading } = way;
  const read = () => readNewestSnapshot(attempt, board, found, needs);
  const isSame = reading?.recordId === found.judged.records.currentId;
  const snapshot = await (reading && isSame ? reading.snapshot.catch(read) : read());
  if (!snapshot && board.keys.epoch > 0) return false;
  const { credential } = await authoriseDevice(attempt, needs);
  const { secretKey: deviceSecretKey, pubkey: device } = await attempt.step(() =>
    loadLocalIdentity(database, 'device'),
  );
  try {
    const own = { boardId: board.boardId, epoch: board.keys, deviceSecretKey };
    const { cert: certificate, signingSubKey } = await issueSubKeyCertificate(own, credential, nowSeconds(clock));
    wipe(signingSubKey);
    const { boardId, authority, created, roomId, keys, checkpoint, secret } = board;
    const entered = {
      boardId,
      authority,
      created,
      roomId,
      keys,
      checkpoint,
      secret,
      records: found.records,
      person: person.pubkey,
      device,
      credential,
      certificate,
      ...(snapshot && { snapshot }),
    };
    const { keeper, welcomeId = '' } = way;
    await attempt.step(() => installBoard(needs, { ...entered, ...(keeper ? { keeper } : { welcomeId }) }, also));
    return true;
  } finally {
    wipe(deviceSecretKey);
  }
}

/** Begins to read the snapshot on another thread. A caller that waits for it is told when that fails. */
export function beginReading(
  attempt: Attempt,
  board: KnownEpoch,
  found: OpenBoardNow,
  needs: EnterNeeds,
): SnapshotReading {
  const snapshot = readNewestSnapshot(attempt, board, found, needs);
  snapshot.catch(() => {});
  return { recordId: found.judged.records.currentId, snapshot };
}

async function readNewestSnapshot(
  attempt: Attempt,
  board: KnownEpoch,
  { judged: { body, cut }, answering, known }: OpenBoardNow,
  { person, clock, fetch, openRelays, readSnapshot = readSnapshotOffThread }: EnterNeeds,
): Promise<EnteredSnapshot | null> {
  const { keeper, servers } = body;
  const relays = openRelays(answering, known);
  try {
    const input = {
      anchor: anchorOf(board),
      keeper,
      person: person.pubkey,
      relays: answering,
      counting: answering,
      servers,
      frozenCuts: [],
      ...(cut && { repairCut: { epoch: cut.epoch, sv: new Map(cut.sv) } }),
      now: nowSeconds(clock),
    };
    const read = readSnapshot(input, { stored: relays.stored, fetch, clock, signal: attempt.signal });
    const outcome = await attempt.step(read);
    return outcome.status === 'found' ? outcome.snapshot : null;
  } finally {
    relays.close();
  }
}
