import { type Clock, nowSeconds } from '../../flow/clock.ts';
import type { Lock } from '../../flow/lock.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import type { EpochKey } from '../../session/kit.ts';
import { deriveClientId, devicePrefix, isCounter } from '../encoding/client-ids.ts';
import { encodeCanonicalStateVector, type StateVector } from '../encoding/state-vector.ts';
import type { EpochCheckpoint } from '../link/metadata.ts';
import type { AlsoWritten } from '../ports.ts';
import type { BoardAnchor } from '../record/anchor.ts';
import { UNKNOWN_OWNERS, writeCarriedOwners } from '../record/carried.ts';
import type { BoardRecordBody } from '../record/check-record.ts';
import { endpointsAt } from '../record/installed-record.ts';
import { resolveRecords, verifyRecord } from '../record/verify-record.ts';
import { lockName } from '../session/board-session.ts';
import type { OwnEdit } from '../session/commit.ts';
import { FIRST_COUNTERS } from '../session/fence.ts';
import type { BoardRow } from '../store/board-rows.ts';
import type { ClosingCut, HeldRecord, RecordsRow } from '../store/epoch-rows.ts';
import type { KeeperRow } from '../store/keeper-rows.ts';
import { firstFreeCounter } from '../store/last-counter.ts';
import type { PlosketDatabase } from '../store/open-database.ts';
import type { BoardRows } from '../store/rows.ts';
import type { StoreName } from '../store/schema.ts';

/** A board that comes onto this device, in whatever way. */
export type EnteredBoard = BoardRecords & {
  readonly person: string;
  readonly device: string;
  /** What `keys` come from. It goes into the person's saved list. */
  readonly secret: Uint8Array;
  readonly credential: NostrEvent;
  readonly certificate: NostrEvent;
  /** What this device begins with. Without it, all comes over the relays. */
  readonly snapshot?: Pick<EnteredSnapshot, 'state' | 'vector'> | undefined;
} & (
    | { readonly welcomeId: string; readonly keeper?: undefined }
    /** Its keeper has it here: made on this device, or restored. */
    | { readonly keeper: Omit<KeeperRow, 'boardId'>; readonly seed?: readonly OwnEdit[] }
  );

export type EnteredSnapshot = { readonly state: Uint8Array; readonly vector: StateVector };

/** What is known of an epoch of a board before the board is here. */
export type BoardRecords = {
  readonly boardId: string;
  readonly authority: string;
  /** When the board was made, in seconds. */
  readonly created: number;
  /** The id of the board's first epoch. */
  readonly roomId: string;
  readonly keys: EpochKey;
  /** What began the epoch. Null in the first one. */
  readonly checkpoint: EpochCheckpoint | null;
  /** All that relays hold of the epoch, with signatures that were checked. */
  readonly records: readonly HeldRecord[];
};

/** What the records of an epoch say together. */
export type JudgedRecords = {
  readonly records: RecordsRow;
  /** The one that holds now. */
  readonly body: BoardRecordBody;
  /** What the epoch began with. Null in the first one. */
  readonly cut: ClosingCut | null;
};

type InstallNeeds = { readonly database: PlosketDatabase; readonly lock: Lock; readonly clock: Clock };

const INSTALL_STORES = [
  'boards',
  'certs',
  'clients',
  'counters',
  'device',
  'docState',
  'docUpdates',
  'entered',
  'epochs',
  'hi',
  'keeper',
  'outbox',
  'records',
  'relays',
  'seen',
] as const satisfies readonly StoreName[];

const GENERATION = 1;
const EMPTY_DOCUMENT = Uint8Array.of(0, 0);

/**
 * The one way in: a board that was made, joined or restored is written down here, all of it or nothing. `also` comes first, and may refuse
 * the board. What others have written since the snapshot comes over the relays, and is judged like all else.
 */
export async function installBoard(needs: InstallNeeds, entered: EnteredBoard, also?: AlsoWritten): Promise<void> {
  const { database, lock, clock } = needs;
  const { boardId, keys, checkpoint, credential, certificate, keeper, snapshot } = entered;
  const now = nowSeconds(clock);
  const judged = judgeRecords(entered, now);
  if (!judged) throw new Error('Current and closing board records are missing');
  const { records, body, cut } = judged;
  const { epoch } = keys;
  const vector = snapshot?.vector ?? new Map();
  const seed = (keeper && entered.seed) ?? [];
  const isLocal = keeper?.creation?.phase === 'stash-pending';
  const relay = isLocal ? { counting: false, reason: 'creation-pending' } : { counting: true, reason: null };

  const write = async (rows: BoardRows) => {
    await also?.write(rows);
    const isHere = (await rows.get('boards')) ?? (await rows.get('counters'));
    if (isHere) throw new Error('This board is on this device already.');
    const k = await freeCounter(
      rows,
      entered,
      new Set([...vector.keys(), ...(cut?.sv.map(([client]) => client) ?? [])]),
    );
    await rows.put('boards', { ...boardRow(entered), localOnly: isLocal });
    await rows.put('counters', {
      ...FIRST_COUNTERS,
      boardId,
      k,
      writer: crypto.randomUUID(),
      currentEpoch: epoch,
      nextDocSeq: seed.length + 1,
      receiverGeneration: GENERATION,
      ...(!isLocal && { noteDue: { epoch, since: now } }),
    });
    if (seed.length === 0) {
      await rows.put('docState', { boardId, bytes: snapshot?.state ?? EMPTY_DOCUMENT, throughSeq: 0 });
    }
    await writeSeed(rows, entered, seed, clock.nowMs());
    await rows.put('entered', { boardId, epoch, sv: encodeCanonicalStateVector(vector) });
    const opened = checkpoint && { winnerId: checkpoint.winningRekeyId, rekeyCreatedAt: checkpoint.rekeyCreatedAt };
    await rows.put('epochs', { boardId, epoch, keys, ...opened, generation: GENERATION });
    await rows.put('records', records);
    if (epoch > 0) await writeCarriedOwners(rows, boardId, epoch, UNKNOWN_OWNERS);
    await rows.put('certs', { boardId, epoch, credentialId: credential.id, credential: certificate });
    if (keeper) await rows.put('keeper', { boardId, ...keeper });
    for (const address of endpointsAt(body, 'relays', now)) {
      const standing = { ...relay, receiverEpochs: [epoch], changedAt: clock.nowMs() };
      await rows.put('relays', { boardId, relay: address, ...standing });
    }
  };
  const stores = [...new Set<StoreName>([...INSTALL_STORES, ...(also?.stores ?? [])])];
  await lock(lockName(boardId), () => database.write(stores, (all) => write(all.ofBoard(boardId))));
}

