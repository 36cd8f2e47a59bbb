import { wipe } from '../../crypto/bytes.ts';
import { type NostrEvent, readEvent, tagValue } from '../../nostr/event.ts';
import { isAhead } from '../encoding/clock-skew.ts';
import { verifyPersonCredential } from '../keys/person-credential.ts';
import { issueSubKeyCertificate, verifyBoardSender } from '../keys/signing-keys.ts';
import type { BoardSession, BoardTurn, EpochWatch } from '../ports.ts';
import type { BoardCounters, BoardRow } from '../store/board-rows.ts';
import type { EpochRow } from '../store/epoch-rows.ts';
import type { BoardRows } from '../store/rows.ts';
import type { StoreName } from '../store/schema.ts';
import { BoardHeldError, WriterFenceError } from './errors.ts';
import { assertCanWrite } from './fence.ts';

/** The person who wants to send for the board, and when. */
export type SenderNeeds = {
  readonly person: string;
  /** The present time in whole seconds. */
  readonly now: number;
  readonly epochs: EpochWatch;
};

export const HELD_BY_POLICY = 'Board activity is held by installation or epoch policy';

const CERTIFICATE_STORES = ['boards', 'certs', 'device', 'epochs', 'records'] as const satisfies readonly StoreName[];

/** By how much a sender's clock may be behind that of the keeper who began the epoch. */
const MAX_BEHIND_REKEY_SECONDS = 600;

/** Gives the id of this device's stay on the board. A board that was deleted here and has come back gets another one. */
export function ensureSenderInstallation(
  { device, turn }: BoardSession,
  person: string,
  allow: { readonly writerHold?: boolean } = {},
): Promise<string> {
  return turn(['boards', 'device'], async ({ rows, counters, save }) => {
    if (!allow.writerHold) assertCanWrite(counters);
    const board = await rows.get('boards');
    const isReady = board && isShared(board) && isPersonsBoard(board, person, device) && isCurrent(board, counters);
    if (!isReady || (await deviceKey(rows)).pubkey !== device) throw new WriterFenceError();
    if (board.senderInstallationId) return board.senderInstallationId;
    const senderInstallationId = crypto.randomUUID();
    await rows.put('boards', { ...board, senderInstallationId });
    save({});
    return senderInstallationId;
  });
}

/**
 * Gives the certificate of this device's signing key in the installed epoch. Makes one when there is none yet for the person's present
 * credential.
 */
export async function ensureCurrentCertificate(session: BoardSession, needs: SenderNeeds): Promise<NostrEvent> {
  const { now } = needs;
  const { boardId, device } = session;
  const found = await session.turn(CERTIFICATE_STORES, (turn) => readStanding(turn, device, needs));
  const { epoch, credential, secretKey } = found;
  try {
    if (found.certificate) return found.certificate;
    if (epoch.rekeyCreatedAt && now < epoch.rekeyCreatedAt - MAX_BEHIND_REKEY_SECONDS) {
      throw new Error('Sender clock is held: before-rekey');
    }
    const keys = { boardId, epoch: epoch.keys, deviceSecretKey: secretKey };
    const { cert, signingSubKey } = await issueSubKeyCertificate(keys, credential, now);
    wipe(signingSubKey);
    return await session.turn(CERTIFICATE_STORES, async (turn) => {
      const { rows, counters, save } = turn;
      const meanwhile = await readStanding(turn, device, needs);
      wipe(meanwhile.secretKey);
      const isSame = meanwhile.epoch.keys.id === epoch.keys.id && meanwhile.credential.id === credential.id;
      if (!isSame) throw new WriterFenceError();
      if (meanwhile.certificate) return meanwhile.certificate;
      await rows.put('certs', { boardId, epoch: epoch.epoch, credentialId: credential.id, credential: cert });
      save({ lastSignedAt: Math.max(now, signedAt(counters, now)) });
      return cert;
    });
  } finally {
    wipe(secretKey);
  }
}

