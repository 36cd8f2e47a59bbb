import { expect, test } from 'vitest';
import { createLife } from '../../../../lib/flow/life.ts';
import { shortNpub } from '../../account/short-npub.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import { showCheckCards } from './check-cards.tsx';

test('a newcomer who asks to compare words under the name of a member who is away is shown with their key', async () => {
  const [ben, stranger] = ['b'.repeat(64), 'd'.repeat(64)] as [string, string];
  const session = {
    participants: () => [{ participant: stranger, name: 'Ben' }],
    seenPeople: () => [{ participant: ben, name: 'Ben' }],
    chat: { messages: () => [] },
  };
  const life = createLife();
  const stage = { whileShown: (_room: unknown, show: (shown: typeof life) => void) => show(life) };
  const element = document.body.appendChild(document.createElement('div'));
  const checks = { asking: () => [stranger], compare() {}, onChange: () => () => {} };
  showCheckCards({ ...life, session, page: { stage } } as unknown as OpenRoom, element, checks);
  expect(element.querySelector('strong')?.textContent).toBe(`Ben (${shortNpub(stranger)})`);
  await life.close();
  element.remove();
});
