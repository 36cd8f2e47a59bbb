import type { Seconds } from '../flow/clock.ts';
import type { LinkAnswer, LinkListener, LinkRequest, LinkSocket } from './ports.ts';

/** What the engine needs to find a home server again. */
export type EngineRoute = {
  readonly routeId: string;
  readonly card: Uint8Array;
  /** 32 bytes. */
  readonly pairedRouteSecret: Uint8Array;
  readonly cardSerial: bigint;
  /** In seconds. */
  readonly cardVerifiedAt: bigint;
};

/** The engine copies the secrets, and the caller wipes its own. */
export type EngineConfig = {
  readonly account: string;
  /** 32 bytes. */
  readonly transportSeed: Uint8Array;
  readonly relayUrls: readonly string[];
  readonly routes: readonly EngineRoute[];
};

export type PairingBundle = {
  readonly routeId: string;
  readonly serverCard: Uint8Array;
  /** 16 bytes. */
  readonly pairingSecret: Uint8Array;
  /** In seconds. */
  readonly expiresAt: Seconds;
};

/**
 * Finds paired devices over relays that cannot read the traffic. The engine is not part of the program, so its folder may be
 * missing.
 */
export type TovrelEngine = {
  pairRoute(bundle: PairingBundle): Promise<EngineRoute>;
  removeRoute(routeId: string): unknown;
  request(request: LinkRequest): Promise<LinkAnswer>;
  openSocket(eventUrl: string, routeId: string, listener: LinkListener): Promise<LinkSocket>;
  stop(): unknown;
};

export type StartEngine = (config: EngineConfig) => Promise<TovrelEngine>;

type EngineModule = {
  readonly default: (options: { readonly module_or_path: string }) => Promise<unknown>;
  readonly TovrelEngine: { start(config: EngineConfig): Promise<TovrelEngine> };
};

const FOLDER = '/j/tovrel-web/';
/** The build that belongs to this version. None is shipped yet. */
const BUILD = '0'.repeat(40);

const NO_ENGINE = 'This build of Quendle has no link to home servers.';

/** Loads the engine when it is started for the first time. A failed load is tried again at the next start. */
export function engineStarter(load: (url: string) => Promise<EngineModule>): StartEngine {
  let loading: Promise<EngineModule> | null = null;

  async function loadEngine(): Promise<EngineModule> {
    const module = await load(`${FOLDER}tovrel_web.js?v=${BUILD}`).catch((cause: unknown) => {
      throw new Error(NO_ENGINE, { cause });
    });
    await module.default({ module_or_path: `${FOLDER}tovrel_web_bg.wasm?v=${BUILD}` });
    return module;
  }

  return async (config) => {
    loading ??= loadEngine().catch((error: unknown) => {
      loading = null;
      throw error;
    });
    return (await loading).TovrelEngine.start(config);
  };
}

export const startTovrelEngine: StartEngine = engineStarter((url) => import(/* @vite-ignore */ url));
