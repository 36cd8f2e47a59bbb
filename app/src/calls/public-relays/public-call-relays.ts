import {
  type AdvertWatermarks,
  createAdvertWatermarks,
  readWatermark,
  type Watermark,
} from '../../../../lib/calls/public-relays/advert-watermarks.ts';
import { isPublicHost, type PublicRelayAdvert } from '../../../../lib/calls/public-relays/relay-advert.ts';
import { isHexKey, isRecord } from '../../../../lib/check.ts';
import { type Clock, nowSeconds, type Seconds } from '../../../../lib/flow/clock.ts';
import type { NostrEvent } from '../../../../lib/nostr/event.ts';
import { readRecord, writeRecord } from '../../records/records.ts';
import type { DeviceStore } from '../../records/stores.ts';
import { type PublicRelayLogin, requestRelayCredentials } from './relay-login.ts';

export type PublicCallRelaysNeeds = {
  readonly store: DeviceStore;
  readonly clock: Clock;
  /** Fetches from public web addresses. */
  readonly load: typeof fetch;
  /** Asks the person's Nostr relays. */
  search(now: Seconds): Promise<readonly NostrEvent[]>;
};

/** A relay as the person sees it in the list. */
export type ListedRelay = {
  readonly key: string;
  readonly shortKey: string;
  readonly host: string;
  readonly region?: string | undefined;
  /** The operator's own words. */
  readonly note?: string | undefined;
  readonly privacy?: string | undefined;
  /** It was the last that worked here. */
  readonly isLastGood: boolean;
  /** The kept relay had the same address, and another key. */
  readonly hasNewKey: boolean;
};

/** Call relays that strangers run for everyone. No server is asked before the person has turned this on. */
export type PublicCallRelays = {
  readonly isOn: boolean;
  /** Forgets everything, also when it is turned on. */
  turn(on: boolean): void;
  /** The time of the last search, by the steady clock. Null when there was none since this was turned on. */
  readonly searchedAt: number | null;
  /** Looks for relays. Two who ask at once get one answer. */
  discover(): Promise<readonly ListedRelay[]>;
  listing(): readonly ListedRelay[];
  /** What the person has chosen: for as long as the window is open, and for good once it has worked. */
  readonly chosen: string | null;
  select(key: string): void;
  forgetChoice(): void;
  /** The relays that a call may try, the chosen one first. */
  candidates(): readonly string[];
  isKnown(key: string): boolean;
  /** A login of the relay: the one that it has given, unless a fresh one is asked for. */
  login(key: string, isFresh?: boolean): Promise<PublicRelayLogin>;
  /** The next call gets another one, so that the operator cannot tell that the two are one person's. */
  dropLogin(key: string): void;
  /** Something has passed through it. */
  markGood(key: string): void;
};

type KeptState = {
  readonly lastGood: { readonly key: string; readonly host: string } | null;
  readonly watermarks: readonly Watermark[];
};

const RECORD = 'quendle.public-call-relays.v1';
const MOST_LISTED = 64;
/** What ends sooner is asked for anew. */
const USABLE_SECONDS = 120;
/** They show nothing, and could make one text pass for another. */
const INVISIBLE = /[\p{C}\u115f\u1160\u2028\u2029\u3164\uffa0]/gu;

