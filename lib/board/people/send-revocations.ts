import { wipe } from '../../crypto/bytes.ts';
import { type NostrEvent, readEvent, signEvent } from '../../nostr/event.ts';
import { isAhead } from '../encoding/clock-skew.ts';
import { BOARD_UPDATE_KIND } from '../encoding/kinds.ts';
import { boardScope } from '../encoding/scope.ts';
import { noteRevokedDevice } from '../keeper/revoked-devices.ts';
import { boardSignerKey } from '../keys/signing-keys.ts';
import { deliver, type ParcelOwner } from '../relays/deliver.ts';
import { type Deliveries, deliveryOf, NOTHING_SENT, noteAnswer, noteSending, waitFor } from '../relays/deliveries.ts';
import type { PassStep, SendPassNeeds } from '../send/send-pass.ts';
import { createSenderTurns, type SenderTurn } from '../send/sender-turn.ts';
import { deviceKey, signedAt } from '../session/installation.ts';
import { listDeviceBoards } from '../store/boards-here.ts';
import type { PlosketDatabase } from '../store/open-database.ts';
import type { BoardRows } from '../store/rows.ts';
import { retractionPayload } from '../wire/build-payloads.ts';
import { boardEventTemplate, sealBoardEnvelope } from '../wire/seal.ts';
import { type DeviceRevocation, readRevocations } from './revocations.ts';

type RevocationNeeds = Pick<SendPassNeeds, 'session' | 'person' | 'relays' | 'epochs' | 'clock' | 'pace'>;

/** What this device has told a board of a device that its person has taken back. */
type ToldRevocation = {
  readonly deletionId: string;
  readonly epoch: number;
  readonly event: NostrEvent;
  readonly sent: Deliveries;
};

const rowId = (boardId: string, target: string) => `revocation:${boardId}:${target}`;

/** Tells a board which of their devices its person has taken back. */
export function createRevocationStep(needs: RevocationNeeds): PassStep {
  const { session, relays, clock, pace } = needs;
  const { boardId } = session;
  const turn = createSenderTurns(needs);

  const owner: ParcelOwner = {
    authorise: (target, relay) =>
      session.turn(['device'], async ({ rows }) => {
        const told = await readTold(rows, boardId, target);
        if (!told) return { wait: null };
        const wait = waitFor(told.sent, relay, clock.nowMs());
        if (wait > 0) return { wait };
        await writeTold(rows, boardId, target, { ...told, sent: noteSending(told.sent, target, relay) });
        return { event: told.event };
      }),
    record: (target, relay, answer) =>
      session.turn(['device'], async ({ rows }) => {
        const told = await readTold(rows, boardId, target);
        if (!told) return;
        const sent = noteAnswer(told.sent, target, relay, answer, clock.nowMs());
        await writeTold(rows, boardId, target, { ...told, sent });
      }),
  };

  return async (signal) => {
    const { parcels, to } = await turn(async (step) => {
      const { rows, activity } = step;
      const revocations = await readRevocations(rows.device, activity.person);
      const others = revocations.filter(({ device }) => device !== activity.device);
      const told = [];
      for (const each of others) told.push({ key: each.device, ...(await tell(step, each)) });
      const open = told.filter(({ epoch }) => epoch === activity.epoch);
      const parcels = open.map(({ key, sent }) => ({ key, returnedBy: deliveryOf(sent, key).returnedBy }));
      return { parcels, to: activity.relays };
    });
    if (parcels.length === 0) return undefined;
    return (await deliver(parcels, to, owner, { relays, clock, pace, signal })) ?? undefined;
  };
}

/** Boards on this device that have yet to hear of a device that the person has taken back. Each is told once it is open here. */
export async function listUntoldBoards(
  database: PlosketDatabase,
  owner: { readonly person: string; readonly device: string },
): Promise<readonly string[]> {
  const boards = (await listDeviceBoards(database, owner)).filter(({ localOnly, ended }) => !localOnly && !ended);
  return database.read(['device'], async (all) => {
    const revoked = (await readRevocations(all.device, owner.person)).map(({ device }) => device);
    const untold = new Set<string>();
    for (const { boardId } of boards) {
      for (const device of revoked) {
        const told = await readTold(all.ofBoard(boardId), boardId, device);
        if (!told || deliveryOf(told.sent, device).returnedBy.length === 0) untold.add(boardId);
      }
    }
    return [...untold];
  });
}

/** Signs it when the board has not heard of it. One that no relay had before the key changed is told again. */
async function tell(step: SenderTurn, revocation: DeviceRevocation): Promise<ToldRevocation> {
  const { rows, activity, counters, now, save } = step;
  const { boardId, epoch, epochKeys, person, credential, certificate } = activity;
  const { device: target, deletion } = revocation;
  const known = await readTold(rows, boardId, target);
  const isTold = known && (known.epoch === epoch || deliveryOf(known.sent, target).returnedBy.length > 0);
  if (isTold && known.deletionId === deletion.id) return known;

  if (!certificate) throw new Error('Current board subkey certificate is absent');
  const at = Math.max(now, signedAt(counters, now), deletion.created_at);
  if (isAhead(at, now)) throw new Error('Revocation clock is ahead');
  const { secretKey: deviceSecretKey } = await deviceKey(rows);
  const signingKey = boardSignerKey({ boardId, epoch: epochKeys, deviceSecretKey });
  const scope = boardScope(epochKeys, boardId, 'update');
  try {
    const payload = retractionPayload(revocation.credential, deletion);
    const proof = { cred: credential, cert: certificate };
    const content = sealBoardEnvelope({ v: 1, t: 'x', b: boardId, e: epoch, at }, payload, proof, scope.key);
    const event = signEvent(boardEventTemplate(BOARD_UPDATE_KIND, scope.id, at, content), signingKey);
    const told: ToldRevocation = { deletionId: deletion.id, epoch, event, sent: NOTHING_SENT };
    await writeTold(rows, boardId, target, told);
    await noteRevokedDevice(rows, boardId, epoch, { participant: person, device: target });
    save({ lastSignedAt: at });
    return told;
  } finally {
    for (const secret of [deviceSecretKey, signingKey, scope.key]) wipe(secret);
  }
}

async function readTold({ device }: BoardRows, boardId: string, target: string): Promise<ToldRevocation | null> {
  const told = (await device.get(rowId(boardId, target)))?.told as ToldRevocation | undefined;
  return told && readEvent(told.event) ? told : null;
}

const writeTold = ({ device }: BoardRows, boardId: string, target: string, told: ToldRevocation): Promise<void> =>
  device.put({ id: rowId(boardId, target), told });
