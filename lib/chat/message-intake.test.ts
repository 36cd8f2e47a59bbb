import { expect, test } from 'vitest';
import type { NostrEvent } from '../nostr/event.ts';
import { createHeldMessages } from './held-messages.ts';
import { createMessageIntake } from './message-intake.ts';

const credential: NostrEvent = { id: '', pubkey: '', created_at: 0, kind: 0, tags: [], content: '', sig: '' };

test('a log that shows old messages does not decrypt everything again when relays repeat it', () => {
  const events = Array.from({ length: 5000 }, (_, index) => ({
    ...credential,
    id: `${index}`,
    created_at: index * 10,
  }));
  let opened = 0;
  const open = ({ id, created_at: sentAt }: NostrEvent) => {
    opened++;
    return { id, participant: 'ann', device: 'phone', credential, text: id, sentAt };
  };
  const held = createHeldMessages(events.length);
  const intake = createMessageIntake({ held, since: 0, open, keep() {}, isLate: () => false, lane: () => 'public' });
  for (const event of events) intake.take(event, 'archive');
  for (const event of events) intake.take(event, 'relay');
  expect(held.list).toHaveLength(5000);
  expect(opened).toBe(5000);
  expect(events.every(intake.hasSeen)).toBe(true);
});
