import { formatShortTime } from '../../../../lib/ui/dates.ts';
import { npubOf, shortNpub } from '../../account/short-npub.ts';
import type { PeopleDirectory, PeopleEntry } from '../directory.ts';

/** Who has written, while the person looks for others. */
export const NEW_MESSAGES = 'New messages';

export type PeopleSection = {
  readonly title: 'Messages' | 'Contacts' | 'Following' | 'On Nostr' | typeof NEW_MESSAGES;
  readonly people: readonly PeopleEntry[];
};

export type PeopleQuery = {
  /** The search text as it was typed. */
  readonly text: string;
  /** The person whose key that is. */
  readonly key: string | null;
  /** The people whom a search relay has found, and the one with the typed key. */
  readonly strangers: readonly PeopleEntry[];
  /** The places of people in the list, which stays as it is while the person points at it. */
  readonly places: ReadonlyMap<string, number> | null;
};

/** As much as a short key ends with. Fewer letters stand in the keys of nearly all people. */
const SHORTEST_KEY_PART = 4;

/** The list from top to bottom. Each person stands in it once, and a section that is empty is left out. */
export function peopleSections(directory: PeopleDirectory, query: PeopleQuery): readonly PeopleSection[] {
  const { people } = directory;
  const { strangers, places } = query;
  const wanted = query.text.trim().toLowerCase();
  const isFound = new Set(strangers.map(({ pubkey }) => pubkey));
  const matches = ({ pubkey, words }: PeopleEntry) =>
    wanted === '' ||
    pubkey === query.key ||
    isFound.has(pubkey) ||
    words.includes(wanted) ||
    (wanted.length >= SHORTEST_KEY_PART && npubOf(pubkey).includes(wanted));

  const shown = people.filter(matches);
  const byRank = (entries: readonly PeopleEntry[]) =>
    entries.toSorted((a, b) => (a.thread?.rank ?? 0) - (b.thread?.rank ?? 0));
  const withoutThread = shown.filter(({ thread }) => !thread);
  const isContact = ({ section, hasChat }: PeopleEntry) => section !== 'following' || hasChat;
  const sections: readonly PeopleSection[] = [
    { title: 'Messages', people: byRank(shown.filter(({ thread }) => thread)) },
    { title: 'Contacts', people: withoutThread.filter(isContact) },
    { title: 'Following', people: withoutThread.filter((entry) => !isContact(entry)) },
    { title: 'On Nostr', people: strangers.filter(({ pubkey }) => !directory.byKey.has(pubkey)) },
    { title: NEW_MESSAGES, people: byRank(people.filter((entry) => entry.thread?.unread && !matches(entry))) },
  ];
  const placeOf = ({ pubkey }: PeopleEntry) => places?.get(pubkey) ?? Number.MAX_SAFE_INTEGER;
  return sections
    .filter((section) => section.people.length > 0)
    .map(({ title, people }) => ({
      title,
      people: places ? people.toSorted((a, b) => placeOf(a) - placeOf(b)) : people,
    }));
}

/** The note in place of the people whom the person follows, when it is unknown who they are. */
export function followingNote(
  { followStatus, people }: Pick<PeopleDirectory, 'followStatus' | 'people'>,
  mayUseRelays: boolean,
): { readonly text: string; readonly canTurnOn: boolean } | null {
  if (followStatus === 'off') {
    return mayUseRelays
      ? { text: 'Turn on public profiles to see who you follow.', canTurnOn: true }
      : { text: 'Public profiles are paused while Nostr networking is off.', canTurnOn: false };
  }
  const isLooking = followStatus === 'looking' && !people.some(({ section }) => section === 'following');
  return isLooking ? { text: 'Looking for the people you follow…', canTurnOn: false } : null;
}

/** The name of a person everywhere in People. */
export function titleOf({ pubkey, name, isRequest, hasNamesake }: PeopleEntry): string {
  if (name === null || isRequest) return shortNpub(pubkey);
  // a stranger who got an answer could take a friend's name
  return hasNamesake ? `${name} · ${shortNpub(pubkey)}` : name;
}

/** The line below a person of whom nothing was heard yet. */
export function personSubtitle({
  pubkey,
  name,
  section,
  source,
  tier,
  address,
  hasChat,
  ...entry
}: PeopleEntry): string {
  switch (section) {
    case 'nostr':
      return name === null || entry.hasNamesake ? '' : shortNpub(pubkey);
    case 'conversations':
      return hasChat ? 'Private chat' : 'Nostr messages';
    case 'following':
      return hasChat ? 'Private chat' : (address ?? '');
    case 'contacts': {
      const known = [tier && capital(tier), entry.isChecked && 'checked'].filter(Boolean).join(' · ');
      return known || (source === 'obrin' ? 'Obrin' : 'Contact card');
    }
  }
}

const capital = (word: string) => word.charAt(0).toUpperCase() + word.slice(1);

/** A person in the list, as it is drawn. */
export type PersonRow = {
  readonly pubkey: string;
  readonly title: string;
  readonly line: string;
  /** When the last message was sent. */
  readonly time: string;
  readonly unread: number;
  readonly isChecked: boolean;
  readonly isRequest: boolean;
  readonly picture: string | null;
};

export function rowOf(entry: PeopleEntry, nowMs: number): PersonRow {
  const { pubkey, thread, isRequest, isChecked, picture } = entry;
  const text = thread?.last.text.replace(/\s+/gu, ' ').trim();
  const said = thread?.last.isMine ? `You: ${text}` : text;
  return {
    pubkey,
    isChecked,
    isRequest,
    picture,
    title: titleOf(entry),
    line: isRequest ? 'Message request' : (said ?? personSubtitle(entry)),
    time: thread ? formatShortTime(thread.last.at, nowMs) : '',
    unread: thread?.unread ?? 0,
  };
}
