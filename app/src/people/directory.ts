import { lookOf } from '../../../lib/room/name-look.ts';
import type { Tier } from '../signer-contacts/projection.ts';
import type { InboxThread } from './inbox/threads.ts';
import type { AccountPeople, KnownPeople } from './known-people.ts';
import { type ChatWithPerson, NO_TITLE } from './pane/host.ts';

/** A person in People, with all that is known of them. */
export type PeopleEntry = {
  readonly pubkey: string;
  /** Null for a stranger, and as long as no name is known. */
  readonly name: string | null;
  readonly section: 'contacts' | 'following' | 'conversations' | 'nostr';
  /** Who says that they are a contact: the signer application, or their own card. */
  readonly source: 'obrin' | 'card' | null;
  readonly tier: Tier | null;
  /** Like ann@example.com. */
  readonly address: string | null;
  /** The address of their picture. */
  readonly picture: string | null;
  readonly isChecked: boolean;
  readonly hasChat: boolean;
  /** Another person here has the same name, or one whose letters only look like it. */
  readonly hasNamesake: boolean;
  /** What the two have written to each other. */
  readonly thread: EntryThread | null;
  /** A stranger has written, and has no answer yet. */
  readonly isRequest: boolean;
  /** The words by which they are found, in lower case. */
  readonly words: string;
};

type EntryThread = {
  readonly unread: number;
  readonly last: { readonly at: number; readonly text: string; readonly isMine: boolean };
  /** Its place among the others. */
  readonly rank: number;
};

export type PeopleDirectory = {
  /** The people by name; those without one come last. */
  readonly people: readonly PeopleEntry[];
  readonly byKey: ReadonlyMap<string, PeopleEntry>;
  /** How the names look that people here bear. */
  readonly names: ReadonlySet<string>;
  readonly followStatus: AccountPeople['follows']['status'];
  /** What the person should know of their contacts. */
  readonly note: string | null;
};

export type DirectoryNeeds = Pick<KnownPeople, 'isBlocked'> & {
  readonly people: Pick<AccountPeople, 'account'> & {
    readonly signerContacts: Pick<AccountPeople['signerContacts'], 'view'>;
    readonly cards: Pick<AccountPeople['cards'], 'list'>;
    readonly follows: Pick<AccountPeople['follows'], 'all' | 'status'>;
    readonly verified: Pick<AccountPeople['verified'], 'has'>;
    readonly profiles: Pick<AccountPeople['profiles'], 'of'>;
  };
  readonly chats: ReadonlyMap<string, Pick<ChatWithPerson, 'title'>>;
  /** The conversations in the order in which they are shown. */
  readonly threads: readonly InboxThread[];
  /** Whether the writer is no stranger. */
  isKnown(pubkey: string): boolean;
};

const NOTES: Readonly<Partial<Record<AccountPeople['signerContacts']['view']['status'], string>>> = {
  stale: 'Open Obrin to refresh your contacts. Names may be out of date.',
  lapsed: 'Open Obrin and unlock your contacts to see their names again.',
  revoked: 'Your Obrin contact grant was withdrawn.',
  unavailable: 'Your contacts need attention. Choose Add a contact, then Link Obrin contacts.',
};

/** All people whom the account knows, or who have written to it. Each of them once. */
export function peopleDirectory(needs: DirectoryNeeds): PeopleDirectory {
  const { people, chats, threads, isKnown, isBlocked } = needs;
  const { account, signerContacts, cards, follows, verified, profiles } = people;
  const written = threadsOf(threads, account);
  const byKey = new Map<string, Draft>();
  const names = new Map<string, number>();

  /** They are thousands, so this makes one object for each, and nothing else. */
  function add(pubkey: string, section: PeopleEntry['section'], said: Said = NOTHING_SAID): void {
    if (byKey.has(pubkey) || pubkey === account || isBlocked(pubkey)) return;
    const { isRequest = false, tier } = said;
    const profile = isRequest ? null : profiles.of(pubkey);
    const title = chats.get(pubkey)?.title;
    const called = isRequest ? null : (said.name ?? profile?.name ?? (title === NO_TITLE ? null : title) ?? null);
    const { text, seen, isDisguised } = lookOf(called ?? '');
    const name = text || null;
    const address = profile?.nip05 ?? null;
    if (name) names.set(seen, (names.get(seen) ?? 0) + 1);
    byKey.set(pubkey, {
      pubkey,
      name,
      section,
      source: said.source ?? null,
      tier: tier === 'none' ? null : (tier ?? null),
      address,
      picture: profile?.picture ?? null,
      isChecked: said.isChecked === true || verified.has(pubkey),
      hasChat: title !== undefined,
      hasNamesake: isDisguised,
      thread: written.get(pubkey) ?? null,
      isRequest,
      words: [name, title, address].join('\n').toLowerCase(),
    });
  }

  for (const { pubkey, name, tier, checks } of signerContacts.view.contacts) {
    add(pubkey, 'contacts', { name, tier, source: 'obrin', isChecked: checks.length > 0 });
  }
  for (const { pubkey, name = null } of cards.list) add(pubkey, 'contacts', { name, source: 'card' });
  // what was known before the person switched look-ups off is not shown
  if (follows.status !== 'off') for (const pubkey of follows.all) add(pubkey, 'following');
  for (const pubkey of chats.keys()) add(pubkey, 'conversations');
  for (const pubkey of written.keys()) add(pubkey, 'conversations', { isRequest: !isKnown(pubkey) });

  const all = [...byKey.values()];
  for (const entry of all) entry.hasNamesake ||= (names.get(lookOf(entry.name ?? '').seen) ?? 0) > 1;
  return {
    people: all.sort(compareByName),
    byKey,
    names: new Set(names.keys()),
    followStatus: follows.status,
    note: NOTES[signerContacts.view.status] ?? null,
  };
}

type Draft = Omit<PeopleEntry, 'hasNamesake'> & { hasNamesake: boolean };
type Said = Partial<Pick<PeopleEntry, 'name' | 'source' | 'tier' | 'isChecked' | 'isRequest'>>;
const NOTHING_SAID: Said = {};

const threadsOf = (threads: readonly InboxThread[], account: string) =>
  new Map(
    threads.flatMap(({ peer, messages, unread }, rank): (readonly [string, EntryThread])[] => {
      const last = messages.at(-1);
      if (!last) return [];
      const { sentAt: at, text, author } = last;
      return [[peer, { unread, rank, last: { at, text, isMine: author === account } }]];
    }),
  );

let collator: Intl.Collator | null = null;

function compareText(a: string, b: string): number {
  collator ??= new Intl.Collator(undefined, { sensitivity: 'base' });
  return collator.compare(a, b);
}

const compareByName = (a: PeopleEntry, b: PeopleEntry): number =>
  Number(a.name === null) - Number(b.name === null) ||
  compareText(a.name ?? '', b.name ?? '') ||
  (a.pubkey < b.pubkey ? -1 : 1);

/** The entry of a person whom a search has found, or whose key was typed. */
export function strangerEntry(
  pubkey: string,
  name: string | null,
  { names }: Pick<PeopleDirectory, 'names'>,
): PeopleEntry {
  const { text, seen, isDisguised } = lookOf(name ?? '');
  return {
    pubkey,
    name: text || null,
    section: 'nostr',
    source: null,
    tier: null,
    address: null,
    picture: null,
    thread: null,
    isChecked: false,
    hasChat: false,
    isRequest: false,
    words: '',
    hasNamesake: isDisguised || names.has(seen),
  };
}
