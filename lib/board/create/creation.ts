import { wipe } from '../../crypto/bytes.ts';
import type { Attempt } from '../../flow/attempt.ts';
import type { Clock } from '../../flow/clock.ts';
import type { Lock } from '../../flow/lock.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import { isAhead } from '../encoding/clock-skew.ts';
import { authoriseDevice } from '../keys/authorise-device.ts';
import { loadLocalIdentity } from '../keys/local-identity.ts';
import type { BoardPerson, BoardRelays, BoardSession, BoardTurn } from '../ports.ts';
import type { KnownBoard } from '../relays/board-relays.ts';
import type { RelayPace } from '../relays/budget.ts';
import { type Deliveries, deliveryOf, NOTHING_SENT } from '../relays/deliveries.ts';
import type { SavedBoard } from '../saved-list/board-list.ts';
import type { RecoveryAccess } from '../saved-list/recovery-access.ts';
import { readSignedBytes } from '../send/sign-update.ts';
import { WriterFenceError } from '../session/errors.ts';
import type { DocUpdateRow } from '../store/document-rows.ts';
import type { KeeperRow } from '../store/keeper-rows.ts';
import type { PlosketDatabase } from '../store/open-database.ts';
import type { BoardRows } from '../store/rows.ts';
import type { StoreName } from '../store/schema.ts';
import type { CreationPhase } from '../view.ts';

/** A board on its way from the device on which it was made to its relays. */
export type Creation = {
  readonly phase: CreationPhase;
  readonly keeper: KeeperRow;
  readonly link: string;
  readonly savedBoard: SavedBoard;
  readonly relays: readonly string[];
  /** What relays need, in this order: the welcome, the record, and the parts of the first edit once they are signed. */
  readonly events: readonly { readonly key: string; readonly event: NostrEvent }[];
  readonly seed: OwnSeed;
  readonly sent: Deliveries;
};

type OwnSeed = Extract<DocUpdateRow, { readonly origin: 'local' }>;

/** What is missing before the board can be shared. */
export type CreationStep = 'date' | 'wait' | 'save' | 'sign' | 'send' | 'none';

export type ShareNeeds = {
  readonly session: BoardSession;
  readonly person: BoardPerson;
  readonly database: PlosketDatabase;
  readonly clock: Clock;
  readonly lock: Lock;
  readonly fetch: typeof fetch;
  readonly pace: RelayPace;
  /** The person's saved list: without it, the board would be lost with this device. */
  readonly recovery: Pick<RecoveryAccess, 'sync'>;
  /** The relay that the person has chosen in place of the board's own, as long as no other device knows of the board. */
  readonly chosenRelay?: string | undefined;
  openRelays(addresses: readonly string[], board?: KnownBoard): BoardRelays;
};

export const SHARE_STORES = [
  'boards',
  'certs',
  'clients',
  'docUpdates',
  'epochs',
  'keeper',
  'outbox',
  'records',
  'relays',
  'signed',
] as const satisfies readonly StoreName[];

/** `isListed`: the person's saved list names the board, or may do so any moment. */
export function nextStep(
  { phase, savedBoard, events }: Pick<Creation, 'phase' | 'savedBoard' | 'events'>,
  { now, isListed }: { readonly now: number; readonly isListed: boolean },
): CreationStep {
  if (phase === 'ready') return 'none';
  // the clock was ahead when the board was made, and other devices would refuse it
  if (isAhead(savedBoard.created, now)) return phase === 'stash-pending' && !isListed ? 'date' : 'wait';
  if (phase === 'stash-pending') return 'save';
  const [, , ...edit] = events;
  return edit.length === 0 || edit.some(({ event }) => isAhead(event.created_at, now)) ? 'sign' : 'send';
}

/** Throws unless the person has made the board on this device. */
export async function readCreation({ rows }: BoardTurn, person: string, device: string): Promise<Creation> {
  const board = await rows.get('boards');
  const keeper = await rows.get('keeper');
  const creation = keeper?.creation;
  const isOwn = board?.creator === person && board.device === device && board.creationPhase === creation?.phase;
  const seed = await rows.get('docUpdates', 1);
  if (!isOwn || !keeper || !creation) throw new WriterFenceError();
  const { phase, invitationLink: link, welcomeEvent, recordEvent } = creation;
  const savedBoard = creation.savedBoard as SavedBoard;
  const events = [
    { key: 'welcome', event: welcomeEvent },
    { key: 'record', event: recordEvent },
  ];
  const own = seed?.origin === 'local' ? seed : null;
  for (const [index, eventId] of (own?.publications?.at(-1)?.eventIds ?? []).entries()) {
    const row = await rows.get('signed', eventId);
    const event = row?.origin === 'local' ? readSignedBytes(row.bytes) : null;
    if (!event) throw new Error('The first edit of the board is not on this device any more');
    events.push({ key: `edit/${index}`, event });
  }
  if (phase !== 'ready' && !own) throw new Error('The first edit of the board is not on this device any more');
  return {
    phase,
    keeper,
    link,
    savedBoard,
    relays: savedBoard.relays ?? [],
    events,
    seed: own as OwnSeed,
    sent: (creation.sent as Deliveries | undefined) ?? NOTHING_SENT,
  };
}

/** Relays that hold all of these. */
export const holdersOf = ({ relays, events, sent }: Creation, keys = events.map(({ key }) => key)): readonly string[] =>
  relays.filter((relay) => keys.every((key) => deliveryOf(sent, key).returnedBy.includes(relay)));

export async function goOn(rows: BoardRows, phase: CreationPhase): Promise<void> {
  const [board, keeper] = [await rows.get('boards'), await rows.get('keeper')];
  if (!board || !keeper?.creation) throw new WriterFenceError();
  await rows.put('boards', { ...board, creationPhase: phase, localOnly: phase !== 'ready' });
  await rows.put('keeper', { ...keeper, creation: { ...keeper.creation, phase } });
}

type DeviceSigner = { readonly credential: NostrEvent; readonly deviceSecretKey: Uint8Array };

export async function withDeviceKey(
  attempt: Attempt,
  needs: ShareNeeds,
  work: (signer: DeviceSigner) => Promise<void>,
): Promise<void> {
  const { credential } = await authoriseDevice(attempt, needs);
  const { secretKey: deviceSecretKey } = await attempt.step(() => loadLocalIdentity(needs.database, 'device'));
  try {
    await work({ credential, deviceSecretKey });
  } finally {
    wipe(deviceSecretKey);
  }
}
