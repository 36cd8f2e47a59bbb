import { wipe } from '../../../../lib/crypto/bytes.ts';
import { createBrowserLink } from '../../../../lib/device-link/device-link.ts';
import { type EngineRoute, type StartEngine, startTovrelEngine } from '../../../../lib/device-link/engine.ts';
import { readLinkRecord, wipeConfig } from '../../../../lib/device-link/link-record.ts';
import type { Box, DeviceLink, LinkListener, LinkSocket } from '../../../../lib/device-link/ports.ts';
import type { Clock } from '../../../../lib/flow/clock.ts';
import type { Lock, LockIfFree } from '../../../../lib/flow/lock.ts';
import { inTime, untilAborted } from '../../../../lib/flow/until-aborted.ts';
import type { SealedRecordStore } from '../../../../lib/storage/sealed-record-store.ts';
import type { Operation } from './foreground.ts';
import { ROOM_LINK_OWNER, roomLinkStore } from './link-store.ts';

/** The way of private groups to people's home servers, apart from that of ordinary rooms. A window has one. */
export interface RoomEndpoint {
  /** `mayConnect` is asked before anything goes out, and before an answer is handed on. */
  open(operation: Operation, account: string, mayConnect: () => boolean): RoomLink;
}

/** Ends with the operation for which it was opened. Answers that come later are wiped. */
export interface RoomLink extends Pick<DeviceLink, 'request' | 'openSocket'> {
  /** One window at a time is connected. `relays` need not be said after the first time. */
  resume(relays?: readonly string[]): Promise<readonly Box[]>;
  pair(code: string): Promise<Box>;
  /** Connects to nothing. Fails while another window is connected for groups. */
  pairedBoxes(): Promise<readonly Box[]>;
  /** By what a home server is known to be the paired one. */
  route(routeId: string): Promise<PublicRoute>;
}

type PublicRoute = Omit<EngineRoute, 'pairedRouteSecret'>;

export type EndpointNeeds = {
  readonly lock: Lock;
  readonly lockIfFree: LockIfFree;
  readonly clock: Clock;
  readonly start?: StartEngine;
};

/** One kind of work with home servers. Each has pairings of its own. */
export type EndpointKind = {
  /** Held by the window that is connected. */
  readonly owner: string;
  storeOf(account: string, lock: Lock): SealedRecordStore;
  /** Said to a caller whose operation may not connect, or no longer. */
  readonly unavailable: string;
  /** Said when an engine did not end. */
  readonly stuck: string;
  /** Why a socket closes. */
  readonly closed: string;
  /** Said when the pairings can't be read while another window is connected. Null where they can. */
  readonly otherWindow: string | null;
};

const ROOMS: EndpointKind = {
  owner: ROOM_LINK_OWNER,
  storeOf: roomLinkStore,
  unavailable: 'The dedicated room endpoint is unavailable in this foreground account.',
  stuck: 'Room endpoint shutdown failed; close this page before reopening it.',
  closed: 'Room connection closed.',
  otherWindow: 'Private groups are connected in another window. Close that connection first.',
};

/** An engine may look for its relays for ever, and as long as somebody waits for it nobody can do anything with their groups. */
const LONGEST_WAIT_MS = 60_000;

export const createRoomEndpoint = (needs: EndpointNeeds): RoomEndpoint => createEndpoint(ROOMS, needs);

export function createEndpoint(
  { owner, storeOf, unavailable, stuck: stuckText, closed, otherWindow }: EndpointKind,
  { lock, lockIfFree, clock, start = startTovrelEngine }: EndpointNeeds,
): RoomEndpoint {
  /** Aborts when an engine did not end. It may still be at work. */
  const stuck = new AbortController();

  const startInTime: StartEngine = async (config) => {
    const engine = await inTime(clock, LONGEST_WAIT_MS, 'The device link did not start in time.', async (late) => {
      const started = await start(config);
      if (late.aborted) await started.stop();
      return started;
    });
    return {
      pairRoute: (bundle) =>
        inTime(clock, LONGEST_WAIT_MS, 'The home server did not answer in time.', () => engine.pairRoute(bundle)),
      removeRoute: (routeId) => engine.removeRoute(routeId),
      request: (request) => engine.request(request),
      openSocket: (eventUrl, routeId, listener) => engine.openSocket(eventUrl, routeId, listener),
      stop: () =>
        inTime(clock, LONGEST_WAIT_MS, stuckText, async () => engine.stop()).catch((error: unknown) => {
          stuck.abort(error);
          // so that the link stays this window's, and no other one starts a second engine beside this
          return new Promise(() => {});
        }),
    };
  };

  return {
    open(operation, account, mayConnect) {
      const store = storeOf(account, lock);
      const link = createBrowserLink({ name: owner, store, lockIfFree, clock, start: startInTime });
      let isConnected = false;
      operation.onClose(() => stuck.signal.aborted || untilAborted(link.stop(), stuck.signal));

      const isAllowed = () => operation.current() && mayConnect();
      function check(allowed = isAllowed): void {
        if (stuck.signal.aborted) throw new Error(stuckText);
        if (!allowed()) throw new Error(unavailable);
      }

      async function whileAllowed<T>(work: () => Promise<T>): Promise<T> {
        check();
        const result = await untilAborted(work, operation.signal);
        check();
        return result;
      }

      return {
        async resume(relays) {
          const boxes = await whileAllowed(() => link.resume(account, relays));
          isConnected = true;
          return boxes;
        },

        pair: (code) => whileAllowed(() => link.pair(code)),

        async pairedBoxes() {
          check(operation.current);
          const read = () => link.pairedBoxes(account);
          const boxes = await (isConnected || !otherWindow ? read() : lockIfFree(owner, read));
          if (!boxes) throw new Error(otherWindow ?? unavailable);
          return boxes;
        },

        async route(routeId) {
          const config = await whileAllowed(() => store.inTurn(readLinkRecord));
          wipeConfig(config);
          const route = config?.routes.find((each) => each.routeId === routeId);
          if (!route) throw new Error(unavailable);
          const { card, cardSerial, cardVerifiedAt } = route;
          return { routeId, card, cardSerial, cardVerifiedAt };
        },

        request: (request) =>
          whileAllowed(async () => {
            const answer = await link.request(request);
            if (!isAllowed()) wipe(answer.body);
            return answer;
          }),

        openSocket: (eventUrl, routeId, listener) =>
          whileAllowed(() => {
            const heard = { ...listener, onClosed: () => listener.onClosed(closed) };
            return openWhile(isAllowed, heard, check, (own) => link.openSocket(eventUrl, routeId, own));
          }),
      };
    },
  };
}

/** A socket that is no longer allowed closes with the next text, whichever side sends it. That text goes no further. */
async function openWhile(
  isAllowed: () => boolean,
  listener: LinkListener,
  check: () => void,
  open: (listener: LinkListener) => Promise<LinkSocket>,
): Promise<LinkSocket> {
  let socket: LinkSocket | null = null;
  function mayGoOn(): boolean {
    if (isAllowed()) return true;
    socket?.disconnect();
    return false;
  }
  socket = await open({
    onText: (text) => mayGoOn() && listener.onText(text),
    onClosed: listener.onClosed,
  });
  mayGoOn();
  const { disconnect, sendText } = socket;
  return {
    disconnect,
    sendText(text) {
      if (!mayGoOn()) check();
      return sendText(text);
    },
  };
}
