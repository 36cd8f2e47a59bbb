import { type Clock, nowSeconds, type Seconds } from '../../../../lib/flow/clock.ts';
import { createListeners } from '../../../../lib/flow/listeners.ts';
import { isNewer, type NostrEvent } from '../../../../lib/nostr/event.ts';
import { copiesFilter, eventsInCopy } from '../../../../lib/nostr/event-copies.ts';
import { INBOX_RELAYS_KIND, inboxRelaysOf } from '../../../../lib/nostr/inbox-relays.ts';
import { hasAnswered, type PoolView } from '../../relays/pool-view.ts';
import { type KeptLists, liesAhead } from './kept-lists.ts';

/** Where somebody reads private messages, as they have published it. */
export type PublishedInbox = {
  /** Empty when they have published none. */
  readonly relays: readonly string[];
  /** 0 without a list. */
  readonly createdAt: Seconds;
};

/**
 * By person. Null for a person about whom no relay has answered, and of whom this device has kept nothing: silence does not mean that they
 * have no inbox.
 */
export type PublishedInboxes = ReadonlyMap<string, PublishedInbox | null>;

export interface NostrDirectory {
  /**
   * Answers half a second after the last missing list has come, and after eight seconds in any case. A list that has been known for
   * long is given at once, and asked for anew.
   */
  lookUp(pubkeys: readonly string[]): Promise<PublishedInboxes>;
  /** A list that was published here. */
  learn(list: NostrEvent): void;
  /** Told of somebody whose list came after the answer, or is another one now. */
  onNews(listener: (pubkey: string) => void): () => void;
  /** Whoever is asked for next is looked up anew. */
  forget(): void;
}

export type DirectoryNeeds = {
  readonly clock: Clock;
  /** A way to the relays on which people publish such lists. Throws when none may be reached. */
  openPool(): DirectoryPool;
  /** Without it, people cannot be reached when relays have lost their lists. */
  readonly kept?: KeptLists | undefined;
};

type DirectoryPool = Pick<PoolView, 'subscribe' | 'query' | 'health' | 'close'>;

const LONGEST_WAIT_MS = 8_000;
const COPIES_MS = 3_000;
/** Another relay may have a newer list. */
const AFTER_LAST_LIST_MS = 500;
const KEPT_MS = 300_000;
const KEPT_WITHOUT_LIST_MS = 30_000;
const MOST_LISTS = 8;

/** `until` is 0 for a list that is only kept here: relays may have a newer one, and are waited for. */
type Known = { readonly list: NostrEvent | null; readonly until: number };

/** One question. It stays until somebody has answered it, also after whoever asked has gone on. */
type Question = { readonly answer: Promise<void>; isAwaited: boolean; end(): void };

