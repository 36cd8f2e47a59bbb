/*
 * Starts the board page inside a room's frame: it sets up the appearance and keys, creates the
 * frame object and hands it over through the window.
 */
import { systemClock } from '../../../lib/flow/clock.ts';
import { createKeyValueStore } from '../../../lib/storage/key-value-store.ts';
import { connectPageKeys } from '../appearance/page-keys.ts';
import { createTextSize } from '../appearance/text-size.ts';
import { createTheme } from '../appearance/theme.ts';
import { focusBySkipLink } from '../board/address.ts';
import { createRoomBoardFrame } from './room-page.ts';

// The only module that the document loads.

const page = document.documentElement;
const store = createKeyValueStore(() => localStorage);
const theme = createTheme(page, store);
const textSize = createTextSize(page, store);

const root = document.getElementById('app') as HTMLElement;
focusBySkipLink(root);
connectPageKeys(document);

const frame = createRoomBoardFrame(root, { clock: systemClock, textSize, theme });
// Set before the event goes out, so that whoever waits for it finds the frame there.
window.plosketRoomBoard = frame;
// Cancelling the event makes the browser ask before edits still pending are lost.
window.addEventListener('beforeunload', (event) => frame.hasPendingEdits && event.preventDefault());
window.dispatchEvent(new Event('plosket-room-ready'));
