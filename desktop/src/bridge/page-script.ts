/*
 * Builds the frozen object through which the page talks to the desktop process. Calls that need an
 * answer leave as requests, the others as messages, and events come back through listeners;
 * several members drop values of the wrong type on the way. What a window offers follows from its
 * switches, which are read once, while the object is built. State between calls exists in two
 * places: the pairing keeps a link until someone listens, and the attachment writes remember the
 * last chunk of each stream.
 */
import type { CompositorCommand, QuendleDesktop } from '../../../lib/desktop-bridge.ts';
import { type BridgePort, SHARE_AREA_SWITCH, TITLE_BAR_SWITCH } from './bridge-port.ts';
import { isPairingFragment } from './pairing-fragment.ts';

/**
 * The page's side of the bridge. It shares the page's world, where any script may replace the built-ins later: so
 * `port` is never an argument or the `this` of anything but its own methods, and the page cannot get hold of it.
 */
export function createBridge(port: BridgePort): QuendleDesktop {
  // Subscribes to pairing links right away, so one that comes before the page has set its listener
  // is kept.
  const pairing = createPairing(port);
  const attachments = createAttachmentWrites(port);
  const mode = readSwitch(port, SHARE_AREA_SWITCH);
  // Any other value, such as 'all', counts as no share area, which also turns off redaction and
  // compositor marks.
  const shareAreaMode = mode === 'frame' || mode === 'preview' ? mode : null;

  // The type of the answer is only asserted, not checked; a failure reaches the page as a
  // rejection.
  const request = <T>(channel: string, ...args: readonly unknown[]) => port.request(channel, ...args) as Promise<T>;
  // Turns a rejection into false, so the page cannot tell a failed request from a refused one.
  const attempt = (channel: string, ...args: readonly unknown[]) =>
    request<boolean>(channel, ...args).catch(() => false);
  // Passes on the first value of an event and returns the port's function for removing the
  // listener. Without `accepts`, the value reaches the listener unchecked.
  const listen = <T>(channel: string, listener: (value: T) => void, accepts?: (value: unknown) => boolean) =>
    port.on(channel, (value) => {
      if (!accepts || accepts(value)) listener(value as T);
    });

  return Object.freeze<QuendleDesktop>({
    onWirrelPairing: pairing.listen,
    titleBar: readSwitch(port, TITLE_BAR_SWITCH) === 'inset' ? 'inset' : null,
    // The check runs before the destructuring, which would throw on null. The listener gets a new
    // object with `fullScreen` alone.
    onWindowState: (listener) =>
      listen<{ fullScreen: boolean }>(
        'desktop:window-state',
        ({ fullScreen }) => listener({ fullScreen }),
        (state) => isObject(state) && 'fullScreen' in state && isBoolean(state.fullScreen),
      ),
    supportsShareArea: shareAreaMode !== null,
    shareAreaMode,
    armShareArea: () => request('desktop:area-arm'),
    shareAreaState: () => request('desktop:area-state'),
    shareAreaCheck: () => request('desktop:area-check'),
    platform: port.platform,
    openDeviceSettings: (kind) => request('desktop:device-settings', kind),
    screenAccess: () => request('desktop:screen-access'),
    ownCaptureIds: () => request('desktop:own-capture-ids'),
    shareAreaAction: (action, value) => port.send('desktop:area-action', action, value),
    supportsRedaction: shareAreaMode === 'frame',
    marksAction: (action, value) => port.send('desktop:marks-action', action, value),
    onMarksDrawing: (listener) => listen('desktop:marks-drawing', listener, isBoolean),
    supportsCompositorMarks: shareAreaMode === 'preview',
    compositorMarksBegin: (lease, kind) => request('desktop:compositor-marks-begin', lease, kind),
    compositorMarksPaint: (lease, strokes) => port.send('desktop:compositor-marks-paint', lease, strokes),
    compositorMarksEnd: (lease) => port.send('desktop:compositor-marks-end', lease),
    // Goes to the port directly because this event carries two values and `listen` hands on one.
    onCompositorMark: (listener) =>
      port.on('desktop:compositor-mark', (lease, command) => listener(lease as string, command as CompositorCommand)),
    redactionBegin: () => request('desktop:redaction-begin'),
    redactionState: () => request('desktop:redaction-state'),
    redactionAction: (id, action, value) => port.send('desktop:redaction-action', id, action, value),
    onRedactionState: (listener) => listen('desktop:redaction-state', listener),
    onShareAreaState: (listener) => listen('desktop:area-state', listener),
    onShareAreaCheck: (listener) => listen('desktop:area-check', listener),
    setUnread: (count) => {
      if (Number.isSafeInteger(count) && count >= 0) port.send('desktop:unread', count);
    },
    notify: (content) => port.send('desktop:notify', content),
    clearRoomNotices: (roomId) => {
      if (isText(roomId)) port.send('desktop:notify-clear-room', roomId);
    },
    clearNotice: (tag) => {
      if (isText(tag)) port.send('desktop:notify-clear', tag);
    },
    onOpenRoom: (listener) => {
      // Listening comes before the ready message, or a room opened in response to it could arrive
      // with nobody to hear it.
      const remove = listen('desktop:open-room', listener, isText);
      port.send('desktop:open-room-ready');
      return remove;
    },
    setRoomMenuState: (state) => {
      if (isObject(state)) port.send('desktop:room-menu-state', state);
    },
    onMenuCommand: (listener) => listen('desktop:menu-command', listener, isText),
    setCallActive: (active) => {
      if (isBoolean(active)) port.send('desktop:call-state', active);
    },
    setRelayContext: (context) => {
      if (isObject(context)) port.send('desktop:wirrel-relay-context', context);
    },
    relayState: () => request('desktop:wirrel-relay-state'),
    relayStart: () => attempt('desktop:wirrel-relay-start'),
    relayStop: () => attempt('desktop:wirrel-relay-stop'),
    // `async` makes the early false a promise too, so the caller can await either outcome.
    relaySetStartOnOpen: async (on) => isBoolean(on) && attempt('desktop:wirrel-relay-start-on-open', on),
    relayRemoveKeys: () => attempt('desktop:wirrel-relay-remove-keys'),
    onRelayState: (listener) => listen('desktop:wirrel-relay-state', listener),
    updateState: () => request('desktop:update-state'),
    yarnelRoomWindowReady: () => request('desktop:yarnel-room-window-ready'),
    installUpdate: () => request('desktop:update-install'),
    onUpdateState: (listener) => listen('desktop:update-state', listener),
    beginAttachment: (metadata) => request<string | null>('desktop:attachment-begin', metadata).catch(() => null),
    writeAttachment: attachments.write,
    closeAttachment: attachments.close,
    closeAttachments: attachments.closeAll,
  });
}

