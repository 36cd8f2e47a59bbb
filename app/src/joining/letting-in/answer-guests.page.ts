import { expect, test, vi } from 'vitest';
import { page } from 'vitest/browser';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { createRoomContext, type JoinedRoom, type RoomAccess } from '../../open/room-context.ts';
import { answerGuests } from './answer-guests.ts';

test('somebody whom nobody has let in gets the room’s newer keys once a member says so', async () => {
  const element = document.body.appendChild(document.createElement('div'));
  const room = createRoomContext('link', 'Choir');
  const letIn = vi.fn();
  const session = { letIn, participants: () => [{ participant: 'b', name: 'Bob' }] };
  const answers = answerGuests(
    { room, access: { invitation: null } as RoomAccess, joined: { session } as unknown as JoinedRoom },
    { element, clock: createFakeClock(), approved: { epochToGrant: vi.fn() }, showStatus() {} },
  );
  // devices ask again and again
  for (const participant of ['a', 'b', 'a', 'b']) answers.unknownAsking({ participant, device: 'ab'.repeat(32) });
  await page.getByRole('group', { name: 'Somebody’s join request' }).getByRole('button', { name: 'Decline' }).click();
  answers.unknownAsking({ participant: 'a', device: 'ab'.repeat(32) });
  await page.getByRole('button', { name: 'Let in' }).click();
  await expect.poll(() => letIn.mock.calls).toEqual([['b']]);
  expect(element.textContent).toBe('');

  answers.unknownAsking({ participant: 'c', device: 'ab'.repeat(32) });
  expect(element.textContent).toContain('wants to join');
  await room.close();
  expect(element.textContent).toBe('');
  // somebody at the next room's door, while the person is still on their way into it
  answers.unknownAsking({ participant: 'd', device: 'ab'.repeat(32) });
  expect(element.textContent).toBe('');
});
