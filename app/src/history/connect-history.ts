import { createDeletionWriter } from '../../../lib/deletion/deletion-writer.ts';
import { createLife, type Life } from '../../../lib/flow/life.ts';
import { createListeners } from '../../../lib/flow/listeners.ts';
import type { UnsignedEvent } from '../../../lib/nostr/event.ts';
import type { ActingPerson } from '../account/acting-person.ts';
import { sealingSigner } from '../account/sealing-signer.ts';
import { shortNpub } from '../account/short-npub.ts';
import { holdPublicHistory } from '../home-server/public-history.ts';
import type { RoomRoutes } from '../home-server/room-routes.ts';
import type { Page } from '../open/page.ts';
import { migrationBoxes } from '../people/boxes/migration-boxes.ts';
import type { PageInbox } from '../people/inbox/connect-inbox.ts';
import type { PeopleInbox } from '../people/inbox/people-inbox.ts';
import type { KnownPeople } from '../people/known-people.ts';
import { type SignerStep, signerFailure } from '../people/write/signer-step.ts';
import { signPublicDeletion } from './delete-item.ts';
import { createHistoryIndex } from './history-index.ts';
import { createHistoryIndexStore } from './index-store.ts';
import { openBox } from './open-box.ts';
import { createRecovery, type HistoryNeeds, type Recovery } from './recovery.ts';
import { createHistorySearch, type HistorySearch } from './search.ts';

type AccountHistory = { readonly recovery: Recovery; readonly search: HistorySearch };

/** The history that the acting account may bring home and search. */
export interface WindowHistory {
  /** Another object for another account; null while there is none. */
  readonly current: AccountHistory | null;
  onChange(listener: () => void): () => void;
}

type HistoryParts = {
  readonly people: Pick<ActingPerson, 'account' | 'current'>;
  readonly known: KnownPeople;
  readonly inbox: Pick<PageInbox, 'current' | 'openPool'>;
  readonly routes: Pick<RoomRoutes, 'permissions' | 'unreadable' | 'onChange'>;
};

export function connectHistory(page: Page, parts: HistoryParts): WindowHistory {
  const { account } = parts.people;
  const changed = createListeners('history');
  let here: { readonly pubkey: string; readonly life: Life; readonly history: AccountHistory } | null = null;

  function update(): void {
    const pubkey = account.remembered?.pubkey ?? null;
    if (pubkey !== (here?.pubkey ?? null)) {
      void here?.life.close();
      const life = createLife();
      here = pubkey === null ? null : { pubkey, life, history: openHistory(life, pubkey, page, parts) };
      here?.history.recovery.onChange(changed.tell);
      here?.history.search.onChange(changed.tell);
      const boxes = parts.known.current?.boxes;
      if (boxes) life.onClose(boxes.onChange(changed.tell));
    }
    changed.tell();
  }

  account.onChange(update);
  parts.known.onChange(changed.tell);
  update();
  return {
    get current() {
      return here?.history ?? null;
    },
    onChange: changed.add,
  };
}

const INDEX = 'quendle-history-index-v1';

function openHistory(life: Life, pubkey: string, page: Page, parts: HistoryParts): AccountHistory {
  const { clock, random, relays, network, largeRecords, lockIfFree, dialogs } = page;
  const { people, known, inbox, routes } = parts;
  const signer = sealingSigner(pubkey, { clock, account: people.account, reconnect: () => people.current.reconnect() });
  const configured = () => relays.configuration('default');
  const readable = () => configured().flatMap(({ url, read }) => (read ? url : []));
  /** `copy` is what the signer is asked for, as the person reads it. */
  const asked = (signal: AbortSignal, copy: string) => {
    const isWanted = () => !signal.aborted;
    const orSay = (verb: SignerStep['verb']) => (error: unknown) => {
      throw new Error(signerFailure(error, { verb, copy }));
    };
    return {
      pubkey,
      encrypt: (peer: string, text: string) => signer.encrypt(peer, text, isWanted).catch(orSay('encrypt')),
      signEvent: (event: UnsignedEvent) => signer.signEvent(event, isWanted).catch(orSay('sign')),
    };
  };
  const ownInbox = (): PeopleInbox => {
    if (!inbox.current) throw new Error('Sign in again to go on.');
    return inbox.current;
  };

  const needs: HistoryNeeds = {
    account: pubkey,
    clock,
    lockIfFree,
    dialogs,
    records: largeRecords.of(pubkey, 'history'),
    index: createHistoryIndex({
      clock,
      store: createHistoryIndexStore(() => largeRecords.databaseName(pubkey, INDEX)),
    }),
    boxes: () => (known.current ? migrationBoxes(pubkey, known.current.boxes.proved()) : []),
    async openBox(node, signal) {
      const inboxHere = ownInbox();
      const pool = relays.pool('default');
      const box = await openBox({
        account: pubkey,
        node,
        relays: readable(),
        clock,
        random,
        signer: asked(signal, 'the message to your box'),
        inbox: inboxHere,
        openPool: inbox.openPool,
        publish: (event) => pool.publish(event),
      });
      return {
        ...box,
        close() {
          box.close();
          pool.close();
        },
      };
    },
  };

  const recovery = createRecovery(life, {
    ...needs,
    inbox: ownInbox,
    relays: readable,
    hold: (end) => holdPublicHistory({ routes, network }, end),
    nameOf(other) {
      const name = known.nameOf(other);
      return name ? `${name} (${shortNpub(other)})` : shortNpub(other);
    },
  });
  const search = createHistorySearch(life, {
    ...needs,
    recovery,
    isBlocked: known.isBlocked,
    async deletePublicly(event, signal) {
      const urls = configured().flatMap(({ url, write, circle }) => (write && !circle ? url : []));
      if (urls.length === 0) return null;
      const request = await signPublicDeletion(asked(signal, 'the public deletion request'), clock, event);
      const pool = relays.pool('default');
      try {
        return await createDeletionWriter({ pool, clock, signal }).publish(urls, request);
      } finally {
        pool.close();
      }
    },
  });
  return { recovery, search };
}
