import type { BoardsStart } from '../../../lib/board/frame.ts';
import { loadEndpoints } from '../../../lib/config/load-endpoints.ts';
import { systemClock } from '../../../lib/flow/clock.ts';
import { createKeyValueStore } from '../../../lib/storage/key-value-store.ts';
import { connectPageKeys } from '../appearance/page-keys.ts';
import { createTextSize } from '../appearance/text-size.ts';
import { createTheme } from '../appearance/theme.ts';
import { focusBySkipLink } from '../board/address.ts';
import { createBoardsFrame } from './embed.ts';

// The only module that the document loads.

const page = document.documentElement;
const store = createKeyValueStore(() => localStorage);
const theme = createTheme(page, store);
const textSize = createTextSize(page, store);

const root = document.getElementById('app') as HTMLElement;
focusBySkipLink(root);
connectPageKeys(document);

async function run(options: BoardsStart) {
  const [endpoints, { startBoardsApp }, { createBoardNetwork }] = await Promise.all([
    loadEndpoints(`${import.meta.env.BASE_URL}endpoints.json`, fetch),
    import('./boards-app.tsx'),
    import('../boards/network.ts'),
  ]);
  return startBoardsApp(root, options, {
    clock: systemClock,
    locks: navigator.locks,
    relays: endpoints?.relays ?? [],
    fileServers: endpoints?.fileServers ?? [],
    textSize,
    theme,
    linkBase: location.origin + location.pathname,
    openRelays: createBoardNetwork(systemClock),
  });
}

const embed = createBoardsFrame(root, systemClock, run);
window.plosketEmbed = embed;
window.addEventListener('beforeunload', (event) => embed.hasPendingEdits() && event.preventDefault());
window.dispatchEvent(new Event('plosket-ready'));
// what went wrong is on screen
if (window.parent === window) embed.start().catch(() => {});
