import { conversationKey, decryptNip44, encryptNip44 } from '../../../../lib/crypto/nip44.ts';
import { newSecretKey, publicKeyOf } from '../../../../lib/crypto/nostr-keys.ts';
import { type Clock, nowSeconds, pause } from '../../../../lib/flow/clock.ts';
import { createListeners } from '../../../../lib/flow/listeners.ts';
import { GIFT_WRAP_KIND, RUMOR_KIND } from '../../../../lib/gift-wrap/layers.ts';
import { ordinaryRumor, sealCopy } from '../../../../lib/gift-wrap/seal-copy.ts';
import { eventId, type Filter, type NostrEvent, signEvent } from '../../../../lib/nostr/event.ts';
import { matchesAny } from '../../../../lib/nostr/filter.ts';
import { parseJson } from '../../../../lib/parse-json.ts';
import type { LargeRecords } from '../../../../lib/storage/large-records.ts';
import type { InboxSigner } from './inbox-signer.ts';
import { createPeopleInbox, type PeopleInboxNeeds } from './people-inbox.ts';
import type { InboxPool } from './read-relay.ts';

const noTags: readonly (readonly string[])[] = [];

/** Somebody with a key, who writes as any application does. */
export function createWriter(clock: Clock, random: () => number, secretKey = newSecretKey()) {
  const pubkey = publicKeyOf(secretKey);
  const signer = {
    pubkey,
    encrypt: async (peer: string, text: string) => encryptNip44(text, conversationKey(secretKey, peer)),
    signEvent: async (event: Parameters<typeof signEvent>[0]) => signEvent(event, secretKey),
  };
  return {
    pubkey,
    secretKey,
    async writes(peer: string, text: string, { sentAt = nowSeconds(clock), reader = peer, tags = noTags } = {}) {
      const plain = ordinaryRumor(pubkey, peer, text, sentAt);
      const marked = { ...plain, tags: [...plain.tags, ...tags] };
      const rumor = { ...marked, id: eventId(marked) };
      return { rumor, copy: await sealCopy(rumor, reader, { signer, now: nowSeconds(clock), random }) };
    },
  };
}

/** A wrap that holds nothing, as anybody can make it. */
export function emptyCopy(reader: string, createdAt: number): NostrEvent {
  const content = encryptNip44(`{"kind":1,"content":"${'x'.repeat(99)}"}`, conversationKey(newSecretKey(), reader));
  return signEvent({ kind: GIFT_WRAP_KIND, created_at: createdAt, tags: [['p', reader]], content }, newSecretKey());
}

export type InboxRelay = ReturnType<typeof createInboxRelay>;

/** The inbox of whoever has this signer, on these relays. Nobody is followed or blocked, unless the needs say so. */
export function openInbox(
  relays: readonly InboxRelay[],
  needs: Pick<PeopleInboxNeeds, 'account' | 'clock' | 'records' | 'signer'> & Partial<PeopleInboxNeeds>,
) {
  const urls = relays.map(({ url }) => url);
  const inbox = createPeopleInbox({
    lock: (_name, work) => work(),
    relays: {
      directory: {
        lookUp: async ([pubkey = '']) => new Map([[pubkey, { relays: urls, createdAt: 1 }]]),
        onNews: () => () => {},
        learn() {},
        forget() {},
      },
      isPublicRelay: () => true,
      openPool: (url) => (relays.find((relay) => relay.url === url) as InboxRelay).openPool(),
    },
    conditions: () => ({ mayUseRelays: true, isOn: true, isOnline: true, isVisible: true }),
    ready: Promise.resolve(),
    isContact: () => false,
    isBlocked: () => false,
    keepInvitation: async () => 'later',
    ...needs,
  });
  inbox.update();
  return inbox;
}

type Subscription = { readonly filters: readonly Filter[]; deliver(event: NostrEvent, isStored: boolean): void };

const SILENT_AFTER_MS = 8_000;

