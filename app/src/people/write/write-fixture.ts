/*
 * Plays out one account writing to another without network, browser storage or a real signer.
 * `createWritingAnn` returns a mutable `world` whose signer, relays, inboxes and blocked set tests
 * change, and `start` builds a composer on top of it. Records, locks and news listeners live
 * outside `start`, so a second start finds what the first left behind, or competes with it like
 * another tab. An event passes through `world.relay` into `arrived`, from where `benReads`
 * decrypts it with Ben's key.
 */
import { conversationKey, decryptNip44, encryptNip44 } from '../../../../lib/crypto/nip44.ts';
import { publicKeyOf } from '../../../../lib/crypto/nostr-keys.ts';
import { type Clock, nowSeconds } from '../../../../lib/flow/clock.ts';
import { createLife } from '../../../../lib/flow/life.ts';
import { createListeners } from '../../../../lib/flow/listeners.ts';
import type { Lock, LockIfFree } from '../../../../lib/flow/lock.ts';
import { readGiftWrap } from '../../../../lib/gift-wrap/layers.ts';
import { openInboxCopy } from '../../../../lib/gift-wrap/open-copy.ts';
import { type NostrEvent, signEvent } from '../../../../lib/nostr/event.ts';
import type { LargeRecords } from '../../../../lib/storage/large-records.ts';
import type { OutgoingMessage } from '../inbox/people-inbox.ts';
import type { InboxThread } from '../inbox/threads.ts';
import { createKeptDrafts } from './kept-drafts.ts';
import { type ComposerNeeds, createMessageComposer } from './message-composer.ts';
import { createUnconfirmedMessages } from './unconfirmed-messages.ts';

export const ANN = new Uint8Array(32).fill(1);
export const BEN = new Uint8Array(32).fill(2);
export const [ann, ben] = [ANN, BEN].map(publicKeyOf) as [string, string];

/** Ben reads on the first two, Ann on the third. */
export const [ONE, TWO, OWN] = ['one', 'two', 'own'].map((name) => `wss://${name}.example/`) as [
  string,
  string,
  string,
];

function recordsInMemory(): LargeRecords & { readonly kept: ReadonlyMap<string, string> } {
  const kept = new Map<string, string>();
  return {
    kept,
    get: async (name) => kept.get(name) ?? null,
    // A snapshot: later writes do not change what a caller has already read.
    all: async () => new Map(kept),
    async write(changes) {
      for (const [name, text] of changes) text === null ? kept.delete(name) : kept.set(name, text);
    },
  };
}

/** As the engine has them for all tabs: those of one that dies are free. */
function createLocks() {
  const held = new Map<string, object>();
  const freed = createListeners('locks');

  function openTab() {
    const tab = {};
    const free = (name: string) => {
      // A tab that died may still finish its work later. If tab A dies holding "x" and tab B takes
      // it, A's `finally` finds B's tab here and must leave the lock alone.
      if (held.get(name) !== tab) return;
      held.delete(name);
      freed.tell();
    };
    const hold = <T>(name: string, work: () => Promise<T>) => {
      held.set(name, tab);
      return work().finally(() => free(name));
    };
    const lock: Lock = async (name, work) => {
      // All waiters wake on any release, even of another name, so each looks again. Nothing is
      // awaited between the check and `held.set`, so just one of them gets the lock.
      while (held.has(name)) await new Promise<void>((resolve) => void freed.add(resolve));
      return hold(name, work);
    };
    const lockIfFree: LockIfFree = async (name, work) => (held.has(name) ? null : hold(name, work));
    return {
      lock,
      lockIfFree,
      // Gives up the locks only. The life stays open and work that has begun goes on; `end` is
      // what closes the life.
      die() {
        for (const name of [...held.keys()]) free(name);
      },
    };
  }
  return { openTab };
}