async function readStanding(turn: BoardTurn, device: string, { person, now, epochs }: SenderNeeds) {
  const { rows, counters } = turn;
  assertCanWrite(counters);
  if (counters.epochEntry) throw new BoardHeldError({ reason: 'epoch-entry' });
  const board = await rows.get('boards');
  const isReady =
    board && (isShared(board) ? isPersonsBoard(board, person, device) : isBeingMade(board, person, device));
  if (!isReady || !isCurrent(board, counters)) throw new Error(HELD_BY_POLICY);
  const epoch = await rows.get('epochs', counters.currentEpoch);
  if (!epoch) throw new Error('Current board record is unavailable');
  const hold = await epochs.hold(turn);
  if (hold) throw new BoardHeldError(hold);
  const credential = await readCredential(rows, person, device, now);
  const certificate = await readCertificate(rows, epoch, credential, now);
  const { pubkey, secretKey } = await deviceKey(rows);
  if (pubkey !== device) throw new WriterFenceError();
  return { epoch, credential, certificate, secretKey };
}

/** Gives the person's credential for this device. Throws when there is none that holds now. */
export async function readCredential(
  { device: kept }: BoardRows,
  person: string,
  device: string,
  now: number,
): Promise<NostrEvent> {
  const credential = readEvent((await kept.get(`identity:credential:${person}:${device}`))?.credential);
  if (!credential) throw new Error('Device credential is absent');
  const checked = verifyPersonCredential(credential, { identity: person, now });
  if (!checked.ok || checked.device !== device) throw new Error('Device credential is expired or invalid');
  return credential;
}

/**
 * Null when there is none, or when it is dated ahead: the clock has been put right since then, and other devices refuse an event that is
 * older than its certificate.
 */
export async function readCertificate(
  rows: BoardRows,
  { boardId, epoch, keys }: EpochRow,
  credential: NostrEvent,
  now: number,
): Promise<NostrEvent | null> {
  const kept = (await rows.get('certs', epoch, credential.id))?.credential;
  if (!kept || isAhead(kept.created_at, now)) return null;
  const eventPubkey = tagValue(kept, 'device') ?? '';
  const at = Math.max(now, kept.created_at);
  const sender = verifyBoardSender(credential, kept, { boardId, epoch: keys, eventPubkey, at });
  if (!sender.ok) throw new Error('Current board subkey certificate is invalid');
  return kept;
}

/** When this device last signed for the board. A date ahead of now comes from a clock that was wrong, and counts for nothing. */
export const signedAt = ({ lastSignedAt = 0 }: BoardCounters, now: number): number =>
  isAhead(lastSignedAt, now) ? 0 : lastSignedAt;

/** Whether the person has made or joined the board on this device. */
export const isPersonsBoard = (board: BoardRow, person: string, device: string): boolean =>
  board.joinPhase
    ? board.joinedPerson === person && board.joinedDevice === device
    : board.creationPhase === 'ready' && board.creator === person && board.device === device;

export const isShared = ({ localOnly, senderLeftLocally }: BoardRow): boolean => !localOnly && !senderLeftLocally;

/** Whether the device's trust in the board rests on the installed epoch. */
export const isCurrent = ({ receiverAnchor }: BoardRow, { currentEpoch, receiverGeneration }: BoardCounters): boolean =>
  receiverAnchor?.generation === receiverGeneration && receiverAnchor.currentEpoch === currentEpoch;

/** Whether the board was made here and its first content has reached no other device yet. */
const isBeingMade = ({ creationPhase, creator, device: madeOn }: BoardRow, person: string, device: string) =>
  creationPhase === 'seed-pending' && creator === person && madeOn === device;

export async function deviceKey({ device: kept }: BoardRows) {
  const row = await kept.get('identity:key:device');
  if (typeof row?.pubkey !== 'string' || !(row.secretKey instanceof Uint8Array)) throw new WriterFenceError();
  return { pubkey: row.pubkey, secretKey: row.secretKey };
}
