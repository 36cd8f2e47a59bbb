/*
 * Checks how a way is chosen for a request about a lost device, and how the request is then held
 * to it. The values at the top describe one asker, one lost device and one target, and the tests
 * vary them one at a time. Those that write start from a fresh memory turn, bind or prepare the
 * request there, and read the records and journals back. Some first write the journal as an older
 * program would have left it, to see what is moved over and what is refused.
 */
import { expect, test } from 'vitest';
import type { PersonaTransaction } from '../custody/types.ts';
import type { GroupMember } from '../engine/types.ts';
import { readMembershipJournal, withStorageJournal, writeMembershipJournal } from './membership-journal.ts';
import { recordRevocationObservations } from './observations.ts';
import { prepareStorageRequest } from './prepare-storage-request.ts';
import {
  ann,
  box,
  createMemoryTurn,
  id,
  kay,
  lostDevice,
  memberWith,
  node,
  otherDevice,
  permissionWith,
  T,
  WEEK,
} from './revocation-fixture.ts';
import type { RevocationObservation } from './standalone-state.ts';
import { bindingFor, type StorageTarget, selectStorageRevocationTarget } from './storage-binding.ts';
import {
  bindStorageRequest,
  checkStorageRequestDestination,
  type Rebind,
  readStorageRequestRecords,
  retainStorageAttempt,
} from './storage-requests.ts';

const asker = { persona: ann, device: otherDevice };
const own = memberWith({ leafId: id(6), own: true, device: otherDevice });
const lost = memberWith();
const permission = permissionWith();
const target: StorageTarget = { leaf: lost.leafId, expectedStorageKeeper: kay, box, permission };
const group = { session: id(41), members: [own, lost] };
/**
 * The operation taken from this binding is the one `prepareStorageRequest` gives for the same
 * asker, group and target, so the tests can use it to find records and observations.
 */
const binding = bindingFor(asker, group.session, lost, target);
const { operation } = binding;

// Each row gives the expected refusal, a change to the target and the roster. Time limits are
// exclusive: with the clock at T, a permission or a binding that ends at T is already refused. Two
// leaves marked as own are refused just as an own leaf that has lapsed is. The last row lists the
// lost device twice, on different leaves and home boxes.
test.each<[string, Partial<StorageTarget>, readonly GroupMember[]]>([
  ['Independently select', { expectedStorageKeeper: ann }, [own, lost]],
  ['The signed permission differs', { expectedStorageKeeper: id(7) }, [own, lost]],
  ['The signed permission differs', { permission: permissionWith({ device: lostDevice }) }, [own, lost]],
  ['outside its maximum lifetime', { permission: permissionWith({ expiration: String(T) }) }, [own, lost]],
  ['local leaf is missing', {}, [own, { ...own, leafId: id(8) }, lost]],
  ['local leaf is missing', {}, [{ ...own, bindingExpiresAt: T }, lost]],
  ['Select a current committed nonlocal device', { leaf: own.leafId }, [own, lost]],
  ['Select a current committed nonlocal device', {}, [own, { ...lost, identity: kay }]],
  ['conflicting native roster', {}, [own, lost, { ...lost, leafId: id(8), homeBox: id(9) }]],
])('no request is made where the choice does not fit: %s', (refusal, change, members) => {
  // The unchanged choice has to succeed first, so that each refusal can only come from the change
  // in its row.
  expect(selectStorageRevocationTarget(asker, [own, lost], target, T)).toBe(lost);
  expect(() => selectStorageRevocationTarget(asker, members, { ...target, ...change }, T)).toThrow(refusal);
});

const destination = {
  routeId: box.routeId,
  eventUrl: box.eventUrl,
  node,
  keeper: kay,
  permissionId: permission.id,
  transmittingDevice: otherDevice,
};

test('a request to the keeper of a home server goes the chosen way, or none', async () => {
  const { turn } = createMemoryTurn();
  // Before anything is bound the answer is false and no error, even without a destination: the
  // operation is then not a request of this kind.
  expect(await checkStorageRequestDestination(turn, operation, undefined)).toBe(false);
  await bindStorageRequest(turn, binding);
  expect(await checkStorageRequestDestination(turn, operation, destination)).toBe(true);
  // Once bound, having no private destination is refused just like a wrong route or another
  // permission.
  for (const other of [undefined, { ...destination, routeId: 'away' }, { ...destination, permissionId: id(7) }]) {
    await expect(checkStorageRequestDestination(turn, operation, other)).rejects.toThrow('No public fallback');
  }
});

