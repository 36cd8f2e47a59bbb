/*
 * Checks how the people of an account are gathered, named and sorted into sections. Each test
 * describes a small world as a Who, which directoryOf turns into the needs of peopleDirectory.
 * listOf then sends the directory through peopleSections and rowOf, so expectations read like rows
 * on the screen. A failure can therefore come from the directory or from the pane.
 */
import { npubEncode } from 'nostr-tools/nip19';
import { expect, test } from 'vitest';
import { NO_CONTACTS, type SignerContact } from '../signer-contacts/view.ts';
import { type DirectoryNeeds, peopleDirectory, strangerEntry } from './directory.ts';
import { peopleSections, rowOf, titleOf } from './pane/people-sections.ts';

const [ME, ANN, BEN, CEM, DOT, EVE] = ['0', 'a', 'b', 'c', 'd', 'e'].map((digit) => digit.repeat(64)) as [
  string,
  string,
  string,
  string,
  string,
  string,
];

type Who = {
  readonly contacts?: readonly Partial<SignerContact>[];
  readonly cards?: Readonly<Record<string, string>>;
  readonly follows?: readonly string[];
  readonly profiles?: Readonly<Record<string, string>>;
  readonly chats?: Readonly<Record<string, string>>;
  /** The latest messages, by who wrote. */
  readonly messages?: Readonly<Record<string, string>>;
  readonly strangers?: readonly string[];
  readonly blocked?: readonly string[];
  readonly checked?: readonly string[];
};

function directoryOf(who: Who) {
  const { contacts = [], cards = {}, follows = [], profiles = {}, chats = {}, messages = {} } = who;
  // Checks are empty unless a case gives some, because the directory counts a contact with even
  // one check as checked.
  const full = contacts.map((each) => ({ name: null, tier: null, checks: [], ...each }));
  return peopleDirectory({
    people: {
      account: ME,
      signerContacts: { view: { ...NO_CONTACTS, contacts: full } },
      cards: { list: Object.entries(cards).map(([pubkey, name]) => ({ pubkey, name })) },
      follows: { all: new Set(follows), status: 'known' },
      verified: { has: (pubkey: string) => who.checked?.includes(pubkey) === true },
      profiles: {
        of: (pubkey: string) => ({ name: profiles[pubkey] ?? null, nip05: null, picture: `https://${pubkey}.example` }),
      },
    },
    chats: new Map(Object.entries(chats).map(([pubkey, title]) => [pubkey, { title }])),
    threads: Object.entries(messages).map(([peer, text]) => ({
      peer,
      unread: 1,
      sent: 0,
      messages: [{ id: text, author: peer, sentAt: 1, text, members: [ME, peer], peer }],
    })),
    // Everybody is known unless listed as a stranger, so a message alone does not become a
    // request.
    isKnown: (pubkey: string) => who.strangers?.includes(pubkey) !== true,
    isBlocked: (pubkey: string) => who.blocked?.includes(pubkey) === true,
  } as unknown as DirectoryNeeds);
}

const NOTHING_TYPED = { text: '', key: null, strangers: [], places: null };

/** Who stands where, with the line below their name. */
function listOf(who: Who, query: Partial<Parameters<typeof peopleSections>[1]> = {}) {
  const sections = peopleSections(directoryOf(who), { ...NOTHING_TYPED, ...query });
  const lines = sections.map(({ title, people }) => [
    title,
    people.map((entry) => {
      const { title: name, line } = rowOf(entry, 0);
      return line ? `${name}: ${line}` : name;
    }),
  ]);
  // toEqual ignores the order of keys, so the table below checks the order of people within a
  // section, not that of the sections.
  return Object.fromEntries(lines);
}