/** Ann's program, and the world around it. Tests change what the world does. */
export function createWritingAnn(clock: Clock) {
  const [draftRecords, unconfirmedRecords] = [recordsInMemory(), recordsInMemory()];
  const listeners = new Set<(pubkey: string) => void>();
  const locks = createLocks();
  const world = {
    random: Math.random,
    /** What the signer was asked for. */
    asked: [] as string[],
    /** Everything that it answers goes through here. */
    signer: async <T>(answer: T): Promise<T> => answer,
    inboxes: new Map([
      [ben, { relays: [ONE, TWO] }],
      [ann, { relays: [OWN] }],
    ]) as Map<string, { relays: string[] } | null>,
    /** What a relay does with an event; by default it takes it. */
    relay: async (_url: string, _event: NostrEvent): Promise<void> => {},
    /** Which relay has what. */
    arrived: [] as (readonly [url: string, event: NostrEvent])[],
    recorded: [] as OutgoingMessage[],
    threads: [] as InboxThread[],
    blocked: new Set<string>(),
    hearOf: (pubkey: string) => {
      for (const listener of listeners) listener(pubkey);
    },
    draftRecords,
    unconfirmedRecords,
    /** What Ben reads, each message once. */
    async benReads() {
      // Keyed by event id, so a copy that both ONE and TWO took counts once. A message sealed anew
      // has other ids and would show up twice.
      const copies = new Map(world.arrived.map(([, event]) => [event.id, event]));
      const opened = Array.from(copies.values(), async (event) => {
        const wrap = readGiftWrap(event, ben, nowSeconds(clock));
        const decrypt = async (author: string, payload: string) => decryptNip44(payload, conversationKey(BEN, author));
        const reader = { account: ben, decrypt, isBlocked: () => false, now: () => nowSeconds(clock) };
        const copy = wrap && (await openInboxCopy(wrap, reader));
        return copy?.kind === 'text' ? [copy.message] : [];
      });
      return (await Promise.all(opened)).flat();
    },
    /** Starts her program, also beside one that runs. */
    start() {
      const life = createLife();
      const { die, ...tab } = locks.openTab();
      const needs: ComposerNeeds = {
        clock,
        // Looked up at each call, so a test can replace `world.random` while the program runs. The
        // signer and the relay work the same way.
        random: () => world.random(),
        isPublicRelay: () => true,
        signer: {
          pubkey: ann,
          async encrypt(peer, text) {
            // Noted before the answer, so a request that is never answered is listed too.
            world.asked.push('encrypt');
            return world.signer(encryptNip44(text, conversationKey(ANN, peer)));
          },
          async signEvent(event) {
            world.asked.push('sign');
            return world.signer(signEvent(event, ANN));
          },
        },
        drafts: createKeptDrafts({ account: ann, records: draftRecords, ...tab }),
        unconfirmed: createUnconfirmedMessages(unconfirmedRecords, ann),
        directory: {
          // Null and a missing entry both mean that the relays are not known, and the message says
          // they could not be checked. An empty `relays` list instead means that there is no
          // usable inbox.
          lookUp: async (pubkeys) => new Map(pubkeys.map((pubkey) => [pubkey, world.inboxes.get(pubkey) ?? null])),
          onNews(listener) {
            // Shared by all programs started here, so `hearOf` reaches each one whose life is
            // open. Change `inboxes` before calling it, because the composer looks the relays up
            // again at once.
            listeners.add(listener);
            return () => listeners.delete(listener);
          },
        },
        isBlocked: (pubkey) => world.blocked.has(pubkey),
        async publish(event, relays, { isCurrent, onAccepted }) {
          const attempts = relays.map(async (url) => {
            await world.relay(url, event);
            // Asked after the relay has answered: if the life ended or Ben was blocked meanwhile,
            // the event does not count as arrived.
            if (!isCurrent()) return;
            world.arrived.push([url, event]);
            onAccepted(url);
          });
          // A relay that rejects only lacks the event, while one that never answers keeps
          // `publish` pending, though the others have already reported theirs.
          await Promise.allSettled(attempts);
        },
        inbox: { threads: world.threads, recordOutgoing: (outgoing) => void world.recorded.push(outgoing) },
      };
      return { composer: createMessageComposer(life, needs), end: life.close, die };
    },
  };
  return world;
}

/** For relays and signers that never answer. */
export const never = () => new Promise<never>(() => {});