test('a caller can choose another way only when they have seen the present one', async () => {
  const { turn } = createMemoryTurn();
  const prepare = (routeId: string, rebind?: Rebind) =>
    prepareStorageRequest(turn, asker, group, { ...target, box: { ...box, routeId } }, T, rebind);
  // Preparing the same way twice gives the same operation and no error, so a caller may repeat it.
  for (let times = 0; times < 2; times++) expect(await prepare('home')).toBe(operation);

  await expect(prepare('away')).rejects.toThrow('Explicitly review a replacement');
  // Both counts start at 0: no way has been given up yet, and no request has been made.
  const seen = { operation, bindingRevision: 0, requestRevision: 0 };
  await expect(prepare('away', { ...seen, requestRevision: 1 })).rejects.toThrow('Review the rebind again.');
  await prepare('away', seen);
  // The replacement has raised the binding revision from 0 to 1, so what was seen before no longer
  // fits and cannot be used a second time.
  await expect(prepare('home', seen)).rejects.toThrow('Review the rebind again.');

  const [record] = await readStorageRequestRecords(turn);
  // The revision equals the number of former ways. The one entry keeps the first binding, with the
  // observation as it stood when that way was given up.
  expect(record).toMatchObject({
    box: { routeId: 'away' },
    revision: 1,
    history: [{ binding, observation: { operation } }],
  });
});

/** Older programs noted all lost devices where requests may go to relays. */
async function noteAmongOthers(turn: PersonaTransaction, change: Partial<RevocationObservation>) {
  // A second device gives the journal an entry that has nothing to do with the request, which
  // shows later that only the matching one is moved.
  const another = memberWith({ leafId: id(8), device: kay });
  await recordRevocationObservations(turn, { sender: ann, keeper: kay, ...group, members: [lost, another] }, T);
  const journal = await readMembershipJournal(turn);
  const noted = journal.standalone?.observations ?? [];
  const observations = noted.map((each) => (each.operation === operation ? { ...each, ...change } : each));
  // Written with the plain turn, so the observations land in the ordinary journal and not in the
  // one kept apart for storage requests.
  await writeMembershipJournal(turn, { ...journal, standalone: { checkedAt: T, observations } });
  return observations;
}

/**
 * An observation whose first request was already made and confirmed over the given private way,
 * and not tried in public.
 */
const asked = (way: typeof destination): Partial<RevocationObservation> => ({
  publicAttempted: false,
  requestRevision: 1,
  attempt: { revision: 1, createdAt: T, expiration: T + WEEK, confirmed: true, private: way },
});

test.each<[string, Partial<RevocationObservation>]>([
  ['noted', {}],
  ['asked about', asked(destination)],
])('a lost device that an older program has %s goes the chosen way from then on, and no other', async (_, change) => {
  const { turn } = createMemoryTurn();
  const before = await noteAmongOthers(turn, change);
  // The time is nine seconds later on purpose: the observation has to arrive as it was noted at T,
  // not as a new one.
  expect(await prepareStorageRequest(turn, asker, group, target, T + 9)).toBe(operation);

  // The same turn is read twice, once as it is and once through the storage journal. Together the
  // two hold what was there before, with no entry in both.
  const [ordinary, isolated] = await Promise.all([turn, withStorageJournal(turn)].map(readMembershipJournal));
  expect(isolated?.standalone?.observations).toEqual(before.filter((each) => each.operation === operation));
  expect(ordinary?.standalone?.observations).toEqual(before.filter((each) => each.operation !== operation));
});

// In each row the old observation reaches beyond the chosen way: a second group, a home server
// other than the target's, or a request already made over another route.
test.each<[string, Partial<RevocationObservation>]>([
  ['was seen in another group as well', { sessions: [id(41), id(42)] }],
  ['lies on another home server', { boxes: [id(9)] }],
  ['was asked about on another way', asked({ ...destination, routeId: 'away' })],
])('no way is chosen for a lost device that %s', async (_, change) => {
  const { turn } = createMemoryTurn();
  const observations = await noteAmongOthers(turn, change);
  await expect(prepareStorageRequest(turn, asker, group, target, T)).rejects.toThrow('storage-outbox-recovery-fenced');
  // The refusal leaves the observations in the ordinary journal as they were.
  expect(await readMembershipJournal(turn)).toMatchObject({ standalone: { observations } });
});

test('a sent request is kept once, and may only become confirmed', async () => {
  const { turn } = createMemoryTurn();
  const attempt = { revision: 1, createdAt: T, expiration: T + WEEK, confirmed: false, private: destination };
  const sent: RevocationObservation = {
    operation,
    sender: ann,
    keeper: kay,
    device: lostDevice,
    sessions: [id(41)],
    boxes: [node],
    observedAt: T,
    requestRevision: 1,
    publicAttempted: false,
    attempt,
  };
  const confirmed = { ...sent, attempt: { ...attempt, confirmed: true } };
  // Nothing is bound yet, so the attempt is passed over without an error and no record is made.
  await retainStorageAttempt(turn, sent);
  expect(await readStorageRequestRecords(turn)).toEqual([]);

  await bindStorageRequest(turn, binding);
  // The unconfirmed copy comes again after the confirmed one, to show that a late repeat neither
  // undoes the confirmation nor adds a second attempt.
  for (const each of [sent, confirmed, sent]) await retainStorageAttempt(turn, each);
  expect((await readStorageRequestRecords(turn))[0]?.attempts).toEqual([confirmed]);
  // This is still request revision 1, but with other times, so it counts as a different request
  // under the same number.
  const other = { ...attempt, createdAt: T + 1, expiration: T + 1 + WEEK };
  await expect(retainStorageAttempt(turn, { ...sent, attempt: other })).rejects.toThrow('changed at the same revision');
});
