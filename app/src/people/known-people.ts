import { pause } from '../../../lib/flow/clock.ts';
import { createLife, type Life } from '../../../lib/flow/life.ts';
import { createListeners } from '../../../lib/flow/listeners.ts';
import type { KnownNames } from '../../../lib/session/session-options.ts';
import type { ActingPerson } from '../account/acting-person.ts';
import type { LookupSettings } from '../account/profile/profile-settings.ts';
import { sealingSigner } from '../account/sealing-signer.ts';
import type { Page } from '../open/page.ts';
import { createKeptMap, type KeptMap } from '../records/kept-map.ts';
import type { Reader } from '../records/records.ts';
import { createSignerContacts, type SignerContacts } from '../signer-contacts/signer-contacts.ts';
import { type BlockedPeople, createBlockedPeople, type RoomBlocks, readBlock } from './blocks.ts';
import { type BoxChecker, createBoxChecker, readBoxCheck } from './boxes/checker.ts';
import { type ContactBook, createContactBook, readContact } from './contact-book.ts';
import { createFollowList, type FollowList } from './follow-list.ts';
import { readKnownNames } from './known-names.ts';
import type { PeopleOffers } from './pane/host.ts';
import { openPeopleProfiles, type PeopleProfiles } from './people-profiles.ts';
import { createVerifiedPeople, readVerified, type VerifiedPeople } from './verified.ts';

/** What one account knows of other people on this device. */
export type AccountPeople = {
  readonly account: string;
  /** The people whom the account has blocked on this device alone. */
  readonly blocks: BlockedPeople;
  /** The people with whom the account has compared words. */
  readonly verified: VerifiedPeople;
  /** Who has handed over a card. */
  readonly cards: ContactBook;
  /** The machines that stand on their cards. */
  readonly boxes: BoxChecker;
  /** Whom the account's signer application knows. */
  readonly signerContacts: SignerContacts;
  /** Whom the account follows in public. */
  readonly follows: FollowList;
  readonly profiles: PeopleProfiles;
  /** Settles when all of it is read, but for the profiles. */
  readonly opened: Promise<void>;
};

/** The people whom the acting account knows. */
export interface KnownPeople {
  /** Another object for another account; null while there is none. */
  readonly current: AccountPeople | null;
  /** Whom the account has chosen to know: its contacts, those whom it follows, and the other one of each private chat. */
  isContact(pubkey: string): boolean;
  /**
   * True for all people until the list has been read. A caller that takes something in for good waits until `current` has
   * opened.
   */
  isBlocked(pubkey: string): boolean;
  /** The name by which the account knows a person. Null for strangers, who could call themselves anything. */
  nameOf(pubkey: string): string | null;
  /** The address of the picture that a person shows in public. Null for strangers as well. */
  pictureOf(pubkey: string): string | null;
  /** Names the people to whom the account writes: those are no strangers. The inbox calls this. */
  writesTo(pubkeys: ReadonlySet<string>): void;
  /**
   * The same for rooms, where others say who comes in. Only those are blocked there of whom it is known: a damaged record must not
   * empty every room.
   */
  readonly inRooms: RoomBlocks;
  /** The listener is told when other people are known or blocked, and when another account acts here. */
  onChange(listener: () => void): () => void;
  /** The listener is told when a person may have another name. */
  onNames(listener: () => void): () => void;
  /** The listener is told when a person’s public profile has changed. */
  onProfile(listener: () => void): () => void;
}

/** The names that a visitor knows. */
const NOBODY: KnownNames = { nameOf: () => null, isOfAnother: () => false };

/** A disk that hangs does not keep people out of their rooms. */
const LONGEST_WAIT_MS = 5_000;

type Here = { readonly people: AccountPeople; readonly life: Life; isOpen: boolean };

