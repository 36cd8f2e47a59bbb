import type { Clock } from '../../flow/clock.ts';
import type { Lock } from '../../flow/lock.ts';
import type { BoardPerson, BoardRelays } from '../ports.ts';
import type { KnownBoard } from '../relays/board-relays.ts';
import type { PlosketDatabase } from '../store/open-database.ts';

/** For making a board and for entering one. */
export type FirstBoardNeeds = {
  readonly person: BoardPerson;
  readonly database: PlosketDatabase;
  readonly clock: Clock;
  readonly lock: Lock;
  openRelays(addresses: readonly string[], board?: KnownBoard): BoardRelays;
};
