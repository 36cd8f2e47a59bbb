/*
 * Tests how a board keeps offers of a card to agents, keeps decisions about them, and applies
 * approved results to the card. Each test opens a board of its own through `openBoard`, so no rows
 * or cards pass from one test to another. The helpers `card` and `offer` read the board anew at
 * each call. A value taken before an edit therefore stands for what the person saw earlier, and
 * several tests rely on that to provoke a refusal.
 */
import { expect, test } from 'vitest';
import { createMemberDevice } from '../session/session-fixture.ts';
import type { CardSnapshot } from '../view.ts';
import { binding, decision, offerOf } from './agents-fixture.ts';
import { applyReviewedAgentResult } from './apply-result.ts';
import { associationKey } from './disclosure.ts';
import { MOST_ASSOCIATIONS, retainReviewedAgentAction, retainReviewedCardOffer } from './retain.ts';

/**
 * The plain case: the review still holds and no assignment is over. Tests replace one of the two
 * answers to get a refusal or to make room.
 */
const REVIEW = { holds: () => true, isOver: () => false };

/** A person's board with one card on it. */
async function openBoard() {
  const device = await createMemberDevice();
  const session = await device.open();
  const { id: status = '' } = await session.dispatch({ type: 'addColumn', name: 'To do' });
  const { id: done = '' } = await session.dispatch({ type: 'addColumn', name: 'Done' });
  await session.dispatch({ type: 'createRecord', input: { status, title: 'Sow the beans' } });
  const { clock, member } = device;
  const actor = { person: member.person, device: device.device, boardId: session.boardId };
  const card = () => session.snapshot().records[0] as CardSnapshot;
  return { device, session, clock, actor, card, done, at: { session, clock }, offer: () => offerOf(card(), actor) };
}

test('an offer is kept once, and only for the card that was reviewed', async () => {
  const { session, at, offer, card } = await openBoard();
  const first = offer();
  expect(await retainReviewedCardOffer(at, first, REVIEW)).toEqual(first);
  // A repeated try returns what was kept first, so another phase neither counts as different
  // content nor replaces the kept offer.
  expect(await retainReviewedCardOffer(at, { ...first, phase: 'published' }, REVIEW)).toEqual(first);
  // Each call of `offer` makes a different one, so this is other content under an id that is
  // taken.
  const other = { ...offer(), id: first.id };
  await expect(retainReviewedCardOffer(at, other, REVIEW)).rejects.toThrow('already names different content');
  const late = { holds: () => false, isOver: () => false };
  await expect(retainReviewedCardOffer(at, offer(), late)).rejects.toThrow('board access changed');

  // Made before the title changes, so it describes a card that is no longer the present one.
  const old = offer();
  await session.dispatch({ type: 'updateRecordFields', id: card().id, patch: { title: 'Sow the peas' } });
  await expect(retainReviewedCardOffer(at, old, REVIEW)).rejects.toThrow('Review its disclosure again');
});

test('a decision belongs to an offer', async () => {
  const { at, offer } = await openBoard();
  const known = await retainReviewedCardOffer(at, offer(), REVIEW);
  const answer = decision(known, { op: 'answer', text: 'Two rows' });
  expect(await retainReviewedAgentAction(at, answer, REVIEW)).toEqual(answer);
  const changed = { ...answer, operation: { op: 'answer', text: 'Three' } } as const;
  await expect(retainReviewedAgentAction(at, changed, REVIEW)).rejects.toThrow('already names different content');
  // This offer was never kept, so the decision has nothing to belong to.
  const alone = decision(offer(), { op: 'answer', text: 'Two rows' });
  await expect(retainReviewedAgentAction(at, alone, REVIEW)).rejects.toThrow('The card disclosure is missing');
  const elsewhere = { ...answer, room: 'f'.repeat(64) };
  await expect(retainReviewedAgentAction(at, elsewhere, REVIEW)).rejects.toThrow('does not match the disclosure');
});

