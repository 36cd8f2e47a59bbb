import { isRecord } from '../../../../lib/check.ts';
import { createListeners } from '../../../../lib/flow/listeners.ts';
import { parseJson } from '../../../../lib/parse-json.ts';
import type { DeviceStore } from '../../records/stores.ts';
import type { PoolView } from '../../relays/pool-view.ts';
import type { PublicNetwork } from '../../relays/relay-connections.ts';

/**
 * `nostr`: the account may use public relays, for its rooms, its profile and what follows it from device to device.
 * `private-invitations`: only private groups, paired nodes and the signer.
 */
export type NetworkMode = 'nostr' | 'private-invitations';

/** What the account may reach. Everything public asks here first, and ends when the choice changes. */
export interface AccountNetwork extends PublicNetwork {
  /** Read anew each time: another window may have chosen. */
  readonly mode: NetworkMode;
  readonly nostr: boolean;
  /** False while a choice could not be saved. Until then this window stays private. */
  readonly persisted: boolean;
  /** Looks whether another window has chosen, and tells the listeners. */
  refresh(): void;
  /** Throws the sentence that is shown. */
  choose(mode: NetworkMode): void;
  /** Gives a test that holds as long as the account may use public relays without a break. */
  current(): () => boolean;
  /** Throws the sentence that is shown. */
  requireNostr(): void;
  /** Fetches from public web addresses, as far as the choice allows it. */
  readonly fetch: typeof fetch;
}

export type AccountNetworkNeeds = {
  readonly store: DeviceStore;
  readonly load: typeof fetch;
  /** The mode that holds until the person chooses one. */
  readonly byDefault?: NetworkMode;
};

type Choice = { readonly mode: NetworkMode; readonly revision: string };

export const NETWORK_RECORD = 'quendle.account-network.v1';

const MODES: readonly unknown[] = ['nostr', 'private-invitations'] satisfies NetworkMode[];
const REVISION = /^[0-9a-f]{8}(-[0-9a-f]{4}){3}-[0-9a-f]{12}$/;

/** Why something public does not go now. */
export const NEEDS_NOSTR =
  'This feature uses public Nostr relays and exposes account or contact keys. Open Account network and choose Enable ' +
  'Nostr to use it. Local data and pending sync are kept.';
const NOT_SAVED =
  'Account network choice could not be saved. Private mode remains held in this tab; retry saving before closing it.';

export function createAccountNetwork({ store, load, byDefault = 'nostr' }: AccountNetworkNeeds): AccountNetwork {
  const listeners = createListeners('account network');
  const views = new Set<PoolView>();
  let isHeld = false;
  let choice = read();
  let generation = 0;
  let end = new AbortController();

  function read(): Choice {
    if (isHeld) return privateBecause('held');
    try {
      return readChoice(store.get(NETWORK_RECORD), byDefault);
    } catch {
      return privateBecause('unavailable');
    }
  }

  function refresh(): void {
    const next = read();
    if (next.mode === choice.mode && next.revision === choice.revision) return;
    choice = next;
    generation += 1;
    end.abort();
    end = new AbortController();
    for (const view of views) view.close();
    views.clear();
    listeners.tell();
  }

  const mode = () => {
    refresh();
    return choice.mode;
  };

  function requireNostr(): void {
    if (mode() !== 'nostr') throw new Error(NEEDS_NOSTR);
  }

  function current(): () => boolean {
    refresh();
    const { signal } = end;
    return () => mode() === 'nostr' && !signal.aborted;
  }

  return {
    get mode() {
      return mode();
    },
    get nostr() {
      return mode() === 'nostr';
    },
    get persisted() {
      return !isHeld;
    },
    get generation() {
      refresh();
      return generation;
    },
    refresh,
    choose(next) {
      if (!MODES.includes(next)) throw new Error('Invalid account network mode');
      isHeld = true;
      const revision = crypto.randomUUID();
      try {
        store.set(NETWORK_RECORD, JSON.stringify({ v: 1, mode: next, revision }));
        isHeld = readChoice(store.get(NETWORK_RECORD), byDefault).revision !== revision;
      } catch (error) {
        console.warn('The account network choice could not be saved:', error);
      }
      refresh();
      if (isHeld) throw new Error(NOT_SAVED);
    },
    listen: listeners.add,
    current,
    requireNostr,
    async fetch(url, options = {}) {
      requireNostr();
      const isCurrent = current();
      const signal = options.signal ? AbortSignal.any([options.signal, end.signal]) : end.signal;
      const [outcome] = await Promise.allSettled([load(url, { ...options, signal })]);
      if (!isCurrent()) throw new Error(NEEDS_NOSTR);
      if (outcome.status === 'rejected') throw outcome.reason;
      return outcome.value;
    },
    publicTransport(open) {
      requireNostr();
      const view = open(current());
      for (const each of views) if (each.closed) views.delete(each);
      views.add(view);
      return view;
    },
  };
}

const privateBecause = (revision: string): Choice => ({ mode: 'private-invitations', revision });

/** What cannot be understood may have been a wish for privacy. */
function readChoice(text: string | null, byDefault: NetworkMode): Choice {
  if (text === null) return { mode: byDefault, revision: '' };
  if (isMode(text)) return { mode: text, revision: `legacy:${text}` };
  const kept = parseJson(text);
  if (!isRecord(kept) || kept.v !== 1 || !isMode(kept.mode)) return privateBecause('invalid');
  if (typeof kept.revision !== 'string' || !REVISION.test(kept.revision)) return privateBecause('invalid');
  return { mode: kept.mode, revision: kept.revision };
}

const isMode = (value: unknown): value is NetworkMode => MODES.includes(value);
