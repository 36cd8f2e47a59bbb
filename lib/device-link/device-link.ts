/*
 * Keeps at most one session, in which an engine runs on the settings in the sealed record while a
 * lock keeps other windows out. Opening waits for the previous stop, takes the lock, reads or
 * creates the record, starts the engine and wipes the settings. A stop can come during any of
 * these waits, so the session is checked again after them. Pairings run one after another and are
 * saved before they are listed. Open sockets are registered with the session, which lets a stop
 * end them together.
 */
import { isHexKey } from '../check.ts';
import { randomBytes, wipe } from '../crypto/bytes.ts';
import { type Clock, nowSeconds } from '../flow/clock.ts';
import { createListeners } from '../flow/listeners.ts';
import type { LockIfFree } from '../flow/lock.ts';
import type { SealedRecord, SealedRecordStore } from '../storage/sealed-record-store.ts';
import { tovrelCardEndpoint } from './card.ts';
import type { EngineConfig, EngineRoute, PairingBundle, StartEngine, TovrelEngine } from './engine.ts';
import { LINK_DATABASE, MOST_ROUTES, readLinkRecord, wipeConfig, writeLinkRecord } from './link-record.ts';
import { readPairingCode } from './pairing-code.ts';
import type { Box, DeviceLink, LinkSocket } from './ports.ts';
import { checkTovrelRelays } from './relays.ts';

/** This browser's link to the home servers of one account. One window at a time has it. */
export interface BrowserLink extends DeviceLink {
  /** `relays` carry the link. They need not be given again after the first time. */
  resume(account: string, relays?: readonly string[]): Promise<readonly Box[]>;
  /** The boxes that the account has paired, whether or not the link is open. */
  pairedBoxes(account: string): Promise<readonly Box[]>;
  /**
   * Needs an open link. Resolves once the route has been saved.
   */
  pair(code: string): Promise<Box>;
  /** Closes the link. The pairings stay. */
  stop(): Promise<void>;
  /**
   * Closes the link and erases the whole record: account, seed, relays and pairings. Fails while
   * another window has the link.
   */
  forget(): Promise<void>;
  /** The listener is called when other boxes can be reached than before. */
  onChange(listener: () => void): () => void;
}

export type BrowserLinkNeeds = {
  /** The lock of the window that has the link. */
  readonly name?: string;
  readonly store: SealedRecordStore;
  readonly lockIfFree: LockIfFree;
  readonly clock: Clock;
  readonly start: StartEngine;
};

/** Lasts from `resume` to `stop`. */
type Session = {
  readonly account: string;
  /**
   * The function that ends each socket. A socket counts as open only while its function is in
   * here.
   */
  readonly sockets: Set<() => void>;
  /**
   * Set by `stop` and never reset. The next `resume` makes a new session instead.
   */
  isOver: boolean;
  /**
   * Rejects when opening failed, after the session has been cleaned up.
   */
  opened: Promise<void>;
  /** Null until it has started. */
  engine: TovrelEngine | null;
  /**
   * Replaced by a new array at each pairing, so a list that was handed out does not change.
   */
  boxes: readonly Box[];
  /**
   * The end of the queue of pairings. It never rejects, so one failure does not block the next
   * pairing.
   */
  pairing: Promise<unknown>;
  /**
   * Does nothing before the lock is taken and after it has been given back.
   */
  release(): Promise<unknown>;
};

/**
 * The record reader accepts a seed of exactly this length.
 */
const SEED_BYTES = 32;

const CANCELLED = 'Yarnel connection cancelled.';
const CLOSED = 'Yarnel connection closed.';
const NO_ACCOUNT = 'Choose a signing account first.';

