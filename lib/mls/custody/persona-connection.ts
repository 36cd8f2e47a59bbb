import { fromHex, toHex, wipe } from '../../crypto/bytes.ts';
import type { EngineRoute, StartEngine, TovrelEngine } from '../../device-link/engine.ts';
import { readPairingCode } from '../../device-link/pairing-code.ts';
import { checkTovrelRelays } from '../../device-link/relays.ts';
import { type Clock, nowSeconds } from '../../flow/clock.ts';
import { createLife } from '../../flow/life.ts';
import { inTime } from '../../flow/until-aborted.ts';
import type { WitnessChannels, WitnessRoute } from './types.ts';
import { createWitnessClient } from './witness-client.ts';

/** The ways from this window to the witnesses of its personas. Each has a link of its own, as long as it is needed. */
export interface PersonaConnection {
  readonly channels: WitnessChannels;
  /** Null when `current` ended, or a pause came, before it was done. */
  pair(request: PairingRequest): Promise<WitnessRoute | null>;
  /** Ends all links. Fails when one of them does not end. */
  pause(): Promise<void>;
  /** Nothing connects before, once there was a pause. */
  resume(): void;
}

export type PairingRequest = {
  readonly persona: string;
  /** Stays the caller's, who wipes it. */
  readonly writerSeed: Uint8Array;
  readonly code: string;
  readonly relayUrls: readonly string[];
  current(): boolean;
};

type Link = { readonly engine: TovrelEngine; active(): boolean; close(): Promise<void> };

type LinkNeeds = Omit<PairingRequest, 'code'> & { readonly routes: readonly EngineRoute[] };

const SEED_BYTES = 32;
/** The longest wait for a link, which may look for its relays for ever: meanwhile no window can use the persona. */
const LONGEST_WAIT_MS = 60_000;
const UNAVAILABLE = 'Persona connection is unavailable.';

export function createPersonaConnection(start: StartEngine, clock: Clock): PersonaConnection {
  /** Lasts until the next pause. */
  let time = createLife();
  /** The end of each link that has not ended. */
  const open = new Set<() => Promise<void>>();
  /** A link did not end, and may still be at work. */
  let isStuck = false;

  /** Null when the caller no longer wants the connection. */
  async function connect({ persona, writerSeed, relayUrls, routes, current }: LinkNeeds): Promise<Link | null> {
    const { current: isTime } = time;
    if (!isTime() || !current()) return null;
    if (writerSeed.length !== SEED_BYTES) throw new Error('Invalid persona writer.');
    const transportSeed = writerSeed.slice();
    const starting = inTime(clock, LONGEST_WAIT_MS, 'The device link did not start in time.', async (late) => {
      try {
        const engine = await start({
          account: persona,
          transportSeed,
          relayUrls: checkTovrelRelays(relayUrls),
          routes,
        });
        if (late.aborted) await engine.stop();
        return engine;
      } finally {
        wipe(transportSeed);
      }
    });

    let closing: Promise<void> | null = null;
    const active = () => !closing && isTime() && current();
    const end = async () => {
      const engine = await starting.catch(() => null); // the caller gets the failure
      try {
        await inTime(clock, LONGEST_WAIT_MS, 'The device link did not end in time.', async () => engine?.stop());
      } catch (error) {
        isStuck = true;
        throw error;
      }
      open.delete(close);
    };
    const close = () => {
      closing ??= end();
      return closing;
    };
    open.add(close);

    try {
      const engine = await starting;
      if (active()) return { engine, active, close };
    } catch (error) {
      await close();
      throw error;
    }
    await close();
    return null;
  }

  const channels: WitnessChannels = async (persona, writerSeed, route, current) => {
    if (!route) return null;
    const known = engineRoute(route);
    const { relayUrls, routeId } = route;
    const link = await connect({ persona, writerSeed, relayUrls, routes: [known], current }).finally(() =>
      wipe(known.pairedRouteSecret),
    );
    if (!link) return null;
    const mustBeActive = () => {
      if (!link.active()) throw new Error(UNAVAILABLE);
    };
    const client = createWitnessClient({
      async request(request) {
        mustBeActive();
        const answer = await link.engine.request(request);
        mustBeActive();
        return answer;
      },
      routeId,
      clock,
    });
    return { read: client.read, advance: client.advance, close: link.close };
  };

  return {
    channels,

    async pair({ persona, writerSeed, code, relayUrls, current }) {
      if (!time.current() || !current()) return null;
      const relays = checkTovrelRelays(relayUrls);
      const bundle = readPairingCode(code, nowSeconds(clock));
      let link: Link | null = null;
      try {
        link = await connect({ persona, writerSeed, relayUrls: relays, routes: [], current });
        const { engine } = link ?? {};
        if (!engine) return null;
        const ask = () => engine.pairRoute(bundle);
        const route = await inTime(clock, LONGEST_WAIT_MS, 'The home server did not answer in time.', ask);
        const kept = witnessRoute(route, relays);
        wipe(route.pairedRouteSecret);
        return link?.active() ? kept : null;
      } finally {
        wipe(bundle.pairingSecret);
        await link?.close();
      }
    },

    async pause() {
      void time.close();
      const ends = await Promise.allSettled([...open].map((close) => close()));
      const failed = ends.find((end) => end.status === 'rejected');
      if (failed) throw failed.reason;
    },

    resume() {
      if (isStuck) throw new Error('Close this page before reopening it.');
      if (open.size > 0) throw new Error('Persona connections are still stopping.');
      if (!time.current()) time = createLife();
    },
  };
}

const engineRoute = (route: WitnessRoute): EngineRoute => ({
  routeId: route.routeId,
  card: fromHex(route.card),
  pairedRouteSecret: fromHex(route.pairedRouteSecret),
  cardSerial: BigInt(route.cardSerial),
  cardVerifiedAt: BigInt(route.cardVerifiedAt),
});

const witnessRoute = (route: EngineRoute, relayUrls: readonly string[]): WitnessRoute => ({
  routeId: route.routeId,
  pairedRouteSecret: toHex(route.pairedRouteSecret),
  card: toHex(route.card),
  cardSerial: String(route.cardSerial),
  cardVerifiedAt: String(route.cardVerifiedAt),
  relayUrls,
});
