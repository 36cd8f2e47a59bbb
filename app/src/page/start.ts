import { loadEndpoints } from '../../../lib/config/load-endpoints.ts';
import type { QuendleDesktop } from '../../../lib/desktop-bridge.ts';
import { EMPTY_STATE, TEXT_SIZES } from '../../../lib/menu-commands.ts';
import { createKeyValueStore } from '../../../lib/storage/key-value-store.ts';
import { createDeviceCheck } from '../diagnostics/device-check.ts';
import { deviceRows, deviceStatus } from '../diagnostics/device-report.ts';
import { drawDevice } from '../diagnostics/device-view.tsx';
import { reachServer } from '../diagnostics/reach-server.ts';
import { createStartRecord } from '../diagnostics/start-record.ts';
import { connectDesktopMenu } from '../shell/desktop-menu.ts';
import { createStatusLine } from '../shell/status-line.ts';
import { createTextSize } from '../shell/text-size.ts';
import { byId } from './by-id.ts';

// The page's entry: the one module that acts while it loads, and the one that takes the world from the globals.

declare global {
  interface Window {
    /** Only the desktop program's own window has it. */
    readonly quendleDesktop?: QuendleDesktop;
  }
}

/** Relays far away need a second or two; after this long a person would give up as well. */
const PATIENCE_MS = 8000;

const desktop = window.quendleDesktop ?? null;
const store = createKeyValueStore(() => localStorage);
const textSize = createTextSize(document.documentElement, store);

if (desktop) {
  const refreshMenu = connectDesktopMenu({
    desktop,
    commands: new Map(
      TEXT_SIZES.map((size) => [
        `text-size-${size}` as const,
        () => {
          textSize.choose(size);
          refreshMenu();
        },
      ]),
    ),
    state: () => ({ ...EMPTY_STATE, textSize: textSize.current }),
    later: (run, milliseconds) => void setTimeout(run, milliseconds),
  });
}

const formats = {
  dateAndTime: { dateStyle: 'medium', timeStyle: 'short' },
  timeOfDay: { timeStyle: 'medium' },
} as const;
const showTime = (time: number, format: keyof typeof formats) =>
  new Date(time).toLocaleString(undefined, formats[format]);

const showStatus = createStatusLine(byId('status'));

const checkDevice = createDeviceCheck({
  desktop,
  storage: createStartRecord(store, Date.now()),
  endpoints: () => loadEndpoints(`${import.meta.env.BASE_URL}endpoints.json`, fetch),
  reach: reachServer,
  online: () => navigator.onLine,
  now: Date.now,
  patience: () => AbortSignal.timeout(PATIENCE_MS),
  show(facts) {
    const rows = deviceRows(facts, (time) => showTime(time, 'dateAndTime'));
    const checked = facts.checkedAt === null ? '' : `Checked at ${showTime(facts.checkedAt, 'timeOfDay')}`;
    drawDevice(byId('thisDevice'), { rows, checked }, checkDevice);
    showStatus(deviceStatus(facts));
  },
});

window.addEventListener('online', checkDevice);
window.addEventListener('offline', checkDevice);
// The first format of a time takes as long as all the rest of the start.
addEventListener('load', () => setTimeout(checkDevice));
