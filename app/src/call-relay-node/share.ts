import { type CallAccess, isPrivateNode } from '../../../lib/call-relay-node/call-access.ts';
import { removeWirrelGrant, requestWirrelGrant } from '../../../lib/call-relay-node/grants.ts';
import { deviceRelaySecret } from '../../../lib/call-relay-node/node-keys.ts';
import type { AskNode } from '../../../lib/call-relay-node/node-request.ts';
import { statusOf } from '../../../lib/call-relay-node/request-error.ts';
import { fetchWirrelTurnCredentials, NOT_AVAILABLE } from '../../../lib/call-relay-node/turn-login.ts';
import type { TurnLogin } from '../../../lib/calls/ice/turn-settings.ts';
import { publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import { type Clock, every, nowSeconds } from '../../../lib/flow/clock.ts';
import type { Life } from '../../../lib/flow/life.ts';
import { createListeners } from '../../../lib/flow/listeners.ts';
import { createTimer } from '../../../lib/flow/timer.ts';
import type { RoomSession } from '../../../lib/session/room-session.ts';
import { createGrantDevices } from './grant-devices.ts';
import {
  blockedRelay,
  hostedRelay,
  hostOf,
  isOwn,
  type KnownRelays,
  keyOf,
  knownAtFirst,
  lentGrant,
  livingRelays,
  loginSecondsLeft,
  type OwnNode,
  relayToPublish,
  relayToTest,
  relayToVouchAt,
  usableLogins,
  withOffer,
  withoutEndedLogins,
  withoutSharing,
  withPairing,
} from './known-relays.ts';
import { createNodePause } from './node-pause.ts';
import { createRelayPublishing } from './publish-relay.ts';
import { createRefresh } from './refresh-relays.ts';
import { createRefusals } from './refusals.ts';
import { createVouching } from './vouching.ts';

export type RelayNodeShareNeeds = {
  readonly session: Pick<
    RoomSession,
    'roomId' | 'participant' | 'device' | 'descriptors' | 'calls' | 'relayDevices' | 'isRemoved' | 'onChange'
  >;
  readonly ask: AskNode;
  readonly clock: Clock;
  /** Gives a random number from 0 to below 1. */
  random(): number;
  readonly deviceSk: Uint8Array;
  readonly pairing: OwnNode | null;
  /** The relay that calls in this room used at the last visit. */
  readonly kept: CallAccess | null;
  retain(access: CallAccess): void;
  /** Other members may use the person's own node. */
  readonly sharing: boolean;
  /** Whether this member's relay may see the person's address. `host` is null when the relay's owner is not known. */
  mayUse(host: string | null): boolean;
  /** The person's own node gave this room no access. */
  ownFailed(): void;
  /** Accepts relays on this computer, which only tests use. */
  readonly loopbackTurn: boolean;
  /** Calls use these logins from now on. */
  apply(logins: readonly TurnLogin[]): void;
};

/** A relay that calls cannot use before the person agrees. `host` is its owner. */
export type BlockedRelay = { readonly endpoint: string; readonly host: string | null };

/** The call relays that members of a room run, as this device uses them and lends its own. */
export type RelayNodeShare = {
  readonly sharing: boolean;
  readonly blocked: BlockedRelay | null;
  /** The person's own relay, while other members can use it. */
  readonly hostedEndpoint: string | null;
  /** The owner of the relay at this address. Null when the room has named no such relay. */
  testOffer(endpoint: string): { readonly host: string | null; readonly usable: boolean } | null;
  /** Throws the sentence that says why there is none. */
  testLogin(endpoint: string): Promise<TurnLogin>;
  /** Gets logins before a call. `wait`: the call needs a relay. Throws the sentence that says why there is none. */
  prepare(wait: boolean): Promise<void>;
  /** False when the node did not confirm that other members' access has ended. */
  setShare(on: boolean): Promise<boolean>;
  setPairing(pairing: OwnNode | null): void;
  refresh(): Promise<void>;
};

const TICK_MS = 30_000;
const SETTLE_MS = 1000;
const OFFER_MS = 2500;
const TEST_LOGIN_SECONDS = 60;
const MOST_RETRIES = 2;
const REFUSED = 403;

const isSameNode = (a: OwnNode | null, b: OwnNode | null) =>
  a?.id === b?.id && a?.endpoint === b?.endpoint && a?.secretKey === b?.secretKey;

/**
 * What is known of the relays is one value (`known-relays.ts`). This function hears what changes it, `refresh-relays.ts` asks the
 * nodes, and `grant-devices.ts` and `vouching.ts` tell them who is in the room.
 */
export function createRelayNodeShare(life: Life, needs: RelayNodeShareNeeds): RelayNodeShare {
  const { session, ask, clock, random, retain, mayUse, ownFailed, apply, loopbackTurn } = needs;
  const { roomId, participant, device, descriptors, isRemoved } = session;
  const deviceSecret = deviceRelaySecret(needs.deviceSk);
  const ownKey = publicKeyOf(deviceSecret);
  const nodePause = createNodePause(clock);
  const grantDevices = createGrantDevices({ ask, clock, pause: nodePause, ownKey, participant, isRemoved });
  const vouching = createVouching({ ask, clock, pause: nodePause, random, device, ownKey, deviceSecret });
  const relayFound = createListeners('call relay');
  let known = knownAtFirst(needs);
  let given = '[]';
  let roster = '';

  const now = () => nowSeconds(clock);
  const hostOfRelay = (access: CallAccess) => hostOf(descriptors.all(), access);
  const isUsable = (access: CallAccess) =>
    isOwn(known, access) || (!isPrivateNode(access) && mayUse(hostOfRelay(access)));
  const hasRelay = () => known.pairing !== null || livingRelays(known, now()).length > 0;

  const { publish, publishSoon } = createRelayPublishing(life, {
    clock,
    descriptors,
    relay: () => relayToPublish(known, now(), isUsable),
  });
  const refresh = createRefresh(life, {
    clock,
    known: () => known,
    learn,
    isUsable,
    requestGrant: (pairing) => requestWirrelGrant({ ask, clock }, pairing, roomId),
    fetchLogin,
    nameDevices: (pairing, grant, current) =>
      grantDevices.sync({ pairing, grant, devices: session.relayDevices(), sharing: known.sharing, current }),
    publish: () => void publish(),
    ownFailed,
    refused: () => refusals.refused(),
    refreshed() {
      handOut();
      vouch();
    },
  });
  const refusals = createRefusals(life, clock, refresh.runQuietly);
  const refreshSoon = createTimer(clock, refresh.runQuietly);

  /** The relay that calls use is kept for the next visit. */
  function learn(next: KnownRelays): void {
    const { inUse } = known;
    known = next;
    if (!next.inUse || next.inUse === inUse) return;
    retain(next.inUse);
    relayFound.tell();
  }

  function hearOffer(): void {
    const offer = descriptors.all().find(({ wirrel }) => wirrel)?.wirrel;
    if (!offer) return;
    const before = known;
    const next = withOffer(known, offer);
    if (next.offer?.token !== before.offer?.token) refusals.restart();
    learn(next);
    if (next.inUse !== before.inUse && session.calls.current) refresh.runQuietly();
  }

  function fetchLogin(access: CallAccess) {
    const { pairing } = known;
    const localTurn = isOwn(known, access) ? pairing?.local : null;
    return fetchWirrelTurnCredentials(access, { ask, clock, deviceSecret, pairing, loopbackTurn, localTurn });
  }

  /** Gives calls the logins that hold and may be used, if they have others. */
  function handOut(): void {
    known = withoutEndedLogins(known, now());
    const logins = usableLogins(known, isUsable).map(({ urls, username, credential }) => ({
      urls,
      username,
      credential,
    }));
    const text = JSON.stringify(logins);
    if (text === given) return;
    given = text;
    apply(logins);
  }

  function vouch(): void {
    const relay = relayToVouchAt(known, now(), clock.steadyMs());
    if (relay) vouching.vouch(relay, session.relayDevices());
  }

  function followPeople(): void {
    vouch();
    const devices = session.relayDevices().map((each) => each.device);
    const next = devices.sort().join();
    if (next === roster) return;
    roster = next;
    if (known.pairing && known.grant) refreshSoon.setOnce(SETTLE_MS);
    publishSoon();
  }

  /** Resolves when there is a relay to ask, or was none for a while. */
  function relayHeard(): Promise<void> {
    return new Promise((resolve) => {
      const ends = [clock.later(done, OFFER_MS), relayFound.add(done)];
      function done(): void {
        for (const end of ends) end();
        resolve();
      }
    });
  }

  /** With `wait`, the call needs a relay, so it waits until the node knows this device. */
  async function refreshForCall(wait: boolean): Promise<void> {
    for (let retries = 0; life.current(); retries += 1) {
      try {
        await refresh.run();
        return;
      } catch (error) {
        if (usableLogins(known, isUsable).length > 0) return;
        if (!wait || !refresh.wasRefused || retries === MOST_RETRIES) throw error;
        await refusals.beforeRetry(retries);
      }
    }
  }

  /** False when the node did not confirm that it has ended the grant. */
  async function endGrant(pairing: OwnNode, grant: CallAccess): Promise<boolean> {
    try {
      await removeWirrelGrant(ask, pairing, grant);
      return true;
    } catch (error) {
      return statusOf(error) === REFUSED; // the node has no such grant any more
    }
  }

  async function endSharing(): Promise<boolean> {
    const { pairing } = known;
    const grant = lentGrant(known);
    known = withoutSharing(known, now());
    grantDevices.forget();
    handOut();
    const hasEnded = !pairing || !grant || (await endGrant(pairing, grant));
    refresh.runQuietly();
    return hasEnded;
  }

  life.onClose(refreshSoon.stop);
  life.onClose(vouching.close);
  life.onClose(relayFound.tell);
  life.onClose(descriptors.onChange(hearOffer));
  life.onClose(session.onChange(followPeople));
  life.onClose(
    every(clock, TICK_MS, () => {
      handOut();
      if (known.pairing || session.calls.current) refresh.runQuietly();
    }),
  );
  if (known.inUse) refusals.restart();
  hearOffer();
  if (known.pairing) refresh.runQuietly();

  return {
    get sharing() {
      return known.sharing;
    },
    get blocked() {
      const relay = blockedRelay(known, now(), isUsable);
      return relay && { endpoint: relay.endpoint, host: hostOfRelay(relay) };
    },
    get hostedEndpoint() {
      return hostedRelay(known, now())?.endpoint ?? null;
    },
    testOffer(endpoint) {
      const relay = life.current() ? relayToTest(known, endpoint, now()) : null;
      return relay && { host: hostOfRelay(relay), usable: isUsable(relay) };
    },
    async testLogin(endpoint) {
      const relay = life.current() ? relayToTest(known, endpoint, now()) : null;
      if (!relay || !isUsable(relay)) throw new Error(NOT_AVAILABLE);
      const kept = known.logins.get(keyOf(relay));
      return kept && loginSecondsLeft(known, relay, now()) > TEST_LOGIN_SECONDS ? kept.login : fetchLogin(relay);
    },
    refresh: refresh.run,
    async prepare(wait) {
      refusals.restart();
      if (!hasRelay()) {
        const heard = relayHeard();
        if (!wait) {
          void heard.then(() => hasRelay() && refresh.runQuietly());
          return handOut();
        }
        await heard;
      }
      await refreshForCall(wait);
      handOut();
    },
    async setShare(on) {
      if (!life.current() || on === known.sharing) return true;
      if (!on) return endSharing();
      known = { ...known, sharing: true };
      void refresh
        .run()
        .catch(() => {})
        .then(publish);
      return true;
    },
    setPairing(next) {
      if (!life.current() || isSameNode(next, known.pairing)) return;
      known = withPairing(known, next);
      grantDevices.forget();
      nodePause.end();
      handOut();
      relayFound.tell();
      refresh.runQuietly();
    },
  };
}
