import type { BoardsStart } from '../../../lib/board/frame.ts';
import { BOARD_LINKS } from '../../../lib/config/endpoints.ts';
import { loadEndpoints } from '../../../lib/config/load-endpoints.ts';
import { systemClock } from '../../../lib/flow/clock.ts';
import { webOriginOf } from '../../../lib/links/own-links.ts';
import { createKeyValueStore } from '../../../lib/storage/key-value-store.ts';
import { listenForDrops } from '../../../lib/ui/dropped-files.ts';
import { leadsToHttps } from '../../../lib/ui/in-place.ts';
import { connectPageKeys } from '../appearance/page-keys.ts';
import { createTextSize } from '../appearance/text-size.ts';
import { createTheme } from '../appearance/theme.ts';
import { focusBySkipLink } from '../board/address.ts';
import { storageEnvironment } from '../boards/storage-warning.ts';
import type { BoardsAppNeeds } from './boards-app.tsx';
import { createBoardsFrame } from './embed.ts';

// The only module that the document loads.

const page = document.documentElement;
const store = createKeyValueStore(() => localStorage);
const theme = createTheme(page, store);
const textSize = createTextSize(page, store);

const root = document.getElementById('app') as HTMLElement;
focusBySkipLink(root);
connectPageKeys(document);
// an open card takes files. Dropped anywhere else, they would take the place of the boards
listenForDrops(document, { takes: () => false, mark() {}, add() {} });

async function run(options: BoardsStart) {
  const [endpoints, { startBoardsApp }, { createBoardNetwork }] = await Promise.all([
    loadEndpoints(`${import.meta.env.BASE_URL}endpoints.json`, fetch),
    import('./boards-app.tsx'),
    import('../boards/network.ts'),
  ]);
  const needs: BoardsAppNeeds = {
    clock: systemClock,
    locks: navigator.locks,
    relays: endpoints?.relays ?? [],
    fileServers: endpoints?.fileServers ?? [],
    textSize,
    theme,
    linkBase: BOARD_LINKS,
    webOrigin: webOriginOf(location.origin, endpoints?.host),
    openRelays: createBoardNetwork(systemClock),
    storage: storageEnvironment(window),
  };
  const { person, ...others } = options;
  if (person) return startBoardsApp(root, { person, ...others }, needs);
  const { startBoardsAlone } = await import('./alone.ts');
  return startBoardsAlone(root, needs, endpoints?.signerApp);
}

const embed = createBoardsFrame(root, systemClock, run);
window.plosketEmbed = embed;
window.addEventListener('beforeunload', (event) => embed.asksBeforeClosing() && event.preventDefault());
window.dispatchEvent(new Event('plosket-ready'));
// what went wrong is on screen
if (window.parent === window && !leadsToHttps(window)) embed.start().catch(() => {});
