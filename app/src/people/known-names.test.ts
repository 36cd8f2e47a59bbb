/*
 * Checks what labelPeople calls somebody when readKnownNames supplies the names the person knows.
 * Both tests share one `known`, in which Ann, Ben, Cem and Dot are each known in a different way
 * and Eve in none.
 */
import { expect, test } from 'vitest';
import { shortNpub } from '../account/short-npub.ts';
import { labelPeople } from '../conversation/log/person-label.ts';
import { type KnownNamesNeeds, readKnownNames } from './known-names.ts';

const [ME, ANN, BEN, CEM, DOT, EVE] = ['0', 'a', 'b', 'c', 'd', 'e'].map((digit) => digit.repeat(64)) as [
  string,
  string,
  string,
  string,
  string,
  string,
];
/** As they call themselves in public. */
const PROFILES = new Map([
  [ANN, 'annie99'],
  [BEN, 'Ben'],
  [DOT, 'Dot'],
  [EVE, 'Eve'],
]);

/** Ann has handed over a card, Ben has got a message, with Cem there is a private chat, and Dot is followed. Eve is a stranger. */
const known = readKnownNames({
  people: {
    account: ME,
    signerContacts: { view: { contacts: [] }, find: () => null },
    cards: { list: [{ pubkey: ANN }], find: (pubkey: string) => (pubkey === ANN ? { name: 'Ann' } : null) },
    follows: { all: new Set([DOT]), follows: (pubkey: string) => pubkey === DOT },
    profiles: { of: (pubkey: string) => ({ name: PROFILES.get(pubkey) ?? null }), kept: () => null },
  } as unknown as KnownNamesNeeds['people'],
  chats: new Map([[CEM, { called: 'Cem' }]]),
  written: new Set([BEN]),
});

test('a member who has told a room no name is called there as the person knows them', () => {
  const label = labelPeople([{ participant: ANN, name: 'Ann from work' }], undefined, () => known);
  // Ann’s name in the room wins over the one on her card. Ben and Dot are known, so their profile
  // names count; Cem has no profile, and nameOf falls back to `called` of the chat. Eve has a
  // profile too, but nameOf gives null for a stranger, which leaves her short npub.
  expect([ANN, BEN, CEM, DOT, EVE].map((each) => label(each))).toEqual([
    'Ann from work',
    'Ben',
    'Cem',
    'Dot',
    shortNpub(EVE),
  ]);
});

test('a member of a room does not pass for another one whom the person knows from elsewhere', () => {
  const people = [EVE, BEN, ME].map((participant) => ({ participant, name: 'Ben' }));
  for (const each of people) {
    // Each one is labelled alone, so a clash can come only from `known`, not from another member.
    // Ben bears the name himself, and isOfAnother is false for the own account.
    const label = labelPeople([each], undefined, () => known);
    expect(label(each.participant)).toBe(each.participant === EVE ? `Ben (${shortNpub(EVE)})` : 'Ben');
  }
});