export function createNostrDirectory({ clock, openPool, kept }: DirectoryNeeds): NostrDirectory {
  const known = new Map<string, Known>();
  /** By the people that it is about. */
  const questions = new Map<string, Question>();
  const news = createListeners<[string]>('directory');

  const isFresh = (pubkey: string) => (known.get(pubkey)?.until ?? 0) > clock.steadyMs();
  /** Null also for a list that was learnt while this clock was ahead. */
  function listOf(pubkey: string): NostrEvent | null {
    const list = known.get(pubkey)?.list;
    return list && !liesAhead(list, clock) ? list : null;
  }
  /** No relay has given even an older list of theirs. */
  const isMissing = (pubkey: string) => !listOf(pubkey) || known.get(pubkey)?.until === 0;

  function newestOf(list: NostrEvent): NostrEvent {
    const before = listOf(list.pubkey);
    return before && !isNewer(list, before) ? before : list;
  }

  function learn(list: NostrEvent): void {
    if (liesAhead(list, clock)) return;
    const { pubkey } = list;
    const before = listOf(pubkey);
    const newest = newestOf(list);
    known.set(pubkey, { list: newest, until: clock.steadyMs() + KEPT_MS });
    // also one that is known: another account may have asked for it here
    kept?.keep(newest);
    if (newest !== before) news.tell(pubkey);
  }

  async function recall(pubkey: string): Promise<void> {
    const list = await kept?.read(pubkey);
    if (list && newestOf(list) === list) known.set(pubkey, { list, until: 0 });
  }

  /** Asks the relays that have answered for copies: they may have deleted the lists for their age. */
  async function readCopies(pool: DirectoryPool, pubkeys: readonly string[]): Promise<void> {
    if (pubkeys.length === 0) return;
    const terms = pubkeys.map((account) => ({ account, subject: 'inbox' }) as const);
    const relays = pool.health().filter(({ readEvidence }) => readEvidence === 'confirmed');
    const answers = await Promise.allSettled(
      relays.map(({ url }) => pool.query(url, terms.map(copiesFilter), COPIES_MS)),
    );
    const given = answers.flatMap((answer) => (answer.status === 'fulfilled' ? answer.value.events : []));
    // strangers may have filled them, and to read each as often as there are relays would stop the window for seconds
    const copies = new Map(given.map((copy) => [copy.id, copy])).values();
    const isWanted = (event: NostrEvent) => event.kind === INBOX_RELAYS_KIND && newestOf(event) === event;
    for (const copy of copies) for (const each of terms) eventsInCopy(copy, each, isWanted).forEach(learn);
  }

  function inboxOf(pubkey: string): PublishedInbox | null {
    if (!known.has(pubkey)) return null;
    const list = listOf(pubkey);
    return { relays: list ? inboxRelaysOf([list], pubkey, nowSeconds(clock)) : [], createdAt: list?.created_at ?? 0 };
  }

  function queryNostrDirectory(pubkeys: readonly string[]): Promise<void> {
    const key = pubkeys.join();
    const same = questions.get(key);
    if (same?.isAwaited) return same.answer;
    same?.end();

    const pool = openPool();
    const unheard = new Set(pubkeys);
    const missing = new Set(pubkeys.filter(isMissing));
    let resolve = () => {};
    const answer = new Promise<void>((done) => {
      resolve = done;
    });
    const answered = () => {
      question.isAwaited = false;
      resolve();
    };
    let isEnding = false;
    let stopWaiting = clock.later(() => (hasAnswered(pool) ? void finish() : answered()), LONGEST_WAIT_MS);
    const question: Question = {
      answer,
      isAwaited: true,
      end() {
        questions.delete(key);
        stopWaiting();
        pool.close();
        answered();
      },
    };
    questions.set(key, question);
    pool.subscribe(
      [{ kinds: [INBOX_RELAYS_KIND], authors: pubkeys, limit: MOST_LISTS }],
      (list) => {
        learn(list);
        unheard.delete(list.pubkey);
        if (!missing.delete(list.pubkey) || missing.size > 0) return;
        stopWaiting();
        stopWaiting = clock.later(answered, AFTER_LAST_LIST_MS);
      },
      () => void (hasAnswered(pool) && finish()),
    );

    async function finish(): Promise<void> {
      if (isEnding) return;
      isEnding = true;
      await readCopies(pool, [...unheard]);
      if (questions.get(key) !== question) return;
      for (const pubkey of unheard) {
        known.set(pubkey, { list: listOf(pubkey), until: clock.steadyMs() + KEPT_WITHOUT_LIST_MS });
        news.tell(pubkey);
      }
      question.end();
      for (const list of pubkeys.flatMap((pubkey) => listOf(pubkey) ?? [])) kept?.giveBack(list);
    }
    return answer;
  }

  return {
    async lookUp(pubkeys) {
      const toAsk = pubkeys.filter((pubkey) => !isFresh(pubkey));
      await Promise.all(toAsk.map(recall));
      const asked = toAsk.length > 0 ? queryNostrDirectory(toAsk) : null;
      if (toAsk.some(isMissing)) await asked;
      return new Map(pubkeys.map((pubkey) => [pubkey, inboxOf(pubkey)]));
    },
    learn,
    onNews: news.add,
    forget() {
      known.clear();
      for (const { end } of [...questions.values()]) end();
    },
  };
}
