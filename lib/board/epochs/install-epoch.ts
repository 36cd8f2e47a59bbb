import type { EpochKey } from '../../session/kit.ts';
import { deriveClientId, isCounter } from '../encoding/client-ids.ts';
import { pruneBelowEpoch } from '../notes/note-pairs.ts';
import type { BoardTurn } from '../ports.ts';
import { type CarriedOwners, writeCarriedOwners } from '../record/carried.ts';
import { endpointsAt } from '../record/installed-record.ts';
import type { VerifiedRecords } from '../record/verify-record.ts';
import type { BoardCounters } from '../store/board-rows.ts';
import type { ClosingCut } from '../store/epoch-rows.ts';
import type { BoardRows } from '../store/rows.ts';
import type { StoreName } from '../store/schema.ts';
import { ENTRY_STORES, enterCleanly } from './enter-cleanly.ts';
import { writeRecords } from './install-change.ts';

/** The next epoch of a board, as the caller has checked it. */
export type EpochInstallation = {
  readonly epoch: number;
  readonly keys: EpochKey;
  /** What `keys` come from. It goes into the person's saved list. */
  readonly secret: Uint8Array;
  /** The rekey that opened it, and its date in seconds. */
  readonly winner: { readonly id: string; readonly createdAt: number };
  /** All that hold from now on, of each epoch that this device keeps. */
  readonly records: VerifiedRecords;
  readonly owners: CarriedOwners;
  /** "pending": the document is still to be compared with the cut. "skipped": epochs between were never seen. */
  readonly entry: 'clean' | 'pending' | 'skipped';
  /** What goes: nothing, all before it, or what came under the rekey in whose place this one has come. */
  readonly drop: 'nothing' | 'older epochs' | 'this epoch';
  /** Milliseconds. */
  readonly nowMs: number;
};

/** What a turn must cover. */
export const EPOCH_STORES = [
  ...ENTRY_STORES,
  'boards',
  'certs',
  'cursors',
  'device',
  'epochs',
  'future',
  'inbox',
  'receiverWholes',
  'records',
  'relays',
  'seen',
  'signed',
] as const satisfies readonly StoreName[];

/**
 * Installs an epoch. This is the only place where a board's epoch changes. The caller has the board's relays listened to anew afterwards.
 */
export async function installEpoch(turn: BoardTurn, installation: EpochInstallation): Promise<void> {
  const { rows, counters, save } = turn;
  const { boardId, receiverGeneration } = counters;
  const { epoch, keys, secret, winner, records, owners, entry, drop, nowMs } = installation;
  const generation = receiverGeneration + 1;
  const board = await rows.get('boards');
  const own = records.epochs.find((each) => each.epoch === epoch);
  const current = records.records.find(({ event }) => event.id === own?.currentId);
  if (!board?.receiverAnchor || !own?.closingId || !current) throw new Error('The epoch has no records to begin with');

  if (drop === 'older epochs') await forgetEpochs(rows, (each) => each < epoch);
  if (drop === 'this epoch') await forgetBeaten(rows, epoch);
  for (const held of await rows.all('epochs')) await rows.put('epochs', { ...held, generation });
  const { id: winnerId, createdAt: rekeyCreatedAt } = winner;
  await rows.put('epochs', { boardId, epoch, keys, winnerId, rekeyCreatedAt, generation });
  await writeRecords(rows, boardId, records, generation);

  const relays = endpointsAt(current.body, 'relays', Math.floor(nowMs / 1000));
  const known = new Map((await rows.all('relays')).map((row) => [row.relay, row]));
  for (const relay of new Set([...known.keys(), ...relays])) {
    const standing = known.get(relay) ?? { boardId, relay, counting: true, reason: null, changedAt: nowMs };
    const others = (known.get(relay)?.receiverEpochs ?? []).filter((each) => each !== epoch);
    await rows.put('relays', { ...standing, receiverEpochs: relays.includes(relay) ? [...others, epoch] : others });
  }

  const { receiverAnchor: anchor } = board;
  const firstHeldEpoch = drop === 'older epochs' ? epoch : anchor.firstHeldEpoch;
  await rows.put('boards', {
    ...board,
    receiverAnchor: { ...anchor, firstHeldEpoch, currentEpoch: epoch, generation },
    stash: { epoch, phase: 'pending', secret },
  });
  await writeCarriedOwners(rows, boardId, epoch, owners);
  await pruneBelowEpoch(rows, boardId, epoch - 1, drop === 'this epoch' ? epoch : undefined);

  const closing = records.epochs.find((each) => each.epoch === epoch - 1)?.view.closing;
  const cut = closing ?? own.view.priorClosings?.find((each) => each.epoch === epoch - 1);
  save({
    currentEpoch: epoch,
    receiverGeneration: generation,
    epochEntry: entry === 'clean' ? null : { epoch, recordId: own.closingId, status: entry },
    ...nextIdentity(counters, board.joinedDevice ?? board.device ?? '', cut),
  });
  if (entry === 'clean') await enterCleanly(turn, { epoch, nowMs });
}

/** Nothing counts that this device would write on under a client id which the cut names. */
function nextIdentity({ boardId, k }: BoardCounters, device: string, cut: ClosingCut | undefined) {
  const own = deriveClientId(boardId, device, k);
  if (!cut?.sv.some(([client]) => client === own)) return {};
  return isCounter(k + 1) ? { k: k + 1 } : { writerHold: 'counter-exhausted' as const };
}

async function forgetEpochs(rows: BoardRows, isGone: (epoch: number) => boolean): Promise<void> {
  for (const store of ['epochs', 'records'] as const) {
    for (const { epoch } of await rows.all(store)) if (isGone(epoch)) await rows.delete(store, epoch);
  }
  for (const { epoch, credentialId } of await rows.all('certs')) {
    if (isGone(epoch)) await rows.delete('certs', epoch, credentialId);
  }
  for (const { epoch, stream, relay } of await rows.all('cursors')) {
    if (isGone(epoch)) await rows.delete('cursors', epoch, stream, relay);
  }
  for (const { epoch, stream, device, sh, of } of await rows.all('receiverWholes')) {
    if (isGone(epoch)) await rows.delete('receiverWholes', epoch, stream, device, sh, of);
  }
  for (const store of ['inbox', 'future'] as const) {
    for (const { epoch, eventId } of await rows.all(store)) if (isGone(epoch)) await rows.delete(store, eventId);
  }
}

async function forgetBeaten(rows: BoardRows, epoch: number): Promise<void> {
  await forgetEpochs(rows, (each) => each === epoch);
  await rows.delete('entered', epoch);
  for (const { origin, eventId, ...event } of await rows.all('signed')) {
    if (origin === 'remote' && event.epoch === epoch) await rows.delete('signed', eventId);
  }
  // the document keeps what came under the beaten key, and the next comparison with the cut must find it
  for (const { clientId, hi, ...seen } of await rows.all('seen', epoch)) {
    const before = await rows.get('seen', epoch - 1, clientId);
    await rows.put('seen', { ...seen, epoch: epoch - 1, clientId, hi: Math.max(hi, before?.hi ?? 0) });
    await rows.delete('seen', epoch, clientId);
  }
}
