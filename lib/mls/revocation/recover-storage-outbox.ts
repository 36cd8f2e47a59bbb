import type { PersonaTransaction } from '../custody/types.ts';
import { readMembershipJournal, withStorageJournal } from './membership-journal.ts';
import { storeRevocationState } from './observations.ts';
import { MOST_OBSERVATIONS, type RevocationObservation } from './standalone-state.ts';
import { leadsTo } from './storage-binding.ts';
import { readStorageRequestRecords, type StorageRequestRecord } from './storage-requests.ts';

/**
 * Takes a request to the keeper of a home server out of the journal of those that may go to relays, where older programs had it. Gives
 * false, and changes nothing, when it is not certain that the request belongs to the way that was chosen for it.
 */
export async function recoverStorageOutbox(turn: PersonaTransaction, operation: string): Promise<boolean> {
  const isOfThis = (each: { readonly operation: string }) => each.operation === operation;
  const record = (await readStorageRequestRecords(turn)).find(isOfThis);
  const journal = await readMembershipJournal(turn);
  const { standalone, requests } = journal;
  const misplaced = standalone?.observations.find(isOfThis);
  if (!record || !standalone || !misplaced) return !record || !requests.some(isOfThis);

  const storageTurn = withStorageJournal(turn);
  const storageJournal = await readMembershipJournal(storageTurn);
  const { checkedAt = 0, observations = [] } = storageJournal.standalone ?? {};
  const isKnown = observations.some(isOfThis);
  if (isKnown || !isCertain(misplaced, record) || observations.length >= MOST_OBSERVATIONS) return false;

  await storeRevocationState(storageTurn, storageJournal, {
    checkedAt: Math.max(checkedAt, standalone.checkedAt),
    observations: [...observations, misplaced].sort((one, other) => (one.operation < other.operation ? -1 : 1)),
  });
  const left = standalone.observations.filter((each) => !isOfThis(each));
  await storeRevocationState(turn, journal, { ...standalone, observations: left });
  return true;
}

/** The operation stands for sender, keeper and device. */
function isCertain({ sessions, boxes, attempt }: RevocationObservation, record: StorageRequestRecord): boolean {
  const { node, source, history } = record;
  const isOnePlace = String(boxes) === node && String(sessions) === source?.session;
  const destination = attempt?.private;
  const ways = [record, ...history.map(({ binding }) => binding)];
  return isOnePlace && (!destination || ways.some((way) => leadsTo(way, destination)));
}