/** Null as long as the record is not there that says who is on the board, or how its epoch began. */
export function judgeRecords(board: BoardRecords, now: number): JudgedRecords | null {
  const { boardId, keys, records: held } = board;
  const { epoch } = keys;
  const anchor = anchorOf(board);
  const terms = { anchor, now, carried: new Map([[epoch, UNKNOWN_OWNERS]]) };
  const judged = held.map((record) => verifyRecord(record, terms)).flatMap((each) => (each.ok ? [each.value] : []));
  const own = resolveRecords(judged, anchor).epochs[0];
  const current = judged.find(({ event }) => event.id === own?.currentId);
  const cut = own?.view.priorClosings?.find((each) => each.epoch === epoch - 1) ?? null;
  if (!own?.closingId || !current || (epoch > 0 && !cut)) return null;
  const sent = judged.map((record) => ({ epoch, event: record.sent }));
  return { records: { boardId, ...own, held: sent, generation: GENERATION }, body: current.body, cut };
}

/** For a device that holds nothing of the board but this epoch. */
export function anchorOf({
  boardId,
  authority,
  created,
  keys,
  checkpoint,
}: Omit<BoardRecords, 'records'>): BoardAnchor {
  const { epoch } = keys;
  const opened = checkpoint && { winnerId: checkpoint.winningRekeyId, rekeyCreatedAt: checkpoint.rekeyCreatedAt };
  return {
    boardId,
    authority,
    created,
    firstHeldEpoch: epoch,
    currentEpoch: epoch,
    epochs: [{ keys, ...opened }],
  };
}

function boardRow(entered: EnteredBoard): Omit<BoardRow, 'localOnly'> {
  const { boardId, created, authority, roomId, person, device, keys, secret, keeper } = entered;
  const { epoch } = keys;
  return {
    boardId,
    created,
    receiverAnchor: {
      boardId,
      authority,
      created,
      firstHeldEpoch: epoch,
      currentEpoch: epoch,
      generation: GENERATION,
      roomId,
    },
    stash: { epoch, phase: 'pending', secret },
    ...(keeper
      ? {
          creationPhase: keeper.creation?.phase ?? 'ready',
          creator: person,
          device,
          ...(keeper.recovery !== undefined && { restored: true }),
        }
      : {
          joinPhase: 'ready',
          joinedPerson: person,
          joinedDevice: device,
          joinProof: { initialWelcomeId: entered.welcomeId },
        }),
  };
}

/** Two edits under one client id and clock would divide the board for good. */
async function freeCounter(
  rows: BoardRows,
  { boardId, device }: EnteredBoard,
  taken: ReadonlySet<number>,
): Promise<number> {
  let k = await firstFreeCounter(rows.device, boardId);
  while (isCounter(k) && taken.has(deriveClientId(boardId, device, k))) k += 1;
  if (!isCounter(k)) throw new Error('This device has no place left on this board');
  return k;
}

async function writeSeed(
  rows: BoardRows,
  { boardId, device }: EnteredBoard,
  seed: readonly OwnEdit[],
  queuedAt: number,
): Promise<void> {
  const k = 0;
  for (const [index, { bytes, clientId, start, end }] of seed.entries()) {
    const seq = index + 1;
    const own = { origin: 'local', devicePubkey: device, k, clientId, start, end } as const;
    await rows.put('docUpdates', { boardId, seq, epoch: 0, bytes, ...own });
    await rows.outbox.add({ boardId, docSeq: seq, bytes, k, hi: end, queuedAt, hold: 'epoch-record', batchId: null });
  }
  const last = seed.at(-1);
  if (!last) return;
  const { clientId, end: hi } = last;
  await rows.put('hi', { boardId, k, hi });
  await rows.put('seen', { boardId, epoch: 0, clientId, hi });
  await rows.put('clients', {
    boardId,
    clientId,
    devicePrefix: devicePrefix(device),
    madeEpochs: [0],
    postedEpochs: [],
  });
}
