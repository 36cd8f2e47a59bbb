import { wipe } from '../../../../lib/crypto/bytes.ts';
import { createBrowserLink } from '../../../../lib/device-link/device-link.ts';
import { type EngineRoute, type StartEngine, startTovrelEngine } from '../../../../lib/device-link/engine.ts';
import { readLinkRecord, wipeConfig } from '../../../../lib/device-link/link-record.ts';
import type { Box, DeviceLink } from '../../../../lib/device-link/ports.ts';
import type { Clock } from '../../../../lib/flow/clock.ts';
import type { Lock, LockIfFree } from '../../../../lib/flow/lock.ts';
import { inTime, untilAborted } from '../../../../lib/flow/until-aborted.ts';
import type { Operation } from './foreground.ts';
import { ROOM_LINK_OWNER, roomLinkStore } from './link-store.ts';

/** The way of private groups to people's home servers, apart from that of ordinary rooms. A window has one. */
export interface RoomEndpoint {
  /** `mayConnect` is asked before anything goes out, and before an answer is handed on. */
  open(operation: Operation, account: string, mayConnect: () => boolean): RoomLink;
}

/** Ends with the operation for which it was opened. Answers that come later are wiped. */
export interface RoomLink extends Pick<DeviceLink, 'request'> {
  /** One window at a time is connected. `relays` need not be said after the first time. */
  resume(relays?: readonly string[]): Promise<readonly Box[]>;
  pair(code: string): Promise<Box>;
  /** Connects to nothing. Fails while another window is connected. */
  pairedBoxes(): Promise<readonly Box[]>;
  /** By what a home server is known to be the paired one. */
  route(routeId: string): Promise<PublicRoute>;
}

type PublicRoute = Omit<EngineRoute, 'pairedRouteSecret'>;

type EndpointNeeds = {
  readonly lock: Lock;
  readonly lockIfFree: LockIfFree;
  readonly clock: Clock;
  readonly start?: StartEngine;
};

/** An engine may look for its relays for ever, and as long as somebody waits for it nobody can do anything with their groups. */
const LONGEST_WAIT_MS = 60_000;

const UNAVAILABLE = 'The dedicated room endpoint is unavailable in this foreground account.';
const OTHER_WINDOW = 'Private groups are connected in another window. Close that connection first.';
const STUCK = 'Room endpoint shutdown failed; close this page before reopening it.';

export function createRoomEndpoint({
  lock,
  lockIfFree,
  clock,
  start = startTovrelEngine,
}: EndpointNeeds): RoomEndpoint {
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
        inTime(clock, LONGEST_WAIT_MS, STUCK, async () => engine.stop()).catch((error: unknown) => {
          stuck.abort(error);
          // so that the link stays this window's, and no other one starts a second engine beside this
          return new Promise(() => {});
        }),
    };
  };

  return {
    open(operation, account, mayConnect) {
      const store = roomLinkStore(account, lock);
      const link = createBrowserLink({ name: ROOM_LINK_OWNER, store, lockIfFree, clock, start: startInTime });
      let isConnected = false;
      operation.onClose(() => stuck.signal.aborted || untilAborted(link.stop(), stuck.signal));

      const isAllowed = () => operation.current() && mayConnect();
      function check(allowed = isAllowed): void {
        if (stuck.signal.aborted) throw new Error(STUCK);
        if (!allowed()) throw new Error(UNAVAILABLE);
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
          const boxes = await (isConnected ? read() : lockIfFree(ROOM_LINK_OWNER, read));
          if (!boxes) throw new Error(OTHER_WINDOW);
          return boxes;
        },

        async route(routeId) {
          const config = await whileAllowed(() => store.inTurn(readLinkRecord));
          wipeConfig(config);
          const route = config?.routes.find((each) => each.routeId === routeId);
          if (!route) throw new Error(UNAVAILABLE);
          const { card, cardSerial, cardVerifiedAt } = route;
          return { routeId, card, cardSerial, cardVerifiedAt };
        },

        request: (request) =>
          whileAllowed(async () => {
            const answer = await link.request(request);
            if (!isAllowed()) wipe(answer.body);
            return answer;
          }),
      };
    },
  };
}
