import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import { createRoomContext } from '../../open/room-context.ts';
import { createRoomStage } from '../../open/room-stage.ts';
import { answerGuests } from './answer-guests.ts';

test('somebody whom nobody has let in gets the room’s newer keys once a member says so', async () => {
  const element = document.body.appendChild(document.createElement('div'));
  const room = createRoomContext('link', 'Choir');
  const letIn = vi.fn();
  const session = { letIn, participants: () => [{ participant: 'b', name: 'Bob' }] };
  const stage = createRoomStage();
  stage.show(room);
  const joined = { session, page: { clock: createFakeClock(), stage }, say() {} };
  answerGuests(Object.assign(room, joined) as unknown as OpenRoom, {
    ...{ element, approved: { epochToGrant: vi.fn() } },
  });
  const { tell: asks } = room.unknownGuests;
  // devices ask again and again
  for (const participant of ['a', 'b', 'a', 'b']) asks({ participant, device: 'ab'.repeat(32) });
  await page.getByRole('group', { name: 'Somebody’s join request' }).getByRole('button', { name: 'Decline' }).click();
  asks({ participant: 'a', device: 'ab'.repeat(32) });
  await page.getByRole('button', { name: 'Let in' }).click();
  await expect.poll(() => letIn.mock.calls).toEqual([['b']]);
  expect(element.textContent).toBe('');

  asks({ participant: 'c', device: 'ab'.repeat(32) });
  expect(element.textContent).toContain('wants to join');
  stage.show(null);
  expect(element.textContent).toBe('');
  // somebody at the next room's door, while the person is still on their way into it
  asks({ participant: 'd', device: 'ab'.repeat(32) });
  expect(element.textContent).toBe('');
});
