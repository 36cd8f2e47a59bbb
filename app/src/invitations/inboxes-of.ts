import type { PageInbox } from '../people/inbox/connect-inbox.ts';

/** Where people read what is sent to them alone. Nothing for those of whom nobody knows. */
export async function inboxesOf(
  { directory, isPublicRelay }: Pick<PageInbox, 'directory' | 'isPublicRelay'>,
  ...people: readonly string[]
): Promise<readonly (readonly string[])[]> {
  const found = await directory.lookUp(people).catch(() => null);
  return people.map((pubkey) => found?.get(pubkey)?.relays.filter(isPublicRelay) ?? []);
}
