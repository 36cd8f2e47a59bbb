import { type Clock, nowSeconds } from '../../flow/clock.ts';
import type { BoardSession, BoardTurn } from '../ports.ts';
import { readCurrentRecord } from '../record/installed-record.ts';
import { isPersonsBoard, isShared } from '../session/installation.ts';
import type { StoreName } from '../store/schema.ts';
import { readRecords } from './reach.ts';

/** Where a board keeps its files. */
export type FileServers = {
  readonly current: readonly string[];
  /** The board has left them, and still reads there for a while. */
  readonly grace: readonly string[];
  /** All that its records have ever named, as far as this device has these. No other is asked for a file. */
  readonly held: readonly string[];
};

export type AttachmentReadiness = {
  /** Others are to see the board, so its files need a place. */
  readonly isShared: boolean;
  readonly isKeeper: boolean;
  /** The board sends nothing for now. */
  readonly isHeld: boolean;
  readonly servers: FileServers;
};

type ReadinessNeeds = { readonly session: BoardSession; readonly person: string; readonly clock: Clock };

const STORES = ['boards', 'epochs', 'records'] as const satisfies readonly StoreName[];

const NOWHERE: FileServers = { current: [], grace: [], held: [] };

/** Tells whether files can be attached and read. Files of an ended board can still be read. */
export function inspectAttachmentReadiness(needs: ReadinessNeeds): Promise<AttachmentReadiness> {
  const { session, person, clock } = needs;
  const inspect = async (turn: BoardTurn): Promise<AttachmentReadiness> => {
    const { writerHold, repairPending, epochEntry, closeRequested, closingBoard } = turn.counters;
    const board = await turn.rows.get('boards');
    const isOwn = board !== undefined && isShared(board) && isPersonsBoard(board, person, session.device);
    return {
      isShared: isOwn && !board.ended,
      isKeeper: isOwn && !board.joinPhase,
      isHeld: [writerHold, repairPending, epochEntry, closeRequested, closingBoard].some(Boolean),
      servers: isOwn ? await readServers(turn, nowSeconds(clock)) : NOWHERE,
    };
  };
  return session.turn(STORES, inspect, { mayHaveEnded: true });
}

async function readServers(turn: BoardTurn, now: number): Promise<FileServers> {
  const { rows, counters } = turn;
  const epoch = await rows.get('epochs', counters.currentEpoch);
  const records = await rows.get('records', counters.currentEpoch);
  const current = epoch && records && readCurrentRecord(records, epoch)?.body;
  if (!current) throw new Error('Current board record is unavailable');
  const named = (await readRecords(turn)).flatMap(({ body }) => [...body.servers, ...(body.grace?.servers ?? [])]);
  const isGrace = current.grace !== null && now < current.grace.until;
  return { current: current.servers, grace: isGrace ? current.grace.servers : [], held: [...new Set(named)] };
}

/**
 * The servers to ask for a file, one after the other. A server that is neither in the file's reference nor in use any more comes last: it
 * may have got a copy after the file was attached.
 */
export function downloadServers(attached: readonly string[], { current, grace, held }: FileServers): readonly string[] {
  const known = new Set([...attached, ...current, ...grace, ...held]);
  const servers = [...known].filter((server) => server.startsWith('https:') && held.includes(server));
  return servers.toSorted((a, b) => Number(current.includes(b)) - Number(current.includes(a)));
}
