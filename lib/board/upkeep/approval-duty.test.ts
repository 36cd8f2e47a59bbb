import { beforeEach, expect, test, vi } from 'vitest';
import { createPeople } from '../join/people-fixture.ts';
import { createApprovalDuty } from './approval-duty.ts';
import { createSignerAsks } from './signer-asks.ts';

beforeEach(() => void vi.spyOn(console, 'warn').mockImplementation(() => {}));

const DAY_MS = 24 * 60 * 60 * 1000;

test('the signer is asked for a new approval in time, and once for each time that the person comes to the window', async () => {
  const { addPerson } = createPeople();
  const ann = await addPerson();
  const session = await ann.open(await ann.make());
  const { person, database, clock, lock } = ann.needs();
  const signEvent = vi.spyOn(person.signer, 'signEvent');
  let isVisible = false;
  let needsApproval: boolean | undefined;
  const approved = vi.fn();
  const signer = createSignerAsks({ person, clock, isVisible: () => isVisible, askAgain: vi.fn() });
  const show = (news: { readonly needsApproval?: boolean }) => {
    needsApproval = news.needsApproval ?? needsApproval;
  };
  const duty = createApprovalDuty({ session, database, clock, lock, signer, show, approved });
  const run = async () => {
    await duty.run(session.signal);
    return [signEvent.mock.calls.length, needsApproval];
  };

  ann.setClock(20 * DAY_MS);
  expect(await run()).toEqual([0, false]);
  ann.setClock(24 * DAY_MS);
  expect(await run()).toEqual([0, false]);
  isVisible = true;
  expect(await run()).toEqual([1, false]);
  expect(approved).toHaveBeenCalledOnce();

  ann.setClock(60 * DAY_MS);
  signEvent.mockRejectedValueOnce(new Error('Not now'));
  expect(await run()).toEqual([2, true]);
  expect(await run()).toEqual([2, true]);
  isVisible = false;
  signer.look();
  isVisible = true;
  expect(await run()).toEqual([3, false]);
});