export function createPublicCallRelays({ store, clock, load, search }: PublicCallRelaysNeeds): PublicCallRelays {
  let state = readState(store);
  let adverts = createAdvertWatermarks(state?.watermarks ?? []);
  let selected: string | null = null;
  let searchedAt: number | null = null;
  let searching: Promise<readonly ListedRelay[]> | null = null;
  const logins = new Map<string, PublicRelayLogin>();
  const now = () => nowSeconds(clock);

  function save(lastGood: KeptState['lastGood']): void {
    if (!state) return;
    state = { lastGood, watermarks: adverts.kept(now()) };
    try {
      writeRecord(store, RECORD, { v: 1, on: true, ...(lastGood && { lastGood }), watermarks: state.watermarks });
    } catch (error) {
      console.warn('What is known of public call relays could not be kept:', error);
    }
  }

  const find = (key: string) => adverts.open(now()).find(({ publicKey }) => publicKey === key);
  const lastGood = () => state?.lastGood ?? null;

  function listing(): readonly ListedRelay[] {
    if (!state) return [];
    const good = lastGood();
    return adverts
      .open(now())
      .flatMap((advert) => rowOf(advert, good) ?? [])
      .sort((a, b) => Number(b.isLastGood) - Number(a.isLastGood) || compare(a.host, b.host) || compare(a.key, b.key))
      .slice(0, MOST_LISTED);
  }

  async function look(asked: AdvertWatermarks): Promise<readonly ListedRelay[]> {
    const found = await search(now());
    // it was turned off meanwhile
    if (asked !== adverts || !state) return [];
    for (const event of found) adverts.accept(event, now());
    searchedAt = clock.steadyMs();
    save(lastGood());
    return listing();
  }

  return {
    get isOn() {
      return state !== null;
    },
    get searchedAt() {
      return searchedAt;
    },
    get chosen() {
      return selected ?? lastGood()?.key ?? null;
    },
    turn(on) {
      [selected, searchedAt, searching] = [null, null, null];
      logins.clear();
      adverts = createAdvertWatermarks([]);
      state = on ? { lastGood: null, watermarks: [] } : null;
      if (on) save(null);
      else store.remove(RECORD);
    },
    discover() {
      if (!state) return Promise.reject(new Error('Public call relays are off.'));
      const search = searching ?? look(adverts);
      searching = search;
      const forget = () => {
        if (searching === search) searching = null;
      };
      search.then(forget, forget);
      return search;
    },
    listing,
    select(key) {
      selected = find(key) ? key : null;
    },
    forgetChoice() {
      selected = null;
      logins.clear();
      save(null);
    },
    candidates: () => [...new Set([selected, lastGood()?.key ?? null])].filter((key) => key !== null),
    isKnown: (key) => find(key) !== undefined,
    async login(key, isFresh = false) {
      const known = logins.get(key);
      if (known && !isFresh && known.expiresAt > now() + USABLE_SECONDS) return known;
      const advert = find(key);
      const asked = adverts;
      if (!advert || !state) throw new Error('This public call relay is not offered now.');
      const login = await requestRelayCredentials(advert, { load, clock });
      if (asked !== adverts) throw new Error('Public call relays were turned off.');
      logins.set(key, login);
      return login;
    },
    dropLogin: (key) => void logins.delete(key),
    markGood(key) {
      const host = find(key)?.offer?.host;
      if (host) save({ key, host });
    },
  };
}

const compare = (a: string, b: string) => Number(a > b) - Number(a < b);

function rowOf(
  { publicKey: key, offer, region, privacy }: PublicRelayAdvert,
  good: KeptState['lastGood'],
): ListedRelay | null {
  if (!offer) return null;
  return {
    key,
    host: offer.host,
    region,
    privacy,
    shortKey: `${key.slice(0, 8)}…${key.slice(-4)}`,
    note: offer.note?.replace(INVISIBLE, '').trim() || undefined,
    isLastGood: good?.key === key,
    hasNewKey: good !== null && good.key !== key && good.host === offer.host,
  };
}

/** Null when it is off. */
function readState(store: DeviceStore): KeptState | null {
  return readRecord(store, RECORD, (value) => {
    if (!isRecord(value) || value.v !== 1 || value.on !== true || !Array.isArray(value.watermarks)) return null;
    const { lastGood } = value;
    const isGood = isRecord(lastGood) && isHexKey(lastGood.key) && isPublicHost(`${lastGood.host}`);
    return {
      lastGood: isGood ? { key: `${lastGood.key}`, host: `${lastGood.host}` } : null,
      watermarks: value.watermarks.flatMap((each) => readWatermark(each) ?? []),
    };
  });
}
