import * as Y from 'yjs';
import { deriveEpoch } from '../../session/kit.ts';
import { checkDurableCut } from '../epochs/durable-cut.ts';
import { readHeldRecords } from '../epochs/held-records.ts';
import { installEpoch } from '../epochs/install-epoch.ts';
import type { BoardAnchor } from '../record/anchor.ts';
import { type CarriedOwners, readCarriedOwners } from '../record/carried.ts';
import { resolveRecords, verifyRecord } from '../record/verify-record.ts';
import type { ClosingCut } from '../store/epoch-rows.ts';
import { type KeeperIntent, readHeldIntent } from './intent.ts';
import type { KeeperTurn } from './keeper-turn.ts';
import { KeeperRekeyRefusal } from './refusal.ts';

/** Brings this device into the epoch that it has prepared, once no other one can win. */
export async function adoptOwnRekey(turn: KeeperTurn): Promise<void> {
  const { rows, activity, now, nowMs, save } = turn;
  const intent = await readHeldIntent(turn);
  if (!intent?.secret || intent.epoch !== activity.epoch + 1) {
    throw new KeeperRekeyRefusal('invalid-state', 'installed epoch is not the one this intent leaves');
  }
  const { boardId, epoch, secret, rekey, certificate, credentialId } = intent;
  const keys = deriveEpoch({ epoch, secret });
  const winner = { id: rekey.id, createdAt: rekey.created_at };
  const owners: CarriedOwners = { owners: new Map(intent.owners), complete: true };
  const records = await resolveWithNext(turn, intent, { keys, winnerId: winner.id, rekeyCreatedAt: winner.createdAt });
  const cut = records.epochs.find((each) => each.epoch === activity.epoch)?.view.closing;
  if (!cut) throw new KeeperRekeyRefusal('evidence-invalid', 'stored record is not the planned closing record');

  await installEpoch(turn, {
    epoch,
    keys,
    secret,
    winner,
    records,
    owners,
    // a repair may have come between: others have the key by now, so this device is mended where it arrives
    entry: (await isAtCut(turn, cut, intent.record.inner.id)) ? 'clean' : 'pending',
    drop: 'nothing',
    nowMs,
  });
  await rows.put('certs', { boardId, epoch, credentialId, credential: certificate });
  await rows.put('keeperRekeys', { ...intent, phase: 'adopted', adoptedAt: now });
  save({ keeperRekeyHold: null });
}

/** Judges the next epoch's first record as all other devices do. The other records were judged when they were stored. */
async function resolveWithNext(
  { rows, activity, now }: KeeperTurn,
  { boardId, epoch, record, owners }: KeeperIntent,
  next: BoardAnchor['epochs'][number],
) {
  const receiver = (await rows.get('boards'))?.receiverAnchor;
  if (!receiver) throw new KeeperRekeyRefusal('invalid-state', 'owned board or intent changed');
  const { authority, created, firstHeldEpoch } = receiver;
  const epochs = await rows.all('epochs');
  const held = epochs.map(({ keys, winnerId, rekeyCreatedAt }) => ({ keys, winnerId, rekeyCreatedAt }));
  const anchor: BoardAnchor = {
    boardId,
    authority,
    created,
    firstHeldEpoch,
    currentEpoch: epoch,
    epochs: [...held, next],
  };
  const carried = new Map(await readCarriedOwners(rows, boardId, [activity.epoch]));
  carried.set(epoch, { owners: new Map(owners), complete: true });
  const own = verifyRecord({ epoch, event: record.outer }, { anchor, now, carried });
  if (!own.ok) throw new KeeperRekeyRefusal('evidence-invalid', own.reason);

  const records = resolveRecords([...(await readHeldRecords(rows)), own.value], anchor);
  const view = records.epochs.find((each) => each.epoch === epoch);
  if (view?.currentId !== record.inner.id || view.closingId !== record.inner.id) {
    throw new KeeperRekeyRefusal('evidence-invalid', 'stored record is not the planned closing record');
  }
  return records;
}

/** Whether the document is what the next epoch begins with. Edits that the cut leaves out were held back since it was planned. */
async function isAtCut({ rows, doc, activity, counters }: KeeperTurn, cut: ClosingCut, recordId: string) {
  const { receiverGeneration } = counters;
  const { status } = checkDurableCut({
    cut: { ...cut, recordId },
    docState: Y.decodeStateVector(Y.encodeStateVector(doc)),
    seen: new Map((await rows.all('seen', activity.epoch)).map(({ clientId, hi }) => [clientId, hi])),
    devicePrefixes: new Map((await rows.all('clients')).map((row) => [row.clientId, row.devicePrefix])),
    receiverGeneration,
    gapEvidence: { recordId, receiverGeneration },
  });
  return status === 'clean';
}
