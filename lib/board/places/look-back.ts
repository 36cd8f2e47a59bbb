import { nowSeconds } from '../../flow/clock.ts';
import { BOARD_RECORD_KIND } from '../encoding/kinds.ts';
import { HELD_STORES, readHeldBoard } from '../epochs/held-board.ts';
import { type KeeperStream, readKeeperStream } from '../epochs/keeper-stream.ts';
import { endpointsAt, readCurrentRecord } from '../record/installed-record.ts';
import type { Duty } from '../upkeep/duties.ts';
import { type FollowNeeds, searchRelays } from './find-board.ts';

/** Relays that may hold news of a move of which this device has not heard. */
export type LookBack = {
  readonly stream: KeeperStream;
  /** Relays on which the board was in the epoch before, and to which no device listens now. */
  readonly relays: readonly string[];
  /** When the board left, in whole seconds. */
  readonly since: number;
};

type LookBackNeeds = Pick<FollowNeeds, 'session' | 'person' | 'clock' | 'openRelays'> & {
  /** There is a record that this device may have to follow. */
  found(): void;
};

const DAY_SECONDS = 24 * 60 * 60;
const LOOK_BACK_SECONDS = 7 * DAY_SECONDS;
const FIRST_DAY_AGAIN_MS = 60_000;
const LATER_AGAIN_MS = 3_600_000;

/**
 * The first record of an epoch is signed before its key goes out. When the board moves in between, that record leads to the relays before the
 * move, and the one that takes the move along may come later than this device.
 */
export const createLookBackDuty = (needs: LookBackNeeds): Duty => ({
  name: 'look back',
  needs: ['online'],
  // relays that have closed down take long to answer, and no other duty is to wait for them
  lane: 'snapshot',
  async run(signal) {
    const place = await inspectLookBack(needs);
    if (!place) return { again: LATER_AGAIN_MS };
    if (await lookBackForBridge({ ...needs, signal }, place)) needs.found();
    const isFirstDay = nowSeconds(needs.clock) - place.since <= DAY_SECONDS;
    return { again: isFirstDay ? FIRST_DAY_AGAIN_MS : LATER_AGAIN_MS };
  },
});

/** Null when there is nothing to look for: the board has not moved, has moved on since, or that was long ago. */
export const inspectLookBack = ({
  session,
  person,
  clock,
}: Pick<FollowNeeds, 'session' | 'person' | 'clock'>): Promise<LookBack | null> =>
  session.turn(HELD_STORES, async (turn) => {
    const { rows } = turn;
    const held = await readHeldBoard(turn, session, person.pubkey);
    const [before, present] = held?.epochs.slice(-2) ?? [];
    if (!held?.board.joinPhase || !before || !present) return null;
    const entry = await rows.get('epochTransitions', present.epoch);
    const now = nowSeconds(clock);
    if (entry?.phase !== 'entered' || now - entry.observedAt > LOOK_BACK_SECONDS) return null;

    const [left, own] = [await rows.get('records', before.epoch), await rows.get('records', present.epoch)];
    const last = left && readCurrentRecord(left, before);
    const first = own && readCurrentRecord(own, present);
    if (!last || !first || own.closingId !== own.currentId) return null;
    const heard = endpointsAt(first.body, 'relays', now);
    const relays = endpointsAt(last.body, 'relays', now).filter((relay) => !heard.includes(relay));
    const stream = await readKeeperStream(turn);
    return stream && relays.length > 0 ? { stream, relays, since: entry.observedAt } : null;
  });

/** Gives whether there is one. */
export async function lookBackForBridge(needs: FollowNeeds, { stream, relays }: LookBack): Promise<boolean> {
  const filters = stream.filters.filter(({ kinds }) => kinds?.includes(BOARD_RECORD_KIND));
  const { count } = await searchRelays(needs, relays, { ...stream, filters });
  return count > 0;
}
