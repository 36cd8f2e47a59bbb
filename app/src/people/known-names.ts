import { lookOf } from '../../../lib/room/name-look.ts';
import type { KnownNames } from '../../../lib/session/session-options.ts';
import type { SignerContacts } from '../signer-contacts/signer-contacts.ts';
import type { ContactBook } from './contact-book.ts';
import type { FollowList } from './follow-list.ts';
import { type ChatWithPerson, NO_TITLE } from './pane/host.ts';
import type { PeopleProfiles } from './people-profiles.ts';

export type KnownNamesNeeds = {
  readonly people: {
    readonly account: string;
    readonly signerContacts: Pick<SignerContacts, 'view' | 'find'>;
    readonly cards: Pick<ContactBook, 'list' | 'find'>;
    readonly follows: Pick<FollowList, 'all' | 'follows'>;
    readonly profiles: Pick<PeopleProfiles, 'of' | 'kept'>;
  };
  /** Their private chats, by the other person. */
  readonly chats: ReadonlyMap<string, Pick<ChatWithPerson, 'called'>>;
  /** To whom the person has written. */
  readonly written: ReadonlySet<string>;
};

/**
 * What somebody calls the people whom they know: as their contacts say, then as those call themselves in public. Strangers could
 * call themselves anything.
 */
export function readKnownNames({ people, chats, written }: KnownNamesNeeds): KnownNames {
  const { account, signerContacts, cards, follows, profiles } = people;
  /** By how they look; null for one that several people bear. */
  let bearers: ReadonlyMap<string, string | null> | null = null;

  const given = (pubkey: string) => signerContacts.find(pubkey)?.name ?? cards.find(pubkey)?.name ?? null;

  function nameOf(pubkey: string): string | null {
    const name = given(pubkey);
    if (name !== null) return name;
    const isKnown = written.has(pubkey) || chats.has(pubkey) || follows.follows(pubkey) || cards.find(pubkey) !== null;
    if (!isKnown && signerContacts.find(pubkey) === null) return null;
    const { called = null } = chats.get(pubkey) ?? {};
    return (profiles.of(pubkey) ?? profiles.kept(pubkey))?.name ?? (called === NO_TITLE ? null : called);
  }

  function readBearers(): ReadonlyMap<string, string | null> {
    const contacts = [...signerContacts.view.contacts, ...cards.list].map(({ pubkey }) => pubkey);
    const found = new Map<string, string | null>();
    const note = (pubkey: string, name: string | null | undefined) => {
      const { text, seen } = lookOf(name ?? '');
      if (text && pubkey !== account) found.set(seen, (found.get(seen) ?? pubkey) === pubkey ? pubkey : null);
    };
    const near = new Set([...contacts, ...chats.keys(), ...written]);
    for (const pubkey of near) note(pubkey, nameOf(pubkey));
    // they are thousands: what was not asked for is not read for this
    for (const pubkey of follows.all) if (!near.has(pubkey)) note(pubkey, profiles.of(pubkey)?.name);
    return found;
  }

  return {
    nameOf,
    isOfAnother(seen, participant) {
      if (participant === account) return false;
      bearers ??= readBearers();
      const bearer = bearers.get(seen);
      return bearer !== undefined && bearer !== participant;
    },
  };
}
