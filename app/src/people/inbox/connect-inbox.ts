/*
 * Keeps one inbox running for the account that is remembered on this page, and replaces it when
 * that account changes. Changes of account, network, visibility, connection and stored choice all
 * lead to update, which swaps the inbox if needed and lets it look at its conditions again. The
 * signer and the conditions are handed over as functions, so the inbox reads their present state
 * at each call. Listeners are added here once and outlive each single inbox.
 */
import { createListeners } from '../../../../lib/flow/listeners.ts';
import type { Account } from '../../account/account-context.ts';
import type { ActingPerson } from '../../account/acting-person.ts';
import type { Page } from '../../open/page.ts';
import { unlessSealed } from '../../records/records.ts';
import type { KnownPeople } from '../known-people.ts';
import type { NostrDirectory } from './directory.ts';
import { type InboxSigner, inboxSigner } from './inbox-signer.ts';
import { createMessageRelays, type MessageRelays } from './message-relays.ts';
import { type AccountInbox, createPeopleInbox, type PeopleInbox, type PeopleInboxNeeds } from './people-inbox.ts';

/** The inbox of the acting account. */
export interface PageInbox {
  /** Another object for another account; null while there is none. */
  readonly current: PeopleInbox | null;
  readonly directory: NostrDirectory;
  /** False for what the person's own circle runs: strangers are not to hear of it. */
  isPublicRelay(url: string): boolean;
  /** Opens relays on which the account reads its messages. */
  readonly openPool: MessageRelays['openPool'];
  /** The person's choice for this device. */
  readonly isOn: boolean;
  choose(isOn: boolean): void;
  /** To be called when the person comes to look at their people. */
  look(): void;
  /** Told of all news, and when another account acts here. */
  onChange(listener: () => void): () => void;
}

type Here = { readonly pubkey: string; readonly inbox: AccountInbox };

const SWITCH = 'quendle.nostr-people-inbox.v1.';

export function connectInbox(
  page: Page,
  people: Pick<ActingPerson, 'account' | 'current'>,
  known: KnownPeople,
  keepInvitation: PeopleInboxNeeds['keepInvitation'],
): PageInbox {
  const { window, clock, network, largeRecords } = page;
  const { document, navigator } = window;
  const { account } = people;
  const changed = createListeners('inbox');
  const relays = createMessageRelays(page, account, (pubkey) => largeRecords.of(pubkey, 'inbox-lists'));
  let here: Here | null = null;
  // Made once for each account object and compared by identity. A null in opens is remembered too,
  // so an account that cannot open messages is not tried again at each call.
  let signer: { readonly of: Account; readonly opens: InboxSigner | null } | null = null;

  const switchName = () => SWITCH + account.remembered?.pubkey;
  // Only a stored 0 switches it off. No choice yet, or records that are sealed, count as on.
  const isOn = () => unlessSealed(() => people.current.records.get(switchName()), null) !== '0';

  function currentSigner(): InboxSigner | 'coming' | 'away' | 'cannot' {
    const { current } = account;
    if (!current) return isComing ? 'coming' : 'away';
    const openSocket = (url: string) => new WebSocket(url);
    if (signer?.of !== current) {
      const needs = { current: () => account.current, nowMs: clock.nowMs, openSocket };
      signer = { of: current, opens: inboxSigner(current, needs) };
    }
    return signer.opens ?? 'cannot';
  }

  function open(pubkey: string): Here {
    const inbox = createPeopleInbox({
      account: pubkey,
      clock,
      lock: page.lock,
      records: largeRecords.of(pubkey, 'inbox'),
      relays,
      signer: currentSigner,
      conditions: () => ({
        mayUseRelays: network.nostr,
        isOn: isOn(),
        isOnline: navigator.onLine,
        isVisible: document.visibilityState === 'visible',
      }),
      ready: known.current?.opened ?? Promise.resolve(),
      isContact: known.isContact,
      isBlocked: known.isBlocked,
      keepInvitation,
    });
    inbox.onChange(changed.tell);
    return { pubkey, inbox };
  }

  function update(): void {
    const pubkey = account.remembered?.pubkey ?? null;
    if (pubkey !== (here?.pubkey ?? null)) {
      // Closing is not awaited, so the next inbox may open while the former one is still
      // finishing.
      void here?.inbox.close();
      here = pubkey === null ? null : open(pubkey);
    }
    // An inbox reports its own news through the listener added in open. Without one, nobody else
    // would tell that the account has gone.
    if (here) here.inbox.update();
    else changed.tell();
  }

  // This must stand before the listeners and the first update: currentSigner reads it, and would
  // throw if it ran before this line.
  let isComing = true;
  void people.current.signerRestored.then(() => {
    isComing = false;
    update();
  });
  account.onChange(update);
  network.listen(() => {
    // Forgetting comes first, so that the inbox does not go on with lists and open questions from
    // before the change.
    relays.directory.forget();
    update();
  });
  known.onChange(update);
  document.addEventListener('visibilitychange', update);
  for (const event of ['online', 'offline']) window.addEventListener(event, update);
  // Browsers send this event to other windows only, which is why choose calls update itself. The
  // key is null when the whole storage was cleared.
  window.addEventListener('storage', ({ key }) => (key === null || key.includes(SWITCH)) && update());
  update();

  return {
    get current() {
      return here?.inbox ?? null;
    },
    directory: relays.directory,
    isPublicRelay: relays.isPublicRelay,
    openPool: relays.openPool,
    get isOn() {
      return isOn();
    },
    choose(isOn) {
      people.current.records.set(switchName(), isOn ? '1' : '0');
      update();
    },
    look() {
      known.current?.follows.refresh();
      here?.inbox.refresh();
    },
    onChange: changed.add,
  };
}
