/*
 * Keeps one message composer open for the remembered account while Nostr networking is on, and
 * none otherwise. Account and network changes both run the same update, which starts closing the
 * old composer, waits for that to finish and then opens the next. Listeners hear of these changes
 * and of what the composer itself reports; they get no value and read `current` again.
 */
import { createLife, type Life } from '../../../../lib/flow/life.ts';
import { createListeners } from '../../../../lib/flow/listeners.ts';
import type { LargeRecordStore } from '../../../../lib/storage/large-records.ts';
import type { ActingPerson } from '../../account/acting-person.ts';
import { sealingSigner } from '../../account/sealing-signer.ts';
import type { Page } from '../../open/page.ts';
import { publishToPublicRelays } from '../../relays/public-publish.ts';
import type { PeopleInbox } from '../inbox/people-inbox.ts';
import { createKeptDrafts } from './kept-drafts.ts';
import { type ComposerNeeds, createMessageComposer, type MessageComposer } from './message-composer.ts';
import { createUnconfirmedMessages } from './unconfirmed-messages.ts';

export type ComposerConnection = Pick<ComposerNeeds, 'directory' | 'isPublicRelay' | 'isBlocked'> & {
  readonly records: LargeRecordStore;
  /** Of whoever acts here. */
  inbox(): Pick<PeopleInbox, 'threads' | 'recordOutgoing'> | null;
};

type ComposerPage = Pick<Page, 'clock' | 'random' | 'relays' | 'network' | 'lock' | 'lockIfFree'>;

/** What whoever acts here writes to people. */
export interface PageComposer {
  /** Another one for another account, and after each change of what it may reach. Null where nothing can be written. */
  readonly current: MessageComposer | null;
  onChange(listener: () => void): () => void;
}

export function connectComposer(
  { clock, random, relays, network, lock, lockIfFree }: ComposerPage,
  people: Pick<ActingPerson, 'account' | 'current'>,
  { records, inbox, ...needs }: ComposerConnection,
): PageComposer {
  const { account } = people;
  const changed = createListeners('message composer');
  let here: { readonly life: Life; readonly composer: MessageComposer } | null = null;
  // For whom a composer is open or about to be. It changes before the composer does, so a step
  // that had to wait can tell whether it is still wanted.
  let writer: string | null = null;
  let ending = Promise.resolve();

  function open(pubkey: string): void {
    const life = createLife();
    const composer = createMessageComposer(life, {
      ...needs,
      clock,
      random,
      signer: sealingSigner(pubkey, { clock, account, reconnect: () => people.current.reconnect() }),
      drafts: createKeptDrafts({ account: pubkey, records: records.of(pubkey, 'drafts'), lock, lockIfFree }),
      unconfirmed: createUnconfirmedMessages(records.of(pubkey, 'unconfirmed'), pubkey),
      publish: (event, urls, { isCurrent, onAccepted }) =>
        publishToPublicRelays({
          event,
          relays: urls,
          isCurrent,
          onAccepted,
          openPool: (url) => relays.pool('nostr-message', [{ url, read: false, write: true }]),
        }),
      inbox: {
        // Looked up at each access, since the inbox may come or go while this composer lives.
        // Without one there are no threads.
        get threads() {
          return inbox()?.threads ?? [];
        },
        recordOutgoing: (outgoing) => inbox()?.recordOutgoing(outgoing),
      },
    });
    composer.onChange(changed.tell);
    here = { life, composer };
  }

  function update(): void {
    const next = network.nostr ? (account.remembered?.pubkey ?? null) : null;
    if (next === writer) return;
    writer = next;
    // `current` is null as soon as this update returns, though the closing may still take a while.
    const ended = here?.life.close();
    here = null;
    // what was being written must lie on the disk before it is read again
    ending = ending.then(() => ended);
    void ending.then(() => {
      // Changes may queue up. When A, none and A again follow before the first step has run, both
      // steps for A find it wanted: the first opens it, the second sees `here` and leaves it.
      if (next !== null && next === writer && !here) open(next);
      changed.tell();
    });
  }

  account.onChange(update);
  network.listen(update);
  // The account may be known already, and then no change would announce it.
  update();
  return {
    get current() {
      return here?.composer ?? null;
    },
    onChange: changed.add,
  };
}
