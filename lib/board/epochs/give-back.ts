import { runAttempt } from '../../flow/attempt.ts';
import { type Clock, nowSeconds } from '../../flow/clock.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import type { BoardPerson, BoardRelays, BoardSession, BoardTurn } from '../ports.ts';
import { endpointsAt, openHeldRecords } from '../record/installed-record.ts';
import type { RelayPace } from '../relays/budget.ts';
import { deliver, type Parcel } from '../relays/deliver.ts';
import type { EpochRow } from '../store/epoch-rows.ts';
import type { BoardRows } from '../store/rows.ts';
import type { Duty } from '../upkeep/duties.ts';
import { HELD_STORES, readHeldBoard } from './held-board.ts';

export type GiveBackNeeds = {
  readonly session: BoardSession;
  readonly person: BoardPerson;
  readonly clock: Clock;
  readonly relays: Pick<BoardRelays, 'publish' | 'storedAt'>;
  readonly pace: RelayPace;
};

const DAY_SECONDS = 24 * 60 * 60;
/**
 * How long the keys of ended epochs are given back to relays. A member who was away for longer needs a new link. The present one stays: without
 * the event that opened it, a board can't be restored on a new computer.
 */
const LASTING_SECONDS = 90 * DAY_SECONDS;

/** Relays give the events whole, so they are asked for a few at a time. */
const MOST_ASKED = 200;

/**
 * Relays lose events, and the keeper's computer may be gone: so each device looks once a day whether all that leads from epoch to epoch is still
 * there, and gives back what is not.
 */
export const createGiveBackDuty = (needs: GiveBackNeeds): Duty => ({
  name: 'give back',
  needs: ['online'],
  lane: 'relays',
  async run() {
    await giveBackHistory(needs);
    return { again: DAY_SECONDS * 1000 };
  },
});

/** Says whether each relay has answered. */
export async function giveBackHistory({ session, person, clock, relays, pace }: GiveBackNeeds): Promise<boolean> {
  const isWhole = await runAttempt(person, async (attempt) => {
    const { signal } = attempt;
    const read = async (turn: BoardTurn) => {
      const board = await readHeldBoard(turn, session, person.pubkey);
      return board ? readHistory(turn, board.epochs, nowSeconds(clock)) : { events: [], addresses: [] };
    };
    const { events, addresses } = await attempt.step(() =>
      session.turn([...HELD_STORES, 'keeper', 'keeperRekeys', 'signed'], read, { mayHaveEnded: true }),
    );
    if (events.length === 0) return true;
    const held = new Map(events.map(({ id }) => [id, [] as string[]]));
    const answering: string[] = [];
    const ids = [...held.keys()];
    for (const address of addresses) {
      const note = ({ id }: NostrEvent) => void held.get(id)?.push(address);
      let isAnswering = true;
      for (let from = 0; isAnswering && from < ids.length; from += MOST_ASKED) {
        const filter = { ids: ids.slice(from, from + MOST_ASKED) };
        const { eosed } = await attempt.step(relays.storedAt(address)([filter], note, signal));
        isAnswering = eosed.includes(address);
      }
      if (isAnswering) answering.push(address);
    }
    const parcels = events.map(({ id }): Parcel => ({ key: id, returnedBy: held.get(id) ?? [], canWait: true }));
    const byId = new Map(events.map((event) => [event.id, event]));
    const owner = {
      authorise: async (id: string) => ({ event: byId.get(id) as NostrEvent }),
      record: async () => {},
    };
    await attempt.step(deliver(parcels, answering, owner, { relays, clock, pace, signal }));
    return addresses.every((address) => answering.includes(address));
  });
  return isWhole === true;
}

/**
 * The first record of each epoch, and the key that led there. The record comes first: without it no device can go on. Behind them comes the
 * event that closed the board. Once that is no longer given back, nothing is: a board restored without it would seem to be open.
 */
async function readHistory({ rows }: BoardTurn, epochs: readonly EpochRow[], now: number) {
  const events: NostrEvent[] = [];
  let addresses: readonly string[] = [];
  for (const epoch of epochs) {
    const records = await rows.get('records', epoch.epoch);
    const opened = records ? [...openHeldRecords(records, epoch)] : [];
    const current = opened.find(({ event }) => event.id === records?.currentId);
    if (current) addresses = endpointsAt(current.body, 'relays', now);
    const isOver = epoch !== epochs.at(-1);
    if (isOver && now - (epoch.rekeyCreatedAt ?? 0) > LASTING_SECONDS) continue;
    const first = opened.find(({ event }) => event.id === records?.closingId)?.sent;
    const followed = (await rows.get('epochTransitions', epoch.epoch))?.winner;
    const own = (await rows.get('keeperRekeys', epoch.epoch))?.rekey;
    const rekey = [followed, own].find((event) => event?.id === epoch.winnerId);
    if (first) events.push(first);
    if (rekey) events.push(rekey);
  }
  const end = await rows.get('epochTransitions', (epochs.at(-1)?.epoch ?? 0) + 1);
  if (end?.outcome !== 'closed') {
    if (await rows.get('keeper')) events.push(...(await readNotes(rows, epochs.at(-1)?.epoch)));
    return { events, addresses };
  }
  const isLasting = now - end.rekeyCreatedAt <= LASTING_SECONDS;
  return { events: isLasting ? [...events, end.winner] : [], addresses };
}

/**
 * What each member has said last of their board. Nothing else tells of those who only read: another computer of the keeper's would leave them out
 * when it changes the key.
 */
const readNotes = async (rows: BoardRows, epoch: number | undefined): Promise<readonly NostrEvent[]> =>
  (await rows.all('signed')).flatMap((row) =>
    row.origin === 'remote' && row.epoch === epoch && row.note?.latest ? [row.event] : [],
  );