export function followKnownPeople(
  page: Page,
  { account }: Pick<ActingPerson, 'account'>,
  settings: LookupSettings,
  offers: PeopleOffers,
): KnownPeople {
  const changed = createListeners('known people');
  const profilesChanged = createListeners('profiles of known people');
  const blocksChanged = createListeners('blocked people');
  let here: Here | null = null;
  let written: ReadonlySet<string> = new Set();
  let names: KnownNames | null = null;
  const namesChanged = createListeners('names of known people');
  const forgetNames = () => {
    names = null;
    namesChanged.tell();
  };
  changed.add(forgetNames);
  profilesChanged.add(forgetNames);

  function knownNames(): KnownNames {
    if (!here) return NOBODY;
    names ??= readKnownNames({ people: here.people, chats: offers.chats, written });
    return names;
  }

  function open(pubkey: string): Here {
    const life = createLife();
    const people = openAccountPeople(life, page, {
      account,
      settings,
      pubkey,
      onChange: changed.tell,
      isBlocked: isBlockedForSure,
    });
    const opened: Here = { people, life, isOpen: false };
    for (const { onChange } of [people.blocks, people.signerContacts]) life.onClose(onChange(blocksChanged.tell));
    life.onClose(people.profiles.onChange(profilesChanged.tell));
    void people.opened.then(() => {
      opened.isOpen = true;
      blocksChanged.tell();
      changed.tell();
    });
    return opened;
  }

  function update(): void {
    const pubkey = account.remembered?.pubkey ?? null;
    if (pubkey === (here?.people.account ?? null)) return;
    void here?.life.close();
    here = pubkey === null ? null : open(pubkey);
    written = new Set();
    blocksChanged.tell();
    changed.tell();
  }

  function isBlockedForSure(pubkey: string): boolean {
    if (!here?.isOpen || pubkey === here.people.account) return false;
    const { blocks, signerContacts } = here.people;
    return blocks.has(pubkey) || signerContacts.view.blocked.has(pubkey);
  }

  function isContact(pubkey: string): boolean {
    if (!here) return false;
    const { signerContacts, cards, follows } = here.people;
    const hasShared = signerContacts.find(pubkey) !== null || cards.find(pubkey) !== null;
    return hasShared || follows.follows(pubkey) || offers.chats.has(pubkey);
  }

  account.onChange(update);
  offers.onChange(changed.tell);
  update();
  return {
    get current() {
      return here?.people ?? null;
    },
    isContact,
    isBlocked(pubkey) {
      if (!here?.isOpen || pubkey === here.people.account) return false;
      return isBlockedForSure(pubkey) || here.people.signerContacts.view.status === 'unavailable';
    },
    nameOf: (pubkey) => knownNames().nameOf(pubkey),
    pictureOf(pubkey) {
      if (!here || !(isContact(pubkey) || written.has(pubkey))) return null;
      const { profiles } = here.people;
      return (profiles.of(pubkey) ?? profiles.kept(pubkey))?.picture ?? null;
    },
    writesTo(pubkeys) {
      if (pubkeys.size === written.size && [...pubkeys].every((each) => written.has(each))) return;
      written = pubkeys;
      profilesChanged.tell();
    },
    inRooms: {
      known: knownNames,
      has: isBlockedForSure,
      onChange: blocksChanged.add,
      get opened() {
        return here ? Promise.race([here.people.opened, pause(page.clock, LONGEST_WAIT_MS)]) : Promise.resolve();
      },
    },
    onChange: changed.add,
    onNames: namesChanged.add,
    onProfile: profilesChanged.add,
  };
}

type AccountPeopleNeeds = Pick<ActingPerson, 'account'> & {
  readonly settings: LookupSettings;
  readonly pubkey: string;
  isBlocked(pubkey: string): boolean;
  onChange(): void;
};

function openAccountPeople(
  life: Life,
  page: Page,
  { account, settings, pubkey, isBlocked, onChange }: AccountPeopleNeeds,
): AccountPeople {
  const { clock, lock, network, relays, largeRecords, profileRelays } = page;

  function channelFor(kind: string): BroadcastChannel {
    const channel = new BroadcastChannel(`quendle.${kind}.${pubkey}`);
    life.onClose(() => channel.close());
    return channel;
  }
  const keptMap = <Value>(kind: string, read: Reader<Value>): KeptMap<Value> =>
    createKeptMap({ records: largeRecords.of(pubkey, kind), read, channel: channelFor(kind) });
  const [blocks, verified, cards] = [
    keptMap('blocks', readBlock),
    keptMap('verified', readVerified),
    keptMap('cards', readContact),
  ];
  const book = createContactBook(cards, clock);
  const boxes = createBoxChecker(life, {
    book,
    clock,
    isBlocked,
    kept: keptMap('boxes', readBoxCheck),
    mayAsk: () => network.nostr,
    openPool: () => relays.pool('boxes'),
  });
  life.onClose(network.listen(boxes.restart));
  const signerContacts = createSignerContacts(life, {
    account: pubkey,
    clock,
    lock,
    records: largeRecords.of(pubkey, 'signer-contacts'),
    channel: channelFor('signer-contacts'),
    // a signer that is away is not woken for this: the contacts are read when it is back
    signer: sealingSigner(pubkey, { clock, account, reconnect: async () => false }),
    openPool: (urls) => relays.pool('signer-contacts', urls),
  });
  const follows = createFollowList({
    account: pubkey,
    clock,
    records: largeRecords.of(pubkey, 'follows'),
    onChange,
    mayAsk: () => network.nostr && settings.profiles,
    openPool: () => relays.pool('follows', profileRelays),
  });
  const profiles = openPeopleProfiles(life, page, settings, pubkey);

  follows.refresh();
  life.onClose(follows.close);
  life.onClose(settings.listen(follows.refresh));
  life.onClose(network.listen(follows.refresh));
  let signer = account.current;
  life.onClose(
    account.onChange(() => {
      // its holder was away, and is back
      if (account.current && account.current !== signer) signerContacts.refresh();
      signer = account.current;
    }),
  );
  for (const each of [blocks, verified, cards, signerContacts]) life.onClose(each.onChange(onChange));
  return {
    account: pubkey,
    signerContacts,
    follows,
    profiles,
    blocks: createBlockedPeople(pubkey, blocks, clock),
    verified: createVerifiedPeople(verified, clock),
    cards: book,
    boxes,
    opened: Promise.all([blocks.opened, verified.opened, cards.opened, signerContacts.opened, follows.ready]).then(
      () => {},
    ),
  };
}
