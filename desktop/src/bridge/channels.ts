/*
 * Connects the page's messages to the parts of the desktop process that answer them.
 * `createChannels` builds one table from channel name to a test of the sender, a handler and, for
 * requests, a neutral answer. The function that it returns looks up the channel, tests the sender,
 * runs the handler and replaces an empty result by the neutral answer. The table itself keeps no
 * state between messages; that lies in the parts passed in as needs. The share area is touched
 * from two sides, by its own channels and by the start of a redaction.
 */
import type { RelayView, UpdaterState } from '../../../lib/desktop-bridge.ts';
import type { RelayHosting } from '../call-relay/relay-hosting.ts';
import type { DesktopNotices } from '../desktop-notices.ts';
import { logFailure } from '../log-failure.ts';
import type { LinkOpener } from '../open-link.ts';
import { isAppUrl } from '../origin-policy.ts';
import type { ShareTools } from '../share-tools/share-tools.ts';
import type { Sender } from '../shell/shell.ts';
import type { Updater } from '../updates/updater.ts';
import type { CompositorDrawing } from './compositor-drawing.ts';

/**
 * Parameters typed `unknown` are handed over just as the page sent them. A definite type, such as
 * the boolean of `call.set`, means that the handler below has checked the value first.
 */
export type ChannelNeeds = {
  /** The address that the main window shows now: what was trusted when it asked may have moved on since. */
  address(): string | undefined;
  /** A repeated value changes nothing. */
  readonly call: { readonly active: boolean; set(active: boolean): void };
  readonly hosting: RelayHosting;
  readonly updates: Pick<Updater, 'state'>;
  /** Restarts into the update that is ready, while `trusted` says that the page may ask for it. */
  installUpdate(trusted: () => boolean): Promise<boolean>;
  /**
   * The compositor is reached through `drawing` alone, which checks the lease before anything is
   * painted.
   */
  readonly tools: Omit<ShareTools, 'compositor'>;
  /**
   * Without it, a begin answers false, and paint and end do nothing.
   */
  readonly drawing?: CompositorDrawing | undefined;
  readonly notices: Pick<DesktopNotices, 'show' | 'clearRoom' | 'clearTag'>;
  readonly unread: { set(count: unknown): void };
  readonly menu: { accept(state: unknown): void };
  readonly attachments: {
    begin(metadata: unknown): string | null | Promise<string | null>;
    write(id: unknown, chunk: unknown, finish: unknown): boolean;
    close(id: unknown): void;
    closeAll(): void;
  };
  readonly links: Pick<LinkOpener, 'roomsReady' | 'pairingReady'>;
  openDeviceSettings(kind: unknown): Promise<boolean>;
  captureIds(): Promise<readonly string[]>;
  /**
   * The page can also see 'unknown', the neutral answer for a sender that fails the test.
   */
  readonly screenAccess: 'granted' | 'not-determined';
};

type Test = (from: Sender) => boolean;
/** Gives undefined also for invalid arguments. */
type Handler = (...args: readonly unknown[]) => unknown;
/**
 * `neutral` does two jobs: it is the answer to a refused or empty request, and its absence marks a
 * message, whose failures are logged instead of thrown.
 */
type Channel = { readonly test: Test; readonly handler: Handler; readonly neutral?: unknown };

/**
 * Lets a subframe of the main window through as well, if `from.url` belongs to the application;
 * `inMainFrame` shuts subframes out.
 */
const inWindow: Test = (from) => from.mainWindow && isAppUrl(from.url);
const inMainFrame: Test = (from) => from.mainFrame && inWindow(from);

const request = (test: Test, neutral: unknown, handler: Handler): Channel => ({ test, handler, neutral });
const message = (test: Test, handler: Handler): Channel => ({ test, handler });

const NO_UPDATES: UpdaterState = { phase: 'disabled' };

