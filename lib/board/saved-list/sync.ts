import type { Attempt } from '../../flow/attempt.ts';
import { pause } from '../../flow/clock.ts';
import type { Lock } from '../../flow/lock.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import { canonicalJson } from '../encoding/canonical-json.ts';
import { type NewestManifest, SilentRelayError } from '../relays/stash-manifest.ts';
import { type BoardList, EMPTY_BOARD_LIST, mergeBoardLists, type SavedBoard } from './board-list.ts';
import {
  readStashJournal,
  type SealedList,
  type StashJournal,
  StashJournalChangedError,
  writeSealedList,
  writeStashJournal,
} from './journal.ts';
import {
  giveBackManifest,
  type ManifestNeeds,
  publishManifest,
  readManifest,
  signManifest,
} from './publish-manifest.ts';
import type { StoredList } from './sealed-item.ts';

type SyncNeeds = ManifestNeeds & {
  readonly lock: Lock;
  readonly stored: StoredList;
};

export type SavedList = { readonly boards: BoardList; readonly manifest: NostrEvent };

/** Is told that a relay does not answer. The list is saved without it a little later. */
export type HearOfSilence = () => void;

/** Other devices of the person may write at the same time. */
const MOST_PUBLICATIONS = 3;
const QUICK_SIGNING_MS = 1_000;
const AGAIN_MS = 5_000;
/** By then each silent relay has stopped counting, unless it comes and goes. */
const PATIENCE_MS = 180_000;

/**
 * Adds what this device knows to the person's saved list, and gives the whole as it was read back from relays and file servers. Tries again
 * until the relays that do not answer no longer count.
 */
export async function syncBoardListThroughRecovery(
  attempt: Attempt,
  needs: SyncNeeds,
  own: BoardList,
  hearOfSilence: HearOfSilence = () => {},
): Promise<SavedList> {
  const { lock, person, clock } = needs;
  const until = clock.steadyMs() + PATIENCE_MS;
  for (;;) {
    try {
      return await attempt.step(() => lock(`plosket-recovery:${person.pubkey}`, () => sync(attempt, needs, own)));
    } catch (error) {
      const isPassing = error instanceof SilentRelayError || error instanceof StashJournalChangedError;
      if (!isPassing || clock.steadyMs() >= until) throw error;
      if (error instanceof SilentRelayError) hearOfSilence();
    }
    await attempt.step(pause(clock, AGAIN_MS));
  }
}

async function sync(attempt: Attempt, needs: SyncNeeds, own: BoardList): Promise<SavedList> {
  const { database, person, stored, older } = needs;
  const readJournal = () => attempt.step(() => readStashJournal(database, person.pubkey));
  for (let publications = 0; ; publications++) {
    const newest = await readManifest(attempt, needs, await readJournal(), 'change');
    const replaceable = await older.keep(attempt, newest, newest.event);
    const journal = await readJournal();
    const published = await readPublished(attempt, stored, newest, journal);
    const boards = gather(published?.list ?? EMPTY_BOARD_LIST, journal.list, own);
    const keep = (changes: Pick<StashJournal, 'observed' | 'pending'>) =>
      attempt.step(() => writeStashJournal(database, person.pubkey, journal, { ...changes, list: boards }));

    if (newest.event && published && canonicalJson(published.list) === canonicalJson(boards)) {
      await keep({ observed: newest.event, pending: null });
      await attempt.step(() => writeSealedList(database, person.pubkey, published.sealed));
      // the list is saved already, and a relay that does not take it must not keep the person waiting
      void giveBackManifest(attempt, needs, newest, replaceable).catch((error) => {
        if (person.current()) console.warn('boards: a relay keeps an older list:', error);
      });
      return { boards, manifest: newest.event };
    }
    if (publications === MOST_PUBLICATIONS) {
      throw new Error('Recovery remains pending after three publication attempts');
    }
    const said = await stored.write(attempt, boards, newest.doc?.wrappedVaultKey ?? null);
    const askedAt = needs.clock.steadyMs();
    const pending = await signManifest(attempt, needs, said, newest.event);
    // while the person looked for their phone, another device may have saved a board that this list lacks
    const mayBeOld = needs.clock.steadyMs() - askedAt > QUICK_SIGNING_MS;
    const latest = mayBeOld ? await readManifest(attempt, needs, journal, 'change') : newest;
    if (latest.event?.id !== newest.event?.id) continue;
    // whatever happens from here on, the next start goes on with it
    await keep({ observed: newest.event, pending });
    const sent = publishManifest(needs, pending, replaceable, attempt.signal);
    // another device may have been quicker: reading the manifest back tells, and sends it once more if it has not arrived
    await attempt.step(sent.catch((error) => console.warn('boards: no relay has taken the saved list yet:', error)));
  }
}

/** Null when it has to be written anew: there is none yet, or no server gives it and this device knows it by heart. */
function readPublished(
  attempt: Attempt,
  stored: StoredList,
  { event, doc }: NewestManifest,
  { observed, pending }: StashJournal,
): Promise<{ readonly list: BoardList; readonly sealed: SealedList } | null> {
  const isKnown = event !== null && [observed?.id, pending?.id].includes(event.id);
  return attempt.step(async () => {
    if (!doc) return null;
    try {
      const { list, sealed } = await stored.read(attempt, doc);
      return list && sealed && { list, sealed };
    } catch (error) {
      if (isKnown) return null;
      throw error;
    }
  });
}

/** What was published comes first, but for the names that this device gives to devices now. */
function gather(published: BoardList, known: BoardList, own: BoardList): BoardList {
  const merged = mergeBoardLists(mergeBoardLists(published, known), own);
  const all: BoardList = { ...merged, boards: merged.boards.map((board) => withPlaces(board, own)) };
  return own.labels.reduce((list, label) => mergeBoardLists(list, EMPTY_BOARD_LIST, { label }), all);
}

/** A board can move within an epoch, and is saved again for that alone. */
function withPlaces(board: SavedBoard, { boards }: BoardList): SavedBoard {
  const { boardId, winningRekeyId, membership } = board;
  const own = boards.find((each) => each.boardId === boardId && each.winningRekeyId === winningRekeyId);
  const isSameEpoch = own?.membership.current.epoch === membership.current.epoch;
  return isSameEpoch && own.relays ? { ...board, relays: own.relays } : board;
}
