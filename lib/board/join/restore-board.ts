import { isRecord } from '../../check.ts';
import { fromBase64url, wipe } from '../../crypto/bytes.ts';
import type { Attempt } from '../../flow/attempt.ts';
import { nowSeconds } from '../../flow/clock.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import { circleMembershipEpoch, deriveEpoch, type EpochKey, isRekeyCandidate } from '../../session/kit.ts';
import { openBoardRekey } from '../epochs/open-rekey.ts';
import { loadLocalIdentity } from '../keys/local-identity.ts';
import type { EpochCheckpoint } from '../link/metadata.ts';
import { checkRelaySizes } from '../link/read-invitation.ts';
import type { KeeperRecovery } from '../people/just-removed.ts';
import type { SavedBoard } from '../saved-list/board-list.ts';
import type { DeviceRow } from '../store/row-types.ts';
import { type EnterNeeds, enterBoard } from './enter-board.ts';
import { findNextKey, hasLost } from './later-keys.ts';
import { type BoardNow, type KnownEpoch, readBoardNow } from './read-board-now.ts';

export type RestoreNeeds = EnterNeeds & {
  /** The manifest of the saved list in which the board stands. */
  readonly manifestId: string;
  /** For a board whose entry names none. */
  readonly otherRelays?: readonly string[];
  /** This device is to keep the board from now on. */
  readonly isKeeping?: boolean;
};

export type RestoreOutcome =
  | { readonly status: 'restored' }
  /** The board can be taken up once another device has brought this to the relays. */
  | { readonly status: 'waiting'; readonly reason: 'record' | 'snapshot' }
  /** The board has gone on without this person. */
  | { readonly status: 'closed' | 'removed' | 'missing-copy'; readonly epoch: number };

type HeldEpoch = KnownEpoch & {
  readonly secret: Uint8Array;
  /** The people who were removed by the change of key that began the epoch. */
  readonly removed: readonly string[];
};
type Followed =
  | { readonly status: 'there'; readonly board: HeldEpoch; readonly found: BoardNow }
  | Extract<RestoreOutcome, { readonly epoch: number }>;

const NO_RELAYS = 'Saved board has no relays; choose its original relays';
const OLDER = 'The board has gone on with another key than that in your list. Open the list again, and try once more.';
const LOST = 'The retained checkpoint rekey is unavailable';
const NO_MEMBER = 'This person is not an approved member of the recovered board';
const NOT_THE_KEEPER = 'The saved authority key does not belong to this board and keeper';

const rowId = (person: string, boardId: string) => `identity:recovery-follow:${person}:${boardId}`;

/** Brings a board of the person's saved list onto this device. It takes nothing but their signer. */
export function restoreBoard(attempt: Attempt, saved: SavedBoard, needs: RestoreNeeds): Promise<RestoreOutcome> {
  const { person, lock } = needs;
  return attempt.step(lock(`plosket-restore:${person.pubkey}:${saved.boardId}`, () => restore(attempt, saved, needs)));
}

async function restore(attempt: Attempt, saved: SavedBoard, needs: RestoreNeeds): Promise<RestoreOutcome> {
  const { person, manifestId, isKeeping = false, otherRelays = [], clock, fetch } = needs;
  const relays = saved.relays ?? otherRelays;
  if (relays.length === 0) throw new Error(NO_RELAYS);
  await attempt.step(checkRelaySizes(relays, { clock, fetch, signal: attempt.signal }));
  const followed = await follow(attempt, saved, relays, needs);
  if (followed.status !== 'there') return followed;
  const { board, found } = followed;
  const { judged } = found;
  if (!judged) return { status: 'waiting', reason: 'record' };
  const { mode, members, keeper } = judged.body;
  if (mode === 'approve' && !members.some(({ p }) => p === person.pubkey)) throw new Error(NO_MEMBER);

  const { authorityKey } = saved.membership;
  if (isKeeping && (keeper !== person.pubkey || !authorityKey)) throw new Error(NOT_THE_KEEPER);
  const { epoch } = board.keys;
  const way = isKeeping
    ? {
        keeper: {
          authoritySecretKey: fromBase64url(authorityKey ?? ''),
          epochZeroSecret: epoch === 0 ? board.secret : new Uint8Array(),
          recovery: { epoch, manifestId, removed: board.removed } satisfies KeeperRecovery,
        },
      }
    : { welcomeId: manifestId };
  const id = rowId(person.pubkey, board.boardId);
  const also = { stores: ['device'], write: ({ device }) => device.delete(id) } as const satisfies Parameters<
    typeof enterBoard
  >[4];
  const isEntered = await enterBoard(attempt, board, { ...found, judged }, way, also, needs);
  return isEntered ? { status: 'restored' } : { status: 'waiting', reason: 'snapshot' };
}

