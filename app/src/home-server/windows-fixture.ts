/*
 * Simulates a browser with several windows, so that the real barrier, routes and activation can be
 * run against each other on a fake clock. The browser holds what windows share: locks, saved
 * permissions, message listeners, the private relay and the record of what was said in public.
 * Each window builds its own barrier, routes and activation on top, with its timers and messages
 * passing through a gate that can freeze or drop them. Work that takes time has to be awaited
 * through during, which moves the clock.
 */
import { fromHex } from '../../../lib/crypto/bytes.ts';
import { newSecretKey, publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import type { Clock } from '../../../lib/flow/clock.ts';
import { nowSeconds, pause } from '../../../lib/flow/clock.ts';
import { type EventSigner, type NostrEvent, signEvent, tagValue } from '../../../lib/nostr/event.ts';
import { ROOM_EVENT_KINDS } from '../../../lib/room/kinds.ts';
import { createFakeClock, settleQuickly } from '../../../testing/fake-clock.ts';
import { createGrantDoor } from '../../../testing/grant-door.ts';
import { createRelayOnClock } from '../../../testing/relay-on-clock.ts';
import type { PoolView } from '../relays/pool-view.ts';
import { createRoomActivation } from './activation.ts';
import { openRouteBarrier } from './barrier.ts';
import type { OwnRelays } from './own-relays.ts';
import { checkRoomPermission, keyOf } from './permission.ts';
import { createRoomRoutes } from './room-routes.ts';
import { NO_ROUTES } from './saved-routes.ts';

export const ROOM = 'b0'.repeat(32);
export const CONTROL = 'c0'.repeat(32);
export const BOX = { routeId: 'standalone-vurn', eventUrl: 'wss://home.example/events' };

/**
 * Fixed keys of 32 bytes give the same account and device in each run, unlike the guest's, which
 * are made anew.
 */
const accountSk = fromHex('01'.repeat(32));
export const deviceSk = fromHex('02'.repeat(32));
export const signer: EventSigner = {
  pubkey: publicKeyOf(accountSk),
  signEvent: async (event) => signEvent(event, accountSk),
};
export const guest = { persona: publicKeyOf(newSecretKey()), device: publicKeyOf(newSecretKey()) };

/**
 * Five minutes of the fake clock, not of real time.
 */
const LONGEST_MS = 300_000;
/** The person is asked each time. */
const SIGNING_MS = 400;

type Waiting = { readonly name: string; readonly isShared: boolean; begin(): void };

/** The locks of one browser, in the order in which windows ask for them. */
function createLocks() {
  // Entries are told apart by identity, so two shared holders of one name can both stand here and
  // each removes only itself.
  const held = new Set<{ readonly name: string; readonly isShared: boolean }>();
  const waiting: Waiting[] = [];

  // Begins whatever may begin, in the order of asking. A request waits for those of its name that
  // are held or asked earlier, unless it and all of them are shared. With A shared and held and B
  // exclusive and waiting, a shared C waits behind B and does not overtake it.
  function grant(): void {
    // A copy, because entries are taken out of the list during the loop.
    for (const each of [...waiting]) {
      const before = waiting.slice(0, waiting.indexOf(each));
      const inTheWay = [...held, ...before].filter(({ name }) => name === each.name);
      if (inTheWay.length > 0 && !(each.isShared && inTheWay.every(({ isShared }) => isShared))) continue;
      waiting.splice(waiting.indexOf(each), 1);
      each.begin();
    }
  }

  // Settles as the work does. Without a mode the lock is exclusive.
  const request = (name: string, { mode, signal }: LockOptions, work: () => unknown) =>
    new Promise((resolve, reject) => {
      const isShared = mode === 'shared';
      const own = {
        name,
        isShared,
        begin() {
          // Noted before the work starts, so that the next candidates in the same pass find it in
          // their way.
          held.add(own);
          void Promise.resolve(work())
            .then(resolve, reject)
            .finally(() => {
              // Released whether the work succeeded or failed, and then offered to those who wait.
              held.delete(own);
              grant();
            });
        },
      };
      waiting.push(own);
      signal?.addEventListener('abort', () => {
        const at = waiting.indexOf(own);
        // Once the lock is held, an abort changes nothing.
        if (at < 0) return;
        waiting.splice(at, 1);
        reject(signal.reason);
        // The one that gave up may have been all that stood between a shared holder and a shared
        // request behind it.
        grant();
      });
      grant();
    });
  return { request, query: async () => ({ held: [...held], pending: [] }) } as unknown as LockManager;
}

/** What a public relay hears of the room. */
type Heard = { readonly window: number; readonly what: string };

/** One browser with its windows, a public relay that notes what it hears, and a relay of the person's own. */
export function createBrowser() {
  const clock = createFakeClock(undefined, settleQuickly);
  const locks = createLocks();
  const heard: Heard[] = [];
  const listeners = new Map<number, (message: object) => void>();
  const grants: NostrEvent[] = [];
  // The relay starts with no grants, and those it records are collected in memory, where revoked
  // counts them.
  const journal = {
    read: () => ({ values: [], lines: 0 }),
    append: (grant: NostrEvent) => void grants.push(grant),
  };
  const home = createRelayOnClock(
    clock,
    undefined,
    createGrantDoor({ eventUrl: () => BOX.eventUrl, now: () => nowSeconds(clock), journal }),
  );
  let saved = NO_ROUTES;
  let changes = 0;
  let isHomeGone = false;
  let isRoomOver = false;
  let count = 0;

  const consents = {
    read: async () => saved,
    async put(permission: Parameters<typeof checkRoomPermission>[0]) {
      // The check comes first, so a permission that it refuses leaves the saved list as it was.
      const checked = checkRoomPermission(permission);
      const others = saved.permissions.filter((each) => keyOf(each) !== keyOf(checked));
      // Replaces the permission with the same key. The counter gives 1, 2, 3 and so on, so no two
      // saves share a revision, even with equal content.
      saved = { revision: String(++changes), permissions: [...others, checked] };
    },
  };

  async function openWindow() {
    const id = ++count;
    const missed: (() => void)[] = [];
    let isFrozen = false;
    let isGone = false;
    /** A window that hangs does nothing, and does it all afterwards. */
    const whenAwake = (run: () => void) => {
      // What reaches a closed window is dropped, not kept for later.
      if (isGone) return;
      if (isFrozen) missed.push(run);
      else run();
    };
    // Only timers are held up by a freeze. The time itself runs on, so a thawed window finds that
    // it is later than it last knew.
    const own: Clock = { ...clock, later: (run, milliseconds) => clock.later(() => whenAwake(run), milliseconds) };
    // One resolver for each lock that the barrier was granted. Closing the window calls them,
    // which ends the race and frees the lock even if its work never finishes.
    const goneLocks: (() => void)[] = [];
    const barrier = await openRouteBarrier({
      clock: own,
      locks: {
        query: locks.query.bind(locks),
        // they end with the window
        request: ((name: string, options: LockOptions, work: () => unknown) =>
          locks.request(name, options, () =>
            Promise.race([work(), new Promise<void>((resolve) => goneLocks.push(resolve))]),
          )) as LockManager['request'],
      },
      channel: {
        postMessage(data: unknown) {
          // Delivered at once to the other windows and not to the sender, as with a
          // BroadcastChannel.
          for (const [other, tell] of listeners) if (other !== id) tell({ data });
        },
        // Holds one listener for each window, whatever the event type; another would take its
        // place.
        addEventListener: (_type: string, listener: unknown) =>
          void listeners.set(id, (message) => whenAwake(() => (listener as (message: object) => void)(message))),
      },
      read: consents.read,
      areWindowsReady: async () => true,
    });
    const relays: Pick<OwnRelays, 'boxes' | 'openSocket' | 'onChange'> = {
      boxes: () => (isHomeGone ? [] : [BOX]),
      openSocket: () => (url) => home.openSocket(url),
      onChange: () => () => {},
    };
    const routes = createRoomRoutes({
      barrier,
      consents,
      relays: relays as OwnRelays,
      link: { resume: async () => [] },
      isAlive: () => !isRoomOver,
      clock: own,
      // A constant, so that whatever is drawn from it comes out the same in each run.
      random: () => 0.5,
    });
    routes.actAs({
      ...signer,
      async signEvent(event) {
        // Uses the browser's clock and not the window's, so a signature still arrives while the
        // window is frozen.
        await pause(clock, SIGNING_MS);
        return signer.signEvent(event);
      },
    });
    const activation = createRoomActivation({
      routes,
      relays,
      resume: async () => {},
      lock: (name, work) => locks.request(name, {}, work) as ReturnType<typeof work>,
      clock: own,
    });
    const readiness = async () => roster('left');
    const connection = routes.pool(ROOM, openPublic, () => {});

    // Each call gives a new connection with its own closed state, while all of them write to the
    // one record of the browser.
    function openPublic(): PoolView {
      let closed = false;
      const hear = (what: string) => {
        // Speaking after the close fails and leaves no trace in the record, so whatever is
        // recorded was said over an open connection.
        if (closed) throw new Error('pool is closed');
        heard.push({ window: id, what });
      };
      return {
        // A getter, since the routed connection looks at it again on each refresh; a plain value
        // would stay false.
        get closed() {
          return closed;
        },
        connected: true,
        publishing: false,
        onConnection: () => () => {},
        onWritable: () => () => {},
        describe: () => [],
        health: () => [],
        subscribe(filters: unknown) {
          hear(JSON.stringify(filters));
          return () => {};
        },
        // Being async, it turns the error of a closed connection into a rejection, where subscribe
        // throws at once.
        async publish({ content }: NostrEvent) {
          hear(content);
          return { held: false };
        },
        close() {
          closed = true;
        },
      } as unknown as PoolView;
    }

    return {
      connection,
      routes,
      // Activates as keeper for the one guest by default. Null is passed on as it is, for a window
      // that does not keep the relay; only undefined brings the default.
      activate: (guests = [guest]) =>
        activation.activate({
          account: signer.pubkey,
          room: ROOM,
          device: publicKeyOf(deviceSk),
          scopes: [ROOM, CONTROL],
          aliases: [],
          box: BOX,
          guests,
          readiness,
        }),
      renew: () => activation.renew(ROOM, readiness, []),
      withdraw: () => activation.withdraw(ROOM),
      release: () => activation.release(ROOM),
      get isFrozen() {
        return isFrozen;
      },
      /** Gives whether anybody got it. */
      say: (text: string) =>
        isFrozen
          ? Promise.resolve(false)
          : connection.publish(roster(text)).then(
              () => true,
              () => false,
            ),
      freeze() {
        isFrozen = true;
      },
      /** It may have something to say before it hears what it has missed. */
      thaw(word?: string) {
        isFrozen = false;
        if (word) connection.publish(roster(word)).catch(() => {});
        // Empties the list before running it, in order of arrival, so a later thaw repeats
        // nothing.
        for (const run of missed.splice(0)) run();
      },
      close() {
        // Set first, so that nothing set off by the steps below still runs in this window.
        isGone = true;
        listeners.delete(id);
        connection.close();
        for (const end of goneLocks) end();
      },
    };
  }

  // Signed with the device's key, not the account's, and dated by the fake clock.
  const roster = (content: string) => {
    const tags = [['d', ROOM]];
    return signEvent({ kind: ROOM_EVENT_KINDS.ROSTER, created_at: nowSeconds(clock), tags, content }, deviceSk);
  };

  return {
    clock,
    heard,
    openWindow,
    // Looks at the first saved permission only, and is null before there is one.
    get phase() {
      return saved.permissions[0]?.phase ?? null;
    },
    get expires() {
      return saved.permissions[0]?.expires ?? 0;
    },
    /** How many grants its owner has taken back from the relay. */
    get revoked() {
      return grants.filter((grant) => tagValue(grant, 'status') === 'revoked').length;
    },
    endRoom() {
      // Each window asks for this value anew, so the end shows at its next look.
      isRoomOver = true;
    },
    /** The relay of their own is broken for good. */
    loseHome() {
      // Takes the relay off the list of every window, besides cutting it off.
      isHomeGone = true;
      home.cut();
    },
    /** Moves the clock until the work has ended. */
    async during<T>(work: Promise<T>): Promise<T> {
      let isOver = false;
      const end = () => {
        isOver = true;
      };
      // Success and failure both end the loop; the final return then passes on the result or the
      // error.
      work.then(end, end);
      const latest = clock.steadyMs() + LONGEST_MS;
      while (!isOver) {
        // Guards against work that hangs. From a clock at 0 in steps of 100, it throws once
        // 300,100 is reached.
        if (clock.steadyMs() > latest) throw new Error('This never ends.');
        await clock.pass(100);
      }
      return work;
    },
  };
}

export type BrowserWindow = Awaited<ReturnType<ReturnType<typeof createBrowser>['openWindow']>>;
