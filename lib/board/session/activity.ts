import { wipe } from '../../crypto/bytes.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import type { EpochKey } from '../../session/kit.ts';
import type { BoardTurn } from '../ports.ts';
import { endpointsAt, readCurrentRecord } from '../record/installed-record.ts';
import type { EpochRow } from '../store/epoch-rows.ts';
import { boardRoomId, installedEpochs } from '../store/installed-epochs.ts';
import type { StoreName } from '../store/schema.ts';
import { BoardHeldError } from './errors.ts';
import { assertCanWrite } from './fence.ts';
import {
  deviceKey,
  HELD_BY_POLICY,
  isCurrent,
  isPersonsBoard,
  isShared,
  readCertificate,
  readCredential,
  type SenderNeeds,
} from './installation.ts';

/** Everything that is needed to send for a board, as it holds in one turn. */
export type BoardActivity = {
  readonly boardId: string;
  readonly installationId: string;
  readonly person: string;
  readonly device: string;
  readonly authority: string;
  readonly epoch: number;
  readonly epochKeys: EpochKey;
  readonly roomId: string;
  /** When the epoch began. `rekeySince` says from when on rekeys of the board are looked for. Both are seconds. */
  readonly rekeyCreatedAt?: number | undefined;
  readonly rekeySince?: number | undefined;
  /** The earlier epochs, the newest first. */
  readonly frozen: readonly FrozenEpoch[];
  readonly generation: number;
  /** The id of the record that holds now. The next fields are what it says at this moment. */
  readonly recordId: string;
  readonly relays: readonly string[];
  readonly servers: readonly string[];
  /** The person's credential for this device. */
  readonly credential: NostrEvent;
  /** The device's certificate. Null only with `epochTransition`. */
  readonly certificate: NostrEvent | null;
};

export type FrozenEpoch = {
  readonly keys: EpochKey;
  readonly rekeyCreatedAt?: number | undefined;
  readonly closedAt: number;
};

export type ActivityNeeds = SenderNeeds & { readonly allow?: ActivityAllowances };

/** Obstacles that the caller may pass. `writerHold` counts only with `epochTransition`. */
export type ActivityAllowances = {
  readonly epochTransition?: boolean;
  readonly writerHold?: boolean;
};

/** The stores that a turn must cover to ask for the activity. */
export const ACTIVITY_STORES = [
  'boards',
  'certs',
  'counters',
  'device',
  'epochs',
  'records',
  'relays',
] as const satisfies readonly StoreName[];

/** How far back rekeys are looked for. */
const LOOK_BACK_SECONDS = 7 * 24 * 60 * 60;

/**
 * Whether this device may send for the board now, and with what. Asked at the beginning of each turn that signs, sends or notes what was
 * sent: so nothing can change in between. Throws why not; all its errors are a reason to try again later.
 */
export async function inspectBoardActivity(turn: BoardTurn, needs: ActivityNeeds): Promise<BoardActivity> {
  const { rows, counters } = turn;
  const { person, now, epochs: watch, allow = {} } = needs;
  const { epochTransition = false } = allow;
  if (!(epochTransition && allow.writerHold)) assertCanWrite(counters);
  if (counters.epochEntry && !epochTransition) throw new BoardHeldError({ reason: 'epoch-entry' });

  const board = await rows.get('boards');
  const { pubkey: device, secretKey } = await deviceKey(rows);
  wipe(secretKey);
  const isSound = board && isShared(board) && isPersonsBoard(board, person, device) && isCurrent(board, counters);
  const { receiverAnchor: anchor, senderInstallationId: installationId } = board ?? {};
  if (!isSound || counters.repairPending || !anchor || !installationId) throw new Error(HELD_BY_POLICY);
  const hold = await watch.hold(turn, { isMoving: epochTransition });
  if (hold) throw new BoardHeldError(hold);

  const epochs = installedEpochs(await rows.all('epochs'), anchor);
  const current = epochs.at(-1) as EpochRow;
  const { boardId, epoch, keys, rekeyCreatedAt, generation } = current;
  const records = await rows.get('records', epoch);
  const record = records?.generation === generation ? readCurrentRecord(records, current) : null;
  if (!record) throw new Error('Current board record is unavailable');
  const { event, body } = record;
  const isMember = body.mode === 'link' || body.members.some(({ p }) => p === person);
  if (!isMember) throw new Error('Person lacks current board standing');

  const relays = endpointsAt(body, 'relays', now);
  const installed = await rows.all('relays');
  const isInstalled = (relay: string) =>
    installed.some((each) => each.relay === relay && each.receiverEpochs.includes(epoch));
  if (!relays.every(isInstalled)) throw new Error('Current board relay policy is not installed');

  const credential = await readCredential(rows, person, device, now);
  const certificate = await readCertificate(rows, current, credential, now);
  if (!certificate && !epochTransition) throw new Error('Current board subkey certificate is absent');
  return {
    boardId,
    installationId,
    person,
    device,
    authority: anchor.authority,
    epoch,
    epochKeys: keys,
    roomId: boardRoomId(anchor, epochs),
    rekeyCreatedAt,
    rekeySince: rekeySince(epochs),
    frozen: frozenEpochs(epochs),
    generation,
    recordId: event.id,
    relays,
    servers: endpointsAt(body, 'servers', now),
    credential,
    certificate,
  };
}

/** The earlier epochs, the newest first. */
const frozenEpochs = (epochs: readonly EpochRow[]): readonly FrozenEpoch[] =>
  epochs
    .slice(1)
    .map(({ rekeyCreatedAt: closedAt = 0 }, index) => {
      const { keys, rekeyCreatedAt } = epochs[index] as EpochRow;
      return { keys, rekeyCreatedAt, closedAt };
    })
    .reverse();

/** From when on rekeys are looked for: a rekey may be older than the one that came before it. */
export function rekeySince(epochs: readonly EpochRow[]): number | undefined {
  const from = epochs.at(-2) ?? epochs.at(-1);
  const since = (from?.rekeyCreatedAt ?? 0) - LOOK_BACK_SECONDS;
  return since > 0 ? since : undefined;
}