export function createBrowserLink(needs: BrowserLinkNeeds): BrowserLink {
  const { name = LINK_DATABASE, store, lockIfFree, clock, start } = needs;
  const changes = createListeners('device link');
  let session: Session | null = null;
  // The latest stop. The next session waits for it before it asks for the lock.
  let stopped: Promise<void> = Promise.resolve();

  // Returns the session with its engine, so that a caller keeps to the session it began with even
  // if `session` changes while it waits.
  function running(): { readonly own: Session; readonly engine: TovrelEngine } {
    if (!session?.engine) throw new Error('Connect Yarnel first.');
    return { own: session, engine: session.engine };
  }

  function begin(account: string, relays?: readonly string[]): Session {
    const own: Session = {
      account,
      sockets: new Set(),
      isOver: false,
      opened: Promise.resolve(),
      engine: null,
      boxes: [],
      pairing: Promise.resolve(),
      release: async () => {},
    };
    own.opened = open(own, relays).catch(async (error: unknown) => {
      // After a stop, `session` may be null or already belong to a newer `resume`, which must not
      // be cleared.
      if (session === own) session = null;
      await end(own);
      throw error;
    });
    return own;
  }

  async function open(own: Session, relays?: readonly string[]): Promise<void> {
    // an engine that fails to stop must not prevent the next one from starting
    await stopped.catch(() => {});
    mustGoOn(own);
    // Stored before the next check, so that a stop noticed there still gives the lock back through
    // `end`.
    own.release = await takeLink(name, lockIfFree);
    mustGoOn(own);
    const config = await store.inTurn((record) => configFor(record, own.account, relays));
    try {
      // Inside the `try`, so that the secrets are wiped even when the session was stopped during
      // the read.
      mustGoOn(own);
      own.engine = await start(config);
      own.boxes = config.routes.map(boxOf);
    } finally {
      wipeConfig(config);
    }
    // If the stop came while the engine was starting, this throws, and the handler in `begin`
    // stops the engine.
    mustGoOn(own);
    changes.tell();
  }

  /** May be called twice. */
  async function end(own: Session): Promise<void> {
    // Both are taken and replaced before the first wait, so a second call finds no engine to stop
    // and no lock to release.
    const { engine, release } = own;
    own.engine = null;
    own.release = async () => {};
    try {
      await engine?.stop();
      // Once the engine has stopped, a pairing that is still saving may finish before another
      // window can take the lock.
      await own.pairing;
    } finally {
      await release();
    }
  }

  // Pairs with the engine first, then saves, then lists the box. If the session ends or saving
  // fails in between, the route is removed from the engine again, so that it does not have a route
  // that the record lacks.
  async function add(own: Session, engine: TovrelEngine, bundle: PairingBundle): Promise<Box> {
    mustGoOn(own);
    // Pairings run one at a time, so this count is current: with 15 boxes one more is paired, with
    // 16 none. A record with 17 routes could not be read again.
    if (own.boxes.length >= MOST_ROUTES) throw new Error('This browser already has sixteen Yarnel routes.');
    const route = await engine.pairRoute(bundle);
    try {
      mustGoOn(own);
      await store.inTurn((record) => keepRoute(record, route));
    } catch (error) {
      engine.removeRoute(route.routeId);
      throw error;
    } finally {
      wipe(route.pairedRouteSecret);
    }
    const box = boxOf(route);
    own.boxes = [...own.boxes, box];
    changes.tell();
    return box;
  }

  async function stop(): Promise<void> {
    const own = session;
    if (own) {
      // Cleared before any wait, so that new requests, sockets and pairings are refused at once.
      session = null;
      own.isOver = true;
      // Each function removes itself from the set during the loop, which a JavaScript `Set`
      // allows.
      for (const disconnect of own.sockets) disconnect();
      stopped = own.opened.then(
        () => end(own),
        () => {}, // the engine has ended by itself
      );
      changes.tell();
    }
    // A second call finds no session but still waits for the stop under way, and gets its error if
    // it fails.
    await stopped;
  }

  return {
    onChange: changes.add,
    boxes: () => session?.boxes ?? [],

    async resume(account, relays) {
      if (!isHexKey(account)) throw new Error(NO_ACCOUNT);
      if (session && session.account !== account) {
        throw new Error('Close the Yarnel connection before changing account.');
      }
      // Calls for the same account share one session, even while it is still opening.
      session ??= begin(account, relays);
      const own = session;
      await own.opened;
      return own.boxes;
    },

    async pairedBoxes(account) {
      if (!isHexKey(account)) throw new Error(NO_ACCOUNT);
      const config = await store.inTurn(readLinkRecord);
      // Wipes only the secrets. The account, route ids and cards are still needed below.
      wipeConfig(config);
      if (config && config.account !== account) {
        throw new Error('This browser’s Yarnel pairing belongs to another account.');
      }
      return config?.routes.map(boxOf) ?? [];
    },

    async pair(code) {
      const { own, engine } = running();
      const bundle = readPairingCode(code, nowSeconds(clock));
      // Waits for the pairing before it. The secret is wiped whether or not this one succeeds.
      const paired = own.pairing.then(() => add(own, engine, bundle)).finally(() => wipe(bundle.pairingSecret));
      own.pairing = paired.catch(() => {});
      return paired;
    },

    async request(request) {
      const { own, engine } = running();
      boxOn(own, request.routeId);
      const answer = await engine.request(request);
      // An answer that comes after the stop is wiped, not handed over.
      if (own.isOver) wipe(answer.body);
      mustGoOn(own);
      return answer;
    },

    async openSocket(eventUrl, routeId, listener) {
      const { own, engine } = running();
      if (boxOn(own, routeId).eventUrl !== eventUrl) {
        throw new Error('This event address is not the paired Yarnel.');
      }
      let socket: LinkSocket | null = null;
      // Called by the user of the socket, by the engine or by `stop`. Only the first call finds
      // itself in the set, so the listener hears of the end once.
      const disconnect = () => {
        if (!own.sockets.delete(disconnect)) return;
        socket?.disconnect();
        listener.onClosed(CLOSED);
      };
      // Registered before the wait, so that `stop` also reaches a socket that is still opening.
      own.sockets.add(disconnect);
      const onText = (text: string) => {
        if (own.sockets.has(disconnect)) listener.onText(text);
      };
      try {
        socket = await engine.openSocket(eventUrl, routeId, { onText, onClosed: disconnect });
      } catch (error) {
        own.sockets.delete(disconnect);
        throw error;
      }
      // Ended while opening, when `disconnect` had no socket to close yet.
      if (!own.sockets.has(disconnect)) {
        socket.disconnect();
        throw new Error(CANCELLED);
      }
      // A constant, because TypeScript does not keep the null check on `socket` inside the
      // function below.
      const opened = socket;
      return {
        disconnect,
        sendText(text) {
          if (!own.sockets.has(disconnect)) throw new Error(CLOSED);
          return opened.sendText(text);
        },
      };
    },

    stop,

    async forget() {
      // Gives up this window's own lock, which would otherwise make the next line fail.
      await stop();
      const release = await takeLink(name, lockIfFree);
      try {
        await store.inTurn((record) => record.erase());
      } catch (cause) {
        throw new Error('Yarnel storage cannot be cleared.', { cause });
      } finally {
        await release();
      }
    },
  };
}