/** From the key that the list remembers to the present one. */
async function follow(
  attempt: Attempt,
  saved: SavedBoard,
  relays: readonly string[],
  needs: RestoreNeeds,
): Promise<Followed> {
  const { boardId, created, membership } = saved;
  const { authority, roomId } = membership;
  const current = circleMembershipEpoch(membership);
  const checkpoint = await findCheckpoint(attempt, saved, relays, needs);
  const board = { boardId, created, authority, roomId };
  const removed = saved.removalEvidence?.removed ?? [];
  let held: HeldEpoch = { ...board, keys: deriveEpoch(current), checkpoint, secret: current.secret, removed };
  const epochs: EpochKey[] = [held.keys];
  for (;;) {
    const found = await readBoardNow(attempt, held, relays, needs);
    if (hasLost(found.rekeys, held)) throw new Error(OLDER);
    const before = held;
    for (let next = findNextKey(found.rekeys, held); next; next = findNextKey(found.rekeys, held)) {
      const opened = await open(attempt, next.event, held, epochs, needs);
      if (typeof opened === 'string') return { status: opened, epoch: held.keys.epoch + 1 };
      const { id: winningRekeyId, created_at: rekeyCreatedAt } = next.event;
      const keys = deriveEpoch({ epoch: held.keys.epoch + 1, secret: opened });
      const checkpoint = { winningRekeyId, rekeyCreatedAt };
      held = { ...board, keys, checkpoint, secret: opened, removed: next.notice.removed };
      epochs.push(keys);
    }
    if (held === before) return { status: 'there', board: held, found };
  }
}

/** When the epoch began that the list remembers. */
async function findCheckpoint(
  attempt: Attempt,
  { winningRekeyId, membership }: SavedBoard,
  addresses: readonly string[],
  { openRelays }: RestoreNeeds,
): Promise<EpochCheckpoint | null> {
  if (winningRekeyId === null) return null;
  const relays = openRelays(addresses);
  const found: NostrEvent[] = [];
  const take = (event: NostrEvent) => void (isRekeyCandidate(event, membership) && found.push(event));
  try {
    await attempt.step(relays.stored([{ ids: [winningRekeyId] }], take, attempt.signal));
  } finally {
    relays.close();
  }
  const [rekey] = found;
  if (!rekey) throw new Error(LOST);
  return { winningRekeyId, rekeyCreatedAt: rekey.created_at };
}

/** Gives the next secret, or why there is none. What the signer has opened once is kept until the board is here. */
async function open(
  attempt: Attempt,
  event: NostrEvent,
  { boardId, authority, roomId, keys: parent }: KnownEpoch,
  heldEpochs: readonly EpochKey[],
  { person, database, clock }: RestoreNeeds,
): Promise<Uint8Array | 'closed' | 'removed' | 'missing-copy'> {
  const id = rowId(person.pubkey, boardId);
  const readSecrets = (row: DeviceRow | undefined) =>
    (isRecord(row?.secrets) ? row.secrets : {}) as Readonly<Record<string, Uint8Array>>;
  const kept = await attempt.step(() => database.read(['device'], ({ device }) => device.get(id)));
  const known = readSecrets(kept)[event.id];
  if (known) return known;
  const { secretKey: deviceSecretKey } = await attempt.step(() => loadLocalIdentity(database, 'device'));
  try {
    const source = { authority, roomId };
    const rekey = { event, boardId, source, parent, heldEpochs, deviceSecretKey, person, now: nowSeconds(clock) };
    const opened = await attempt.step(openBoardRekey(rekey));
    if (opened.status !== 'opened') return opened.status;
    await attempt.step(() =>
      database.write(['device'], async ({ device }) => {
        const secrets = { ...readSecrets(await device.get(id)), [event.id]: opened.secret };
        await device.put({ id, boardId, person: person.pubkey, secrets });
      }),
    );
    return opened.secret;
  } finally {
    wipe(deviceSecretKey);
  }
}