// The first source to add a key wins: Ann keeps the name from her contact, not the A of her
// profile, and following her adds no second row. The order in which messages are written down here
// is the order of the inbox, hence Ben before Ann.
test.each<[string, Who, object]>([
  [
    'a contact who is followed as well stands there once',
    {
      contacts: [{ pubkey: ANN, name: 'Ann', tier: 'kin' }],
      follows: [ANN, BEN],
      profiles: { [ANN]: 'A', [BEN]: 'Ben' },
    },
    { Contacts: ['Ann: Kin'], Following: ['Ben'] },
  ],
  [
    'somebody followed becomes a contact with a private chat',
    { follows: [ANN], chats: { [ANN]: 'Ann', [BEN]: 'Private chat' }, profiles: { [BEN]: 'Ben' } },
    { Contacts: ['Ann: Private chat', 'Ben: Private chat'] },
  ],
  [
    'what somebody wrote last stands in place of all else, in the order of the inbox',
    {
      cards: { [ANN]: 'Ann', [BEN]: 'Ben', [CEM]: 'Cem' },
      checked: [CEM],
      messages: { [BEN]: 'Hi\n there', [ANN]: 'Yes' },
    },
    { Messages: ['Ben: Hi there', 'Ann: Yes'], Contacts: ['Cem: checked'] },
  ],
  [
    'a stranger has no name, and whoever is blocked is nowhere',
    { profiles: { [EVE]: 'Ann' }, messages: { [EVE]: 'Buy this', [DOT]: 'Hello' }, strangers: [EVE], blocked: [DOT] },
    { Messages: ['npub1am…: Message request'] },
  ],
])('the list of people: %s', (_name, who, sections) => {
  // A nameless row shows a shortened key. Working on the JSON text reaches it at any depth, and
  // only the two characters after npub1 are kept, as in npub1am… for Eve.
  const shown = JSON.stringify(listOf(who)).replace(/(npub1\w\w)\w*…\w*/g, '$1…');
  expect(JSON.parse(shown)).toEqual(sections);
});

test('a stranger who takes a friend’s name does not pass for the friend', () => {
  const directory = directoryOf({ cards: { [ANN]: 'Ann' }, follows: [BEN], profiles: { [BEN]: 'ANN ' } });
  const titles = [...directory.people, strangerEntry(CEM, 'ann', directory)].map(titleOf);
  for (const title of titles) expect(title).toMatch(/^ann ? · npub1.*….{4}$/i);
  // Dot's name ends in a piece of Ann's title, to forge the key that tells namesakes apart; only
  // Eve may be left of it. Cem's name starts with a Cyrillic letter and gets a key although nobody
  // else here is called Ben.
  const alike = directoryOf({
    cards: { [ANN]: 'Ann' },
    follows: [BEN, CEM, DOT],
    profiles: { [BEN]: 'Ann\u034f.', [CEM]: 'Вen', [DOT]: `Eve · ${titles[0]?.slice(-15)}` },
  });
  expect(
    alike.people
      .map(titleOf)
      .map((title) => title.replace(/npub1.*/, 'key'))
      .sort(),
  ).toEqual(['Ann · key', 'Ann\u034f. · key', 'Eve', 'Вen · key']);
  expect(directory.byKey.get(ANN)?.picture).toContain(ANN);
  expect(strangerEntry(CEM, 'ann', directory).picture).toBeNull();
});

test('people are found by name, by key and by a search, and rows stay in place while they are held', () => {
  const who: Who = { cards: { [ANN]: 'Ann', [BEN]: 'Ben', [CEM]: 'Cem' } };
  const strangers = [strangerEntry(DOT, 'Dot', directoryOf(who)), strangerEntry(ANN, null, directoryOf(who))];
  for (const text of [' BE', npubEncode(BEN).slice(-4)]) {
    expect(listOf(who, { text })).toEqual({ Contacts: ['Ben: Contact card'] });
  }
  // No name here contains zzz, so the rows come from the search: Dot is new, while Ann is already
  // a contact.
  expect(Object.keys(listOf(who, { text: 'zzz', strangers }))).toEqual(['Contacts', 'On Nostr']);
  // Cem has place 0 and Ann place 1. Ben has none and follows them, though by name he would stand
  // between the two.
  const places = new Map([CEM, ANN].map((pubkey, place) => [pubkey, place]));
  expect(listOf(who, { places })).toEqual({
    Contacts: ['Cem: Contact card', 'Ann: Contact card', 'Ben: Contact card'],
  });
});