function mustGoOn({ isOver }: Session): void {
  if (isOver) throw new Error(CANCELLED);
}

const boxOf = ({ routeId, card }: EngineRoute): Box => ({ routeId, eventUrl: tovrelCardEndpoint(card) });

function boxOn({ boxes }: Session, routeId: string): Box {
  const box = boxes.find((each) => each.routeId === routeId);
  if (!box) throw new Error('Unknown Yarnel route.');
  return box;
}

/** Reserves the link for this window. Returns a function that releases it. */
function takeLink(name: string, lockIfFree: LockIfFree): Promise<() => Promise<unknown>> {
  // The lock lasts as long as the work does. The work hands out a function and then waits until it
  // is called. That function ends the work and returns `held`, which settles when the lock is
  // free.
  return new Promise((resolve, reject) => {
    const held = lockIfFree(name, async () => {
      await new Promise<void>((leave) => {
        resolve(() => {
          leave();
          return held;
        });
      });
      // Anything but null, which stands for a lock that was not free.
      return true;
    });
    held.then((had) => {
      if (had === null) reject(new Error('Yarnel is open in another tab. Close that connection first.'));
    }, reject);
  });
}

/**
 * Uses the saved settings if account and relays agree with them, and creates new ones only when
 * nothing is saved and relays are given. The caller wipes the result.
 */
async function configFor(record: SealedRecord, account: string, wanted?: readonly string[]): Promise<EngineConfig> {
  const relayUrls = wanted && checkTovrelRelays(wanted);
  const kept = await readLinkRecord(record);
  const fault = kept ? faultOf(kept, account, relayUrls) : null;
  if (fault) {
    wipeConfig(kept);
    throw new Error(fault);
  }
  if (kept) return kept;
  if (!relayUrls) throw new Error('Choose your Tovrel relay before connecting Yarnel.');
  const fresh = { account, transportSeed: randomBytes(SEED_BYTES), relayUrls, routes: [] };
  // Saved before the engine uses it, so that the next `resume` starts with the same seed.
  await writeLinkRecord(record, fresh);
  return fresh;
}

function faultOf(kept: EngineConfig, account: string, relays?: readonly string[]): string | null {
  if (kept.account !== account) return 'This browser’s Yarnel connection belongs to another account.';
  // Order counts: the saved relays in another order are refused.
  const isSame = !relays || relays.join(' ') === kept.relayUrls.join(' ');
  return isSame ? null : 'Resume with the saved Tovrel relays.';
}

async function keepRoute(record: SealedRecord, route: EngineRoute): Promise<void> {
  const before = await readLinkRecord(record);
  try {
    // Without a record there is no seed or account that the route could belong to.
    if (!before) throw new Error(CANCELLED);
    await writeLinkRecord(record, { ...before, routes: [...before.routes, route] });
  } finally {
    wipeConfig(before);
  }
}