test('finished offers give way when a board has seen many, oldest first', async () => {
  const { device, at, offer } = await openBoard();
  const [old, running, newer] = [offer(), offer(), offer()];
  // With the three named offers and the action row below, this makes MOST_ASSOCIATIONS - 4 + 3 + 1
  // rows, which is exactly the limit.
  const others = Array.from({ length: MOST_ASSOCIATIONS - 4 }, offer);
  await device.rows(async (rows) => {
    // The position serves as the date: `old` gets 0, `newer` 1 and `running` 2. `running` is thus
    // older than all the others, and only `isOver` keeps it from giving way.
    for (const [savedAt, each] of [old, newer, running, ...others].entries())
      await rows.device.put({ id: associationKey(each), offer: each, savedAt });
    await rows.device.put({ id: `${associationKey(old)}:action:1`, action: {} });
  });
  const isOver = (assignment: string) => [old, newer].some(({ assignmentId }) => assignmentId === assignment);
  const kept = async () =>
    device.rows(({ device: rows }) => Promise.all([old, newer, running].map((each) => rows.get(associationKey(each)))));
  // The store is full, so `old` goes together with its action. That frees two rows and the new
  // offer takes one.
  await retainReviewedCardOffer(at, offer(), { ...REVIEW, isOver });
  expect((await kept()).map(Boolean)).toEqual([false, true, true]);
  // This offer takes the row that is still free, and the one after it pushes out `newer`.
  await retainReviewedCardOffer(at, offer(), { ...REVIEW, isOver });
  await retainReviewedCardOffer(at, offer(), { ...REVIEW, isOver });
  expect((await kept()).map(Boolean)).toEqual([false, false, true]);
  // The store is full again and no finished offer is left, so the new one is refused instead of
  // pushing out running work.
  await expect(retainReviewedCardOffer(at, offer(), { ...REVIEW, isOver })).rejects.toThrow('assignment limit');
});

test('an approved result comes onto the card once, as one edit', async () => {
  const { session, at, offer, card, done, clock } = await openBoard();
  const before = card();
  // The title is the one the card has already; the date, the column and the comment are new.
  const change = { title: before.title, dueDate: '2026-05-01', status: done, comment: 'Two rows are enough.' };
  const approved = binding(offer(), before, change, clock.nowMs());
  const receipt = await applyReviewedAgentResult(at, approved, () => true);
  expect(card()).toMatchObject({ title: before.title, dueDate: '2026-05-01', status: done, comments: [{}] });
  expect(card().activity).toMatchObject([{ text: 'applied agent result 090909090909 after review' }]);
  const after = session.snapshot();
  // The check now says no, yet the repeated try gets the first receipt, and the board stays as it
  // was. A try whose answer was lost can therefore be made again.
  expect(await applyReviewedAgentResult(at, approved, () => false)).toEqual(receipt);
  expect(session.snapshot()).toEqual(after);
  // The approval is the same but for its change, so it must not pass for a repeated try.
  const other = { ...approved, change: { title: 'Peas' } };
  await expect(applyReviewedAgentResult(at, other, () => true)).rejects.toThrow('reused for different changes');
  // One undo takes back the date, the column and the comment together, which shows that they were
  // a single edit.
  await session.dispatch({ type: 'undo' });
  expect(card()).toMatchObject({ dueDate: null, status: before.status, comments: [] });

  // The card has this title already, so there is nothing to write: the receipt has no `docSeq`,
  // and the activity gets no further entry.
  const same = binding(offer(), card(), { title: before.title }, clock.nowMs());
  expect(await applyReviewedAgentResult(at, same, () => true)).toMatchObject({ docSeq: null });
  expect(card().activity).toHaveLength(1);
});

test('an approval ends, and holds only for the card that was seen', async () => {
  const { session, at, offer, card, clock } = await openBoard();
  // Binds the change to the card as it is at the moment of the call, so the order of approvals and
  // edits below matters.
  const approve = (change: object, now = clock.nowMs()) => binding(offer(), card(), change, now);
  const title = { title: 'Peas' };
  const refused = (approved: ReturnType<typeof approve>, message: string) =>
    expect(applyReviewedAgentResult(at, approved, () => true)).rejects.toThrow(message);
  await refused(approve(title, clock.nowMs() - 240_000), 'expired');
  // A time two minutes ahead is refused just like one four minutes back, so an approval cannot be
  // dated forward to last longer.
  await refused(approve(title, clock.nowMs() + 120_000), 'expired');
  await refused(approve({ status: 'gone' }), 'column is no longer available');
  const old = approve(title);
  // The approval changes only the title, but an edit to another field ends it as well.
  await session.dispatch({ type: 'updateRecordFields', id: card().id, patch: { description: 'In the south bed' } });
  await refused(old, 'The card changed');
  await session.dispatch({ type: 'archiveRecord', id: card().id });
  // Approved after the card was archived, so the refusal comes from the archiving and not from an
  // outdated view of the card.
  await refused(approve(title), 'no longer live');
  // the person can go on
  expect(session.snapshot().status).toBe('saved');
});
