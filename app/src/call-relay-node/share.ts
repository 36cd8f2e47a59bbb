import {
  type CallAccess,
  isPrivateNode,
  isStandardNode,
  type NodePairing,
} from '../../../lib/call-relay-node/call-access.ts';
import { removeWirrelGrant, requestWirrelGrant } from '../../../lib/call-relay-node/grants.ts';
import { deviceRelaySecret } from '../../../lib/call-relay-node/node-keys.ts';
import type { AskNode } from '../../../lib/call-relay-node/node-request.ts';
import { statusOf } from '../../../lib/call-relay-node/request-error.ts';
import {
  fetchWirrelTurnCredentials,
  type LocalAddress,
  NOT_AVAILABLE,
  type NodeTurnLogin,
} from '../../../lib/call-relay-node/turn-login.ts';
import type { TurnLogin } from '../../../lib/calls/ice/turn-settings.ts';
import { publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import { type Clock, every, nowSeconds, pause } from '../../../lib/flow/clock.ts';
import type { Life } from '../../../lib/flow/life.ts';
import type { RoomSession } from '../../../lib/session/room-session.ts';
import { createGrantDevices } from './grant-devices.ts';
import { createNodePause } from './node-pause.ts';
import { createVouching } from './vouching.ts';

/** The person's own node. The relay on this computer also says where it listens here. */
export type OwnNode = NodePairing & { readonly local?: LocalAddress };

export type RelayNodeShareNeeds = {
  readonly session: Pick<
    RoomSession,
    'roomId' | 'participant' | 'device' | 'descriptors' | 'calls' | 'relayDevices' | 'isRemoved' | 'onChange'
  >;
  readonly ask: AskNode;
  readonly clock: Clock;
  /** From 0 to below 1. */
  random(): number;
  readonly deviceSk: Uint8Array;
  readonly pairing: OwnNode | null;
  /** What the room used at the last visit. */
  readonly kept: CallAccess | null;
  retain(access: CallAccess): void;
  /** The others in the room may use the person's own node. */
  readonly sharing: boolean;
  /** Whether the relay of this member may learn where the person is. Null where it is not known whose it is. */
  mayUse(host: string | null): boolean;
  /** The person's own node gave this room no access. */
  ownFailed(): void;
  /** Takes relays on this computer, as in tests. */
  readonly loopbackTurn: boolean;
  /** Calls can use other logins than before. */
  apply(logins: readonly TurnLogin[]): void;
};

/** A relay that cannot be used before the person agrees, and whose it is. */
export type BlockedRelay = { readonly endpoint: string; readonly host: string | null };

/** The call relays that members of a room run, as this device uses them and lends its own. */
export type RelayNodeShare = {
  readonly sharing: boolean;
  readonly blocked: BlockedRelay | null;
  /** The own relay, while others here can use it. */
  readonly hostedEndpoint: string | null;
  /** Whose relay it is that stands there, if this device knows it from the room. */
  testOffer(endpoint: string): { readonly host: string | null; readonly usable: boolean } | null;
  /** Throws the sentence that says why there is none. */
  testLogin(endpoint: string): Promise<TurnLogin>;
  /** Before a call. `wait`: nobody is reached without a relay. Throws the sentence that says why there is none. */
  prepare(wait: boolean): Promise<void>;
  /** False when the node did not confirm that nobody uses it any more. */
  setShare(on: boolean): Promise<boolean>;
  setPairing(pairing: OwnNode | null): void;
  refresh(): Promise<void>;
};

type KeptLogin = { readonly access: CallAccess; readonly login: NodeTurnLogin; readonly fetchedAt: number };

const TICK_MS = 30_000;
const SETTLE_MS = 1000;
const OFFER_MS = 2500;
const RENEW_GRANT_SECONDS = 360;
const RENEW_LOGIN_SECONDS = 90;
const TEST_LOGIN_SECONDS = 60;
/** Whoever lent the relay may not have named this device yet. */
const RETRIES_MS = [3000, 10_000, 30_000];
const RETRY_FOR_MS = 60_000;
const VOUCH_FOR_MS = 600_000;
const REFUSED = 403;

const keyOf = ({ endpoint, token }: CallAccess) => `${endpoint}:${token}`;
const isSameNode = (a: NodePairing | null, b: NodePairing | null) =>
  a?.id === b?.id && a?.endpoint === b?.endpoint && a?.secretKey === b?.secretKey;

export function createRelayNodeShare(life: Life, needs: RelayNodeShareNeeds): RelayNodeShare {
  const { session, ask, clock, random, retain, mayUse, ownFailed, apply, loopbackTurn } = needs;
  const { roomId, participant, device, descriptors, isRemoved } = session;
  const deviceSecret = deviceRelaySecret(needs.deviceSk);
  const ownKey = publicKeyOf(deviceSecret);
  const nodePause = createNodePause(clock);
  const grantDevices = createGrantDevices({ ask, clock, pause: nodePause, ownKey, participant, isRemoved });
  const vouching = createVouching({ ask, clock, pause: nodePause, random, device, ownKey, deviceSecret });
  const logins = new Map<string, KeptLogin>();
  /** Grants that this device has taken back. */
  const revoked = new Set<string>();
  const waiters = new Set<() => void>();
  let { pairing, sharing, kept: inUse } = needs;
  let ownGrant: CallAccess | null = null;
  let roomOffer: CallAccess | null = null;
  /** Raised by all that makes answers under way worthless. */
  let generation = 0;
  let running: Promise<void> | null = null;
  let again = false;
  let given = '[]';
  let lastRefusal = 0;
  let retryFrom = inUse ? clock.steadyMs() : Number.NEGATIVE_INFINITY;
  let retries = 0;
  let stopRetry: (() => void) | null = null;
  let stopRefresh: (() => void) | null = null;
  let stopPublish: (() => void) | null = null;
  let publishedAt = Number.NEGATIVE_INFINITY;
  let roster = '';

  const now = () => nowSeconds(clock);
  const isLive = (access: CallAccess | null): access is CallAccess =>
    access !== null && access.expiresAt > now() && !revoked.has(access.token);
  const isOwn = ({ endpoint }: CallAccess) => endpoint === pairing?.endpoint;
  const others = () => [ownGrant, inUse, roomOffer].filter(isLive);

  /** Null unless exactly one member says that it is theirs. */
  function hostOf({ endpoint, token }: CallAccess): string | null {
    const offers = descriptors.all().filter(({ wirrel }) => wirrel?.endpoint === endpoint && wirrel.token === token);
    const hosts = new Set(offers.flatMap(({ wirrel, participant }) => (wirrel?.relayed ? [] : participant)));
    const [host = null] = hosts;
    return hosts.size === 1 ? host : null;
  }

  const isUsable = (access: CallAccess) => isOwn(access) || (!isPrivateNode(access) && mayUse(hostOf(access)));

  function use(access: CallAccess): void {
    inUse = access;
    retain(access);
    for (const wake of waiters) wake();
  }

  function hearOffer(): void {
    const [newest] = descriptors.all().filter(({ wirrel }) => wirrel);
    const offer = newest?.wirrel;
    if (!offer || (isPrivateNode(offer) && !isOwn(offer)) || revoked.has(offer.token)) return;
    // members pass on what they have heard
    const isKnown = roomOffer !== null && keyOf(roomOffer) === keyOf(offer) && roomOffer.node?.id === offer.node?.id;
    if (isKnown && roomOffer?.expiresAt === offer.expiresAt) return;
    if (offer.token !== roomOffer?.token) startRetries();
    roomOffer = offer;
    if (pairing && ownGrant) return;
    const isSame = inUse !== null && keyOf(inUse) === keyOf(offer);
    use(isSame && inUse ? { ...offer, expiresAt: Math.max(inUse.expiresAt, offer.expiresAt) } : offer);
    if (session.calls.current) refreshQuietly();
  }

  function startRetries(): void {
    retryFrom = clock.steadyMs();
    retries = 0;
  }

  function retryLater(): void {
    const wait = RETRIES_MS[retries];
    if (stopRetry || wait === undefined || clock.steadyMs() - retryFrom > RETRY_FOR_MS) return;
    retries += 1;
    stopRetry = clock.later(() => {
      stopRetry = null;
      refreshQuietly();
    }, wait);
  }

  function refresh(): Promise<void> {
    again = true;
    running ??= refreshAll().finally(() => {
      running = null;
    });
    return running;
  }

  /** What fails now is tried again by itself. */
  const refreshQuietly = () => void refresh().catch(() => {});

  async function refreshAll(): Promise<void> {
    let failure: unknown = null;
    while (again && life.current()) {
      again = false;
      failure = await refreshOnce().then(
        () => null,
        (error: unknown) => error,
      );
    }
    if (failure) throw failure;
  }

  async function refreshOnce(): Promise<void> {
    const mine = generation;
    const current = () => life.current() && mine === generation;
    let ownError: unknown = null;
    let otherError: unknown = null;
    lastRefusal = 0;
    if (pairing && (!ownGrant || ownGrant.expiresAt - now() < RENEW_GRANT_SECONDS)) {
      try {
        const grant = await requestWirrelGrant({ ask, clock }, pairing, roomId);
        if (!current()) return;
        ownGrant = grant;
        use(grant);
        void publish();
      } catch (error) {
        if (!current()) return;
        ownError = error;
        ownFailed();
      }
    }
    if (pairing && ownGrant) {
      const wanted = { pairing, grant: ownGrant, devices: session.relayDevices(), sharing, current };
      // the node lets in whoever has the grant until it knows better
      await grantDevices.sync(wanted).catch(() => {});
    }
    const accesses = new Map(others().map((access) => [keyOf(access), access]));
    for (const [key, access] of accesses) {
      if (!current()) return;
      if (!isUsable(access) || secondsLeft(key) > RENEW_LOGIN_SECONDS) continue;
      try {
        const login = await fetchLogin(access);
        if (current()) took(access, login);
      } catch (error) {
        if (!current()) return;
        const isRefused = statusOf(error) === REFUSED;
        if (ownGrant && keyOf(ownGrant) === key) {
          ownError = error;
          ownFailed();
          if (isRefused) ownGrant = null;
        } else {
          otherError = error;
          if (isRefused) lastRefusal = REFUSED;
          if (isRefused) retryLater();
        }
      }
    }
    if (!current()) return;
    handOut();
    vouch();
    if ((ownError ?? otherError) && usableLogins().length === 0) throw ownError ?? otherError;
  }

  const secondsLeft = (key: string) => (logins.get(key)?.login.expiresAt ?? 0) - now();

  const fetchLogin = (access: CallAccess) =>
    fetchWirrelTurnCredentials(access, {
      ask,
      clock,
      deviceSecret,
      pairing,
      loopbackTurn,
      localTurn: isOwn(access) ? pairing?.local : null,
    });

  function took(access: CallAccess, login: NodeTurnLogin): void {
    logins.set(keyOf(access), { access, login, fetchedAt: clock.steadyMs() });
    const { node = access.node, accessExpiresAt } = login;
    const renewed = { ...access, expiresAt: accessExpiresAt, ...(node && { node }) };
    const isOwnGrant = ownGrant !== null && keyOf(ownGrant) === keyOf(access);
    if (isOwnGrant) {
      const hasNewCard = ownGrant?.node?.id !== node?.id;
      ownGrant = renewed;
      if (hasNewCard) void publish();
    }
    if (isOwnGrant || !ownGrant) use(renewed);
  }

  /** Whoever hides their address now uses nothing that they could use before. */
  const usableLogins = () => [...logins.values()].filter(({ access }) => isUsable(access));

  function handOut(): void {
    for (const [key, { access }] of logins) {
      if (secondsLeft(key) <= 0 || revoked.has(access.token)) logins.delete(key);
    }
    const list = usableLogins().map(({ login: { urls, username, credential } }) => ({ urls, username, credential }));
    const text = JSON.stringify(list);
    if (text === given) return;
    given = text;
    apply(list);
  }

  function vouch(): void {
    const offer = [roomOffer, inUse].find((access) => {
      if (!isLive(access) || isOwn(access)) return false;
      const fetchedAt = logins.get(keyOf(access))?.fetchedAt ?? Number.NEGATIVE_INFINITY;
      return clock.steadyMs() - fetchedAt <= VOUCH_FOR_MS;
    });
    if (offer) vouching.vouch(offer, session.relayDevices());
  }

  function toPublish(): CallAccess | null {
    const access = sharing ? (ownGrant ?? inUse) : inUse;
    if (!isLive(access)) return null;
    if (!isOwn(access)) return isUsable(access) ? { ...access, relayed: true } : null;
    return sharing || access.token === roomOffer?.token ? access : null;
  }

  async function publish(): Promise<void> {
    const wirrel = toPublish();
    if (!wirrel || !life.current()) return;
    publishedAt = clock.steadyMs();
    const [newest] = descriptors.all();
    const { forwarders, iceServers } = newest ?? {};
    const offer = { ...(forwarders && { forwarders }), ...(iceServers && { iceServers }), wirrel };
    await descriptors.offer(offer).catch(() => {}); // said again when somebody comes
  }

  function followPeople(): void {
    vouch();
    const next = session
      .relayDevices()
      .map((each) => each.device)
      .sort()
      .join();
    if (next === roster) return;
    roster = next;
    if (pairing && ownGrant) {
      stopRefresh ??= clock.later(() => {
        stopRefresh = null;
        refreshQuietly();
      }, SETTLE_MS);
    }
    if (toPublish()) {
      const wait = Math.max(0, publishedAt + SETTLE_MS - clock.steadyMs());
      stopPublish ??= clock.later(() => {
        stopPublish = null;
        void publish();
      }, wait);
    }
  }

  /** Resolves when there is a relay to ask, or was none for a while. */
  function offerHeard(): Promise<void> {
    return new Promise((resolve) => {
      const done = () => {
        stop();
        waiters.delete(done);
        resolve();
      };
      const stop = clock.later(done, OFFER_MS);
      waiters.add(done);
    });
  }

  const hasAny = () => others().length > 0 || pairing !== null;
  const find = (endpoint: string) =>
    [roomOffer, inUse, ownGrant].filter(isLive).find((each) => each.endpoint === endpoint && isStandardNode(each));

  const ends = [
    descriptors.onChange(hearOffer),
    session.onChange(followPeople),
    every(clock, TICK_MS, () => {
      handOut();
      if (pairing || session.calls.current) refreshQuietly();
    }),
  ];
  life.onClose(() => {
    for (const end of [...ends, stopRetry, stopRefresh, stopPublish, ...waiters, vouching.close]) end?.();
  });
  hearOffer();
  if (pairing) refreshQuietly();

  return {
    get sharing() {
      return sharing;
    },
    get blocked() {
      const access = [inUse, roomOffer].find((each) => isLive(each) && !isOwn(each) && !isUsable(each));
      return access ? { endpoint: access.endpoint, host: hostOf(access) } : null;
    },
    get hostedEndpoint() {
      return sharing && isLive(ownGrant) && isStandardNode(ownGrant) ? ownGrant.endpoint : null;
    },
    testOffer(endpoint) {
      const access = life.current() && find(endpoint);
      return access ? { host: hostOf(access), usable: isUsable(access) } : null;
    },
    async testLogin(endpoint) {
      const access = life.current() && find(endpoint);
      if (!access || !isUsable(access)) throw new Error(NOT_AVAILABLE);
      const kept = logins.get(keyOf(access));
      if (kept && secondsLeft(keyOf(access)) > TEST_LOGIN_SECONDS) return kept.login;
      return fetchLogin(access);
    },
    refresh,
    async prepare(wait) {
      startRetries();
      if (!hasAny()) {
        const heard = offerHeard();
        if (!wait) {
          void heard.then(() => hasAny() && refreshQuietly());
          return handOut();
        }
        await heard;
      }
      for (let tries = 0; life.current(); tries += 1) {
        try {
          await refresh();
          break;
        } catch (error) {
          if (usableLogins().length > 0) break;
          const mayRetry = wait && lastRefusal === REFUSED && tries < 2;
          if (!mayRetry) throw error;
          stopRetry?.();
          stopRetry = null;
          await pause(clock, RETRIES_MS[tries] ?? 0);
        }
      }
      handOut();
    },
    async setShare(on) {
      if (!life.current() || on === sharing) return true;
      sharing = on;
      if (on) {
        void refresh()
          .catch(() => {})
          .then(publish);
        return true;
      }
      const grant = ownGrant ?? (inUse && isOwn(inUse) ? inUse : null);
      generation += 1;
      ownGrant = null;
      grantDevices.forget();
      if (grant) revoked.add(grant.token);
      inUse = isLive(roomOffer) ? roomOffer : null;
      handOut();
      const isOver =
        !pairing ||
        !grant ||
        (await removeWirrelGrant(ask, pairing, grant).then(
          () => true,
          (error) => statusOf(error) === REFUSED,
        ));
      refreshQuietly();
      return isOver;
    },
    setPairing(next) {
      if (!life.current() || isSameNode(next, pairing)) return;
      generation += 1;
      pairing = next;
      ownGrant = null;
      inUse = roomOffer;
      logins.clear();
      grantDevices.forget();
      nodePause.end();
      handOut();
      for (const wake of waiters) wake();
      refreshQuietly();
    },
  };
}