/** A pairing link may arrive before the page is ready for it: the latest one waits here for the page's listener. */
function createPairing(port: BridgePort) {
  // One listener at most: a later one replaces it, and nothing here removes it.
  let listener: ((fragment: string) => void) | undefined;
  let waiting: string | undefined;
  port.on('desktop:pair-wirrel', (fragment) => {
    // Checked before anything is stored, so a malformed fragment cannot displace a good one that
    // is waiting.
    if (!isPairingFragment(fragment)) return;
    if (listener) listener(fragment);
    else waiting = fragment;
  });
  return {
    listen(next: (fragment: string) => void) {
      if (typeof next !== 'function') return;
      listener = next;
      port.send('desktop:pairing-ready');
      // Emptied before `next` runs: if that listener sets another one from within, the same
      // fragment is not delivered twice.
      const fragment = waiting;
      waiting = undefined;
      if (fragment !== undefined) next(fragment);
    },
  };
}

/** Chunks of one attachment leave one after the other, and a close leaves after them. */
function createAttachmentWrites(port: BridgePort) {
  /** The last write of each stream that has any under way. None of them rejects. */
  const last = new Map<string, Promise<boolean>>();
  // Waits for the earlier chunk to finish but ignores its result. For the first chunk `earlier` is
  // undefined and the request leaves almost at once.
  const send = async (earlier: Promise<boolean> | undefined, id: string, chunk: Uint8Array, finish: boolean) => {
    await earlier;
    try {
      return (await port.request('desktop:attachment-write', id, chunk, finish)) as boolean;
    } catch {
      return false;
    }
  };
  return {
    async write(id: string, chunk: Uint8Array, finish: boolean) {
      // Nothing is awaited between reading the last write and storing this one, so two calls in a
      // row form a chain: the second finds the first and waits for it.
      const write = send(last.get(id), id, chunk, finish);
      last.set(id, write);
      const taken = await write;
      // Only the newest write removes the entry. If chunk 1 ends while chunk 2 is under way, the
      // entry belongs to 2 and must stay, or chunk 3 would not wait for it.
      if (last.get(id) === write) last.delete(id);
      return taken;
    },
    async close(id: string) {
      // Covers the writes made up to this call; one that is added during the wait does not delay
      // the close.
      await last.get(id);
      port.send('desktop:attachment-close', id);
    },
    async closeAll() {
      // `Promise.all` would stop waiting at the first rejection; as these promises never reject,
      // it waits for every stream.
      await Promise.all(last.values());
      port.send('desktop:attachment-close-all');
    },
  };
}

/**
 * For the name `--quendle-title-bar`, the switch `--quendle-title-bar=inset` gives 'inset'; the 1
 * skips the equals sign. The first match wins, and without one the result is undefined.
 */
const readSwitch = (port: BridgePort, name: string) =>
  port.switches.find((each) => each.startsWith(`${name}=`))?.slice(name.length + 1);

const isBoolean = (value: unknown) => typeof value === 'boolean';
const isText = (value: unknown) => typeof value === 'string';
/**
 * `typeof null` is 'object' too, hence the second condition. Arrays pass.
 */
const isObject = (value: unknown) => typeof value === 'object' && value !== null;
