import type { Attempt } from '../../flow/attempt.ts';
import type { Lock } from '../../flow/lock.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import { canonicalJson } from '../encoding/canonical-json.ts';
import type { NewestManifest } from '../relays/stash-manifest.ts';
import { type BoardList, EMPTY_BOARD_LIST, mergeBoardLists, type SavedBoard } from './board-list.ts';
import { readStashJournal, type StashJournal, writeStashJournal } from './journal.ts';
import { type ManifestNeeds, publishManifest, readManifest, signManifest } from './publish-manifest.ts';
import type { StoredList } from './sealed-item.ts';

type SyncNeeds = ManifestNeeds & {
  readonly lock: Lock;
  readonly stored: StoredList;
};

export type SavedList = { readonly boards: BoardList; readonly manifest: NostrEvent };

/** Other devices of the person may write at the same time. */
const MOST_PUBLICATIONS = 3;
const QUICK_SIGNING_MS = 1_000;

/** Adds what this device knows to the person's saved list, and gives the whole as it was read back from relays and file servers. */
export function syncBoardListThroughRecovery(attempt: Attempt, needs: SyncNeeds, own: BoardList): Promise<SavedList> {
  return attempt.step(() => needs.lock(`plosket-recovery:${needs.person.pubkey}`, () => sync(attempt, needs, own)));
}

async function sync(attempt: Attempt, needs: SyncNeeds, own: BoardList): Promise<SavedList> {
  const { database, person, stored } = needs;
  for (let publications = 0; ; publications++) {
    const journal = await attempt.step(() => readStashJournal(database, person.pubkey));
    const newest = await readManifest(attempt, needs, journal, 'change');
    const published = await readPublished(attempt, stored, newest, journal);
    const boards = gather(published ?? EMPTY_BOARD_LIST, journal.list, own);
    const keep = (changes: Pick<StashJournal, 'observed' | 'pending'>) =>
      attempt.step(() => writeStashJournal(database, person.pubkey, journal, { ...changes, list: boards }));

    if (newest.event && published && canonicalJson(published) === canonicalJson(boards)) {
      await keep({ observed: newest.event, pending: null });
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
    const sent = publishManifest(needs, pending, newest.sources.eosed, attempt.signal);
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
): Promise<BoardList | null> {
  const isKnown = event !== null && [observed?.id, pending?.id].includes(event.id);
  return attempt.step(async () => {
    if (!doc) return null;
    try {
      return (await stored.read(attempt, doc)).list;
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
