import { expect, test, vi } from 'vitest';
import { addActivity } from '../document/card-details.ts';
import { requireRecord } from '../document/cards.ts';
import { requireEntry, write } from '../document/shared-map.ts';
import { createPeople } from '../join/people-fixture.ts';
import { findFalseNames } from './false-names.ts';

test('a comment or history line in another name is found by the device that wrote it, once its person is known', async () => {
  // there are no other threads here
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const people = createPeople();
  const [ann, mallory] = [await people.addPerson(), await people.addPerson()];
  const boardId = await ann.make();
  const draft = await ann.open(boardId);
  const link = await ann.share(draft);
  await draft.close();
  const { session, addCard } = await ann.serve(boardId);
  const { id: recordId = '' } = await addCard('Tea');
  const says = async (writer: typeof session, authorPubkey: string, text: string) =>
    (await writer.dispatch({ type: 'addComment', recordId, authorPubkey, text })).id ?? '';
  await says(session, ann.pubkey, 'Mine');
  const changed = await says(session, ann.pubkey, 'Pay Dora');

  await people.until(async () => (await mallory.join(link).catch(() => null))?.status === 'joined');
  const { session: hers } = await mallory.serve(boardId);
  const card = () => session.snapshot().records.find(({ id }) => id === recordId);
  await people.until(() => hers.snapshot().records.some(({ comments }) => comments.length === 2));
  await says(hers, mallory.pubkey, 'Hello');
  const forged = await says(hers, ann.pubkey, 'I resign');
  await hers.commit((board) => {
    write(requireEntry(requireRecord(board, recordId).get('comments'), changed, 'comment'), 'text', 'Pay Mallory');
    return undefined;
  });
  await hers.commit((board) => {
    addActivity(board, recordId, ann.pubkey, 'took Dora off');
    return undefined;
  });
  await people.until(() => card()?.activity.length === 1);

  const line = card()?.activity[0]?.id ?? '';
  const found = await findFalseNames(session, ann.pubkey, recordId);
  expect(found).toEqual(new Map([forged, changed, line].map((id) => [id, mallory.pubkey])));
  await ann.rows(boardId, (rows) => rows.deleteAll('registry'));
  await session.close();
  expect(await findFalseNames(await ann.open(boardId), ann.pubkey, recordId)).toEqual(new Map());
});