/** Answers the page. A request that fails its test or makes no sense gets the neutral answer, without a reason. */
export function createChannels(needs: ChannelNeeds) {
  const { call, tools, drawing, hosting, updates, links, notices, attachments } = needs;
  // Each of these may be absent, hence the `?.` in the handlers: a request then ends in its
  // neutral answer, and a message has no effect on the absent tool.
  const { area, redaction, marks } = tools;
  // Reads the address when it is called, not when the request came in, so a page that has moved on
  // during a slow start or install no longer counts.
  const stillTrusted = () => isAppUrl(needs.address() ?? '');

  const channels = new Map<string, Channel>([
    ['desktop:device-settings', request(inMainFrame, false, (kind) => needs.openDeviceSettings(kind))],
    ['desktop:screen-access', request(inWindow, 'unknown', () => needs.screenAccess)],
    ['desktop:own-capture-ids', request(inWindow, [], () => needs.captureIds())],
    // no other window can show the application: the ones that the page opens have no address
    ['desktop:yarnel-room-window-ready', request(inMainFrame, false, () => true)],
    ['desktop:open-room-ready', message(inMainFrame, () => links.roomsReady())],
    ['desktop:pairing-ready', message(inMainFrame, () => links.pairingReady())],
    ['desktop:room-menu-state', message(inMainFrame, (state) => needs.menu.accept(state))],

    ['desktop:unread', message(inMainFrame, (count) => needs.unread.set(count))],
    ['desktop:notify', message(inMainFrame, (content) => notices.show(content))],
    ['desktop:notify-clear-room', message(inMainFrame, (roomId) => notices.clearRoom(roomId))],
    ['desktop:notify-clear', message(inMainFrame, (tag) => notices.clearTag(tag))],

    ['desktop:call-state', message(inMainFrame, (active) => typeof active === 'boolean' && call.set(active))],
    ['desktop:area-arm', request(inWindow, false, armArea)],
    ['desktop:area-state', request(inWindow, null, () => area?.state())],
    ['desktop:area-check', request(inWindow, null, () => area?.check())],
    ['desktop:area-action', message(inWindow, actOnArea)],
    ['desktop:redaction-begin', request(inWindow, null, beginRedaction)],
    ['desktop:redaction-state', request(inWindow, null, () => redaction?.state())],
    ['desktop:redaction-action', message(inWindow, actOnRedaction)],
    ['desktop:marks-action', message(inWindow, (action, value) => marks?.action(action, value))],
    [
      'desktop:compositor-marks-begin',
      request(inMainFrame, false, (lease, kind) => drawing?.begin(lease, kind, stillTrusted)),
    ],
    ['desktop:compositor-marks-paint', message(inMainFrame, (lease, strokes) => drawing?.paint(lease, strokes))],
    ['desktop:compositor-marks-end', message(inMainFrame, (lease) => drawing?.end(lease))],

    ['desktop:wirrel-relay-context', message(inMainFrame, (context) => hosting.setContext(context))],
    ['desktop:wirrel-relay-state', request(inMainFrame, null, () => relayView(hosting))],
    ['desktop:wirrel-relay-start', request(inMainFrame, false, startRelay)],
    ['desktop:wirrel-relay-stop', request(inMainFrame, false, () => hosting.stop())],
    ['desktop:wirrel-relay-start-on-open', request(inMainFrame, false, setStartOnOpen)],
    ['desktop:wirrel-relay-remove-keys', request(inMainFrame, false, () => hosting.removeKeys())],

    ['desktop:update-state', request(inMainFrame, NO_UPDATES, () => updates.state())],
    ['desktop:update-install', request(inMainFrame, false, () => needs.installUpdate(stillTrusted))],

    ['desktop:attachment-begin', request(inMainFrame, null, (metadata) => attachments.begin(metadata))],
    [
      'desktop:attachment-write',
      request(inMainFrame, false, (id, chunk, finish) => attachments.write(id, chunk, finish)),
    ],
    ['desktop:attachment-close', message(inMainFrame, (id) => attachments.close(id))],
    ['desktop:attachment-close-all', message(inMainFrame, () => attachments.closeAll())],
  ]);

  function armArea() {
    if (!area?.open) return false;
    area.arm(true);
    return true;
  }

  // The action runs first; a close then also disarms, so that a closed area does not stay armed.
  function actOnArea(action: unknown, value: unknown) {
    area?.action(action, value);
    if (action === 'close') area?.arm(false);
  }

  // The state is read after `begin`, so the answer already describes the new redaction. The area
  // is disarmed in between, even where there is no redaction tool.
  function beginRedaction() {
    redaction?.begin();
    area?.arm(false);
    return redaction?.state();
  }

  // An id of null is valid and passes, while 7 or a missing id drops the message, as does an
  // action that is not text.
  function actOnRedaction(id: unknown, action: unknown, value: unknown) {
    if (typeof action !== 'string' || (id !== null && typeof id !== 'string')) return;
    redaction?.action(id, action, value);
  }

  // True says only that the start was asked for; how it went shows in the relay's state.
  function startRelay() {
    hosting.start({ person: true });
    return true;
  }

  // The text 'true' gives false here and leaves the stored choice alone.
  function setStartOnOpen(on: unknown) {
    return typeof on === 'boolean' && hosting.setStartOnOpen(on);
  }

  return async (channel: string, args: readonly unknown[], from: Sender): Promise<unknown> => {
    const known = channels.get(channel);
    // An unknown channel and a refused message both give undefined; a refused request gives its
    // neutral value, such as false for 'desktop:area-arm'.
    if (!known?.test(from)) return known?.neutral;
    const { handler, neutral } = known;
    try {
      // The `await` also brings a handler's later failure into the `catch`. `??` replaces only
      // null and undefined, so a false from `attachments.write` reaches the page as false.
      return (await handler(...args)) ?? neutral;
    } catch (error) {
      // The sender of a request waits for an answer and can receive the error. Nobody waits for a
      // message, so its error ends in the log.
      if (neutral !== undefined) throw error;
      logFailure(`Message ${channel} failed`, error);
    }
  };
}

/** The call relay's state as the page gets it, here and as an event after each change. */
export const relayView = (hosting: Pick<RelayHosting, 'state' | 'pairing'>): RelayView => ({
  state: hosting.state(),
  pairing: hosting.pairing() ?? null,
});
