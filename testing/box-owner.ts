/*
 * Walks through the program by the labels a person sees: one path leads to the history settings,
 * the other adds a box by its contact card and starts a check of its status. Each click is awaited
 * before the next.
 */
import type { personAt } from './person.ts';

type Person = Pick<ReturnType<typeof personAt>, 'clicks' | 'fills' | 'sees'>;

export async function opensHistory({ clicks }: Person): Promise<void> {
  for (const name of ['Settings', 'Signing in, personas, your name', 'More for your Nostr account']) await clicks(name);
}

/** By the contact card on which it stands. Then its own word is asked for. */
export async function addsBox({ clicks, fills, sees }: Person, card: string): Promise<void> {
  for (const name of ['People', 'Add a contact', 'Paste a contact card or its link…']) await clicks(name);
  await fills('Contact card or its link', card);
  await clicks('Add contact');
  await sees('Added somebody without a name: one box');
  // The same two clicks as before, but no card is filled in this time: the check starts from that
  // sheet.
  for (const name of ['Add a contact', 'Paste a contact card or its link…']) await clicks(name);
  await clicks('Check box status');
  await clicks('Check box');
  await sees('Stop checking box');
  await clicks('Close');
}
