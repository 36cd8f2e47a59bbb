import { devicePrefix } from '../encoding/client-ids.ts';
import type { BoardSession } from '../ports.ts';
import type { BoardRecordBody } from '../record/check-record.ts';
import { readCurrentRecord } from '../record/installed-record.ts';
import { isPersonsBoard, isShared } from '../session/installation.ts';
import type { RegistryRow } from '../store/keeper-rows.ts';
import type { BoardRows } from '../store/rows.ts';
import type { StoreName } from '../store/schema.ts';
import type { KeeperRecovery } from './just-removed.ts';

/** The people on a board. Dates are whole seconds. */
export type BoardPeople = {
  /** The person who keeps it. */
  readonly keeper: string;
  readonly isKeeper: boolean;
  readonly epoch: number;
  readonly relays: readonly string[];
  /** "link": everyone with the link joins. "approve": the keeper lets people in. */
  readonly mode: BoardRecordBody['mode'];
  /** First the one who asks, then the keeper, and then as they came. */
  readonly people: readonly PersonOnBoard[];
  /**
   * Whether others may be there of whom this device cannot know: it has taken up the board from the keeper's list, and relays forget what
   * members sent before. The next change of key leaves those people out.
   */
  readonly mayLackPeople: boolean;
};

export type PersonOnBoard = {
  readonly person: string;
  readonly isYou: boolean;
  readonly isKeeper: boolean;
  /** The keeper has written them down. Others came by the link since then. */
  readonly isListed: boolean;
  /** Whether one of the person's devices has gone on into this epoch. */
  readonly isCarried: boolean;
  readonly since: number | null;
  readonly lastSeen: number | null;
  /** How many are known. */
  readonly devices: number;
};

type KnownDevice = Pick<RegistryRow, 'participant' | 'device' | 'latestSubKeyEpoch' | 'firstReceived' | 'lastSeen'>;

const PEOPLE_STORES = ['boards', 'epochs', 'keeper', 'records', 'registry'] as const satisfies readonly StoreName[];

export const inspectBoardPeople = (session: BoardSession, person: string): Promise<BoardPeople> =>
  session.turn(PEOPLE_STORES, async ({ rows }) => {
    const { device } = session;
    const record = await readOwnRecord(rows, session, person);
    if (!record) throw new Error('Board people are read only by this board’s own person and device');
    const recovery = (await rows.get('keeper'))?.recovery as KeeperRecovery | undefined;
    return buildBoardPeople(record, await rows.all('registry'), { person, device, restoredEpoch: recovery?.epoch });
  });

export function buildBoardPeople(
  { e: epoch, keeper, members, relays, keep, mode }: BoardRecordBody,
  known: readonly KnownDevice[],
  own: { readonly person: string; readonly device: string; readonly restoredEpoch?: number | undefined },
): BoardPeople {
  const heard = known.filter(({ latestSubKeyEpoch }) => latestSubKeyEpoch === epoch);
  const names = [own.person, ...members.map(({ p }) => p), ...heard.map(({ participant }) => participant)];
  const people = [...new Set(names)].map((person): PersonOnBoard => {
    const rows = heard.filter(({ participant }) => participant === person);
    const listed = members.find(({ p }) => p === person);
    const devices = new Set([...rows.map(({ device }) => device), ...(person === own.person ? [own.device] : [])]);
    const first = rows.length > 0 ? Math.min(...rows.map(({ firstReceived }) => firstReceived)) : null;
    return {
      person,
      isYou: person === own.person,
      isKeeper: person === keeper,
      isListed: listed !== undefined,
      isCarried: known.some(({ participant, device }) => participant === person && keep.includes(devicePrefix(device))),
      since: listed?.since ?? first,
      lastSeen: rows.length > 0 ? Math.max(...rows.map(({ lastSeen }) => lastSeen)) : null,
      // every member has at least one device
      devices: Math.max(1, devices.size),
    };
  });
  return {
    keeper,
    isKeeper: own.person === keeper,
    epoch,
    relays,
    mode,
    people: people.toSorted(comparePeople),
    // those whom the keeper has let in stand in the record
    mayLackPeople: mode === 'link' && own.restoredEpoch === epoch,
  };
}

/** How many changes of this device no relay of the board takes. */
export const countRefusedChanges = (session: BoardSession, person: string): Promise<number> =>
  session.turn([...PEOPLE_STORES, 'batches', 'outbox'], async ({ rows, counters }) => {
    const record = await readOwnRecord(rows, session, person);
    if (!record) return 0;
    const refused = (await rows.all('batches')).filter(
      ({ epoch, closed, refusedBy = [] }) =>
        epoch === counters.currentEpoch && !closed && record.relays.every((relay) => refusedBy.includes(relay)),
    );
    const ids = new Set(refused.map(({ batchId }) => batchId));
    return (await rows.outbox.all()).filter(({ batchId }) => batchId !== null && ids.has(batchId)).length;
  });

async function readOwnRecord(
  rows: BoardRows,
  { device }: Pick<BoardSession, 'device'>,
  person: string,
): Promise<BoardRecordBody | null> {
  const board = await rows.get('boards');
  if (!board || !isShared(board) || !isPersonsBoard(board, person, device)) return null;
  const epoch = (await rows.all('epochs')).at(-1);
  const records = epoch && (await rows.get('records', epoch.epoch));
  const record = records && readCurrentRecord(records, epoch);
  if (!record) throw new Error('Board people need an installed record');
  return record.body;
}

function comparePeople(a: PersonOnBoard, b: PersonOnBoard): number {
  const rank = ({ isYou, isKeeper }: PersonOnBoard) => (isYou ? 0 : isKeeper ? 1 : 2);
  const since = (each: PersonOnBoard) => each.since ?? Number.MAX_SAFE_INTEGER;
  return rank(a) - rank(b) || since(a) - since(b) || (a.person < b.person ? -1 : 1);
}
