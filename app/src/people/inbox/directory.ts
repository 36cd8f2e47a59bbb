import { type Clock, nowSeconds, type Seconds } from '../../../../lib/flow/clock.ts';
import { createListeners } from '../../../../lib/flow/listeners.ts';
import { isNewer, type NostrEvent } from '../../../../lib/nostr/event.ts';
import { INBOX_RELAYS_KIND, inboxRelaysOf } from '../../../../lib/nostr/inbox-relays.ts';
import { hasAnswered, type PoolView } from '../../relays/pool-view.ts';

/** Where somebody reads private messages, as they have published it. */
export type PublishedInbox = {
  /** Empty when they have published none. */
  readonly relays: readonly string[];
  /** 0 without a list. */
  readonly createdAt: Seconds;
};

/** By person. Null for somebody about whom nobody has answered: silence does not mean that they have no inbox. */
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
  openPool(): Pick<PoolView, 'subscribe' | 'health' | 'close'>;
};

const LONGEST_WAIT_MS = 8_000;
/** Another relay may have a newer list. */
const AFTER_LAST_LIST_MS = 500;
const KEPT_MS = 300_000;
const KEPT_WITHOUT_LIST_MS = 30_000;
const MOST_LISTS = 8;
/** Clocks differ by as much. */
const AHEAD_SECONDS = 60;

type Known = { readonly list: NostrEvent | null; readonly until: number };

/** One question. It stays until somebody has answered it, also after whoever asked has gone on. */
type Question = { readonly answer: Promise<void>; isAwaited: boolean; end(): void };

export function createNostrDirectory({ clock, openPool }: DirectoryNeeds): NostrDirectory {
  const known = new Map<string, Known>();
  /** By the people that it is about. */
  const questions = new Map<string, Question>();
  const news = createListeners<[string]>('directory');

  const isFresh = (pubkey: string) => (known.get(pubkey)?.until ?? 0) > clock.steadyMs();
  /** Not even an older list of theirs is known. */
  const isMissing = (pubkey: string) => !known.get(pubkey)?.list;

  function learn(list: NostrEvent): void {
    if (list.created_at > nowSeconds(clock) + AHEAD_SECONDS) return;
    const before = known.get(list.pubkey)?.list;
    const isNews = !before || isNewer(list, before);
    known.set(list.pubkey, { list: isNews ? list : before, until: clock.steadyMs() + KEPT_MS });
    if (isNews) news.tell(list.pubkey);
  }

  function inboxOf(pubkey: string): PublishedInbox | null {
    const entry = known.get(pubkey);
    if (!entry) return null;
    const { list } = entry;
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
    let stopWaiting = clock.later(answered, LONGEST_WAIT_MS);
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
      () => {
        if (!hasAnswered(pool)) return;
        for (const pubkey of unheard) {
          const list = known.get(pubkey)?.list ?? null;
          known.set(pubkey, { list, until: clock.steadyMs() + KEPT_WITHOUT_LIST_MS });
          news.tell(pubkey);
        }
        // later: it may be told during the call that subscribes
        queueMicrotask(() => questions.get(key) === question && question.end());
      },
    );
    return answer;
  }

  return {
    async lookUp(pubkeys) {
      const toAsk = pubkeys.filter((pubkey) => !isFresh(pubkey));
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