/** A relay with moods. */
export function createInboxRelay(clock: Clock, url: string) {
  const events = new Map<string, NostrEvent>();
  const subscriptions = new Set<Subscription>();
  const connection = createListeners();
  let isAway = false;
  const relay = {
    url,
    events,
    /** It gives no more at once, whatever it is asked for. */
    most: 500,
    /** Runs before it answers. */
    prepare: () => {},
    get isAway() {
      return isAway;
    },
    setAway(next: boolean): void {
      if (next === isAway) return;
      isAway = next;
      connection.tell();
      // a connection that comes back asks again
      if (!isAway) for (const each of subscriptions) giveStored(each);
    },
    take(event: NostrEvent): void {
      events.set(event.id, event);
      if (isAway) return;
      for (const each of subscriptions) if (matchesAny(each.filters, event)) each.deliver(event, false);
    },
    openPool,
  };
  return relay;

  function stored(filters: readonly Filter[]): readonly NostrEvent[] {
    relay.prepare();
    const limit = Math.min(relay.most, filters[0]?.limit ?? relay.most);
    const found = [...events.values()].filter((event) => matchesAny(filters, event));
    return found.sort((a, b) => b.created_at - a.created_at).slice(0, limit);
  }

  function giveStored(subscription: Subscription): void {
    for (const event of stored(subscription.filters)) subscription.deliver(event, true);
  }

  function openPool(): InboxPool {
    const own = new Set<Subscription>();
    const endings: (() => void)[] = [];
    const answered = () => pause(clock, isAway ? SILENT_AFTER_MS : 40);
    return {
      get connected() {
        return !isAway;
      },
      onConnection(listener) {
        endings.push(connection.add(listener));
        return () => {};
      },
      subscribe(filters, onEvent, onStoredEnd) {
        const seen = new Set<string>();
        const subscription: Subscription = {
          filters,
          deliver(event, isStored) {
            if (!seen.has(event.id) && own.has(subscription)) onEvent(event, url, isStored);
            seen.add(event.id);
          },
        };
        own.add(subscription);
        subscriptions.add(subscription);
        void answered().then(() => {
          if (!isAway) giveStored(subscription);
          if (own.has(subscription)) onStoredEnd?.();
        });
        return () => {};
      },
      async query(_url, filters) {
        await answered();
        return isAway ? { events: [], complete: false } : { events: stored(filters), complete: true };
      },
      health: () => [],
      identify() {},
      close() {
        for (const subscription of own) subscriptions.delete(subscription);
        own.clear();
        for (const end of endings) end();
      },
    };
  }
}

const ANSWERS_WITHIN_MS = 15_000;

/** A signer on a phone. `opened` counts by its id how often it gave a message. */
export function createPhone(clock: Clock, secretKey: Uint8Array) {
  const opened = new Map<string, number>();
  const phone = {
    /** `locked`: it answers that it cannot. `busy`: so it does when it is asked for two things at once. */
    mood: 'awake' as 'awake' | 'asleep' | 'refuses' | 'locked' | 'busy',
    delayMs: 50,
    /** Questions so far, and those that wait for their answer. */
    asked: 0,
    open: 0,
    opened: opened as ReadonlyMap<string, number>,
  };
  const signer: InboxSigner = {
    isHere: false,
    async decrypt(author, payload) {
      phone.asked++;
      phone.open++;
      const isLocked = phone.mood === 'locked' || (phone.mood === 'busy' && phone.open > 1);
      await pause(clock, phone.mood === 'asleep' ? ANSWERS_WITHIN_MS : phone.delayMs);
      phone.open--;
      if (isLocked) throw new Error('database is locked');
      if (phone.mood === 'asleep') throw new Error('trouble');
      if (phone.mood === 'refuses') throw new Error('refused');
      const text = decryptNip44(payload, conversationKey(secretKey, author));
      const { id, kind } = parseJson(text) as NostrEvent;
      if (kind === RUMOR_KIND) opened.set(id, (opened.get(id) ?? 0) + 1);
      return text;
    },
    judge: (failure) => {
      const { message } = failure as Error;
      return message === 'trouble' || message === 'refused' ? message : 'unclear';
    },
  };
  return Object.assign(phone, { signer });
}

export function createMemoryRecords() {
  const kept = new Map<string, string>();
  const records = {
    kept: kept as ReadonlyMap<string, string>,
    isFull: false,
    /** In characters. */
    written: 0,
    get: async (name: string) => kept.get(name) ?? null,
    all: async () => new Map(kept),
    async write(changes: ReadonlyMap<string, string | null>) {
      if (records.isFull) throw new Error('The disk is full.');
      for (const [name, text] of changes) {
        records.written += text?.length ?? 0;
        if (text === null) kept.delete(name);
        else kept.set(name, text);
      }
    },
  };
  return records satisfies LargeRecords;
}
