import { AS_TYPED, PasswordInput } from '../../../lib/ui/password-input.tsx';
import { openSheet, type Sheet } from '../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../lib/ui/sheet-page.tsx';
import { openUploadsDialog } from './files/uploads-dialog.tsx';
import { oneAtATime } from './one-at-a-time.ts';
import { isStandalone } from './own-relays.ts';
import type { WindowHome } from './window-home.ts';

const CONNECTING = 'Connecting…';
const PURPOSE =
  'A home server of your own, called a Yarnel, can carry what is written in your rooms, so that no public relay gets it. ' +
  'You need a Nostr account, a Yarnel that is running, the address of its Tovrel relay, and a pairing code from it.';

/** Pairs the person's home servers with this browser, and names a relay that stands by itself. */
export function openConnectDialog(document: Document, home: WindowHome): void {
  openSheet(document, {
    id: 'yarnelSettings',
    label: 'yarnelTitle',
    closedBy: 'closerequest',
    view: (sheet) => connectionIn(document, sheet, home),
  });
}

function connectionIn(document: Document, sheet: Sheet, { link, relays, routes, files }: WindowHome) {
  const deeds = oneAtATime(sheet);
  let isConnected = link.boxes().length > 0;
  const field = (id: string) => sheet.dialog.querySelector<HTMLInputElement>(`#${id}`) as HTMLInputElement;

  async function connect(): Promise<string> {
    const account = routes.signer?.pubkey;
    if (!account) throw new Error('Sign in before connecting Yarnel.');
    const named = field('yarnelRelays').value.split(/\s+/).filter(Boolean);
    const { length } = await link.resume(account, named.length > 0 ? named : undefined);
    isConnected = true;
    if (length === 0) return 'Ready to pair. Paste a current code from your Yarnel.';
    return `Connection resumed. ${length} paired Yarnel route${length === 1 ? '' : 's'} available.`;
  }

  async function pair(): Promise<string> {
    const code = field('yarnelCode').value.trim();
    field('yarnelCode').value = '';
    await link.pair(code);
    return 'Yarnel paired and saved on this browser. Choose Yarnel for a room from that room’s settings to activate routing.';
  }

  async function close(): Promise<string> {
    isConnected = false;
    await link.stop();
    return 'Connection closed. The sealed pairing is kept for reconnecting.';
  }

  async function forget(): Promise<string> {
    if (routes.permissions().some(({ box }) => !isStandalone(box))) {
      throw new Error('Withdraw every saved Yarnel room permission before forgetting this pairing.');
    }
    if ((await files.uploads()).length > 0) {
      throw new Error('Delete your private uploads on that Yarnel before forgetting this pairing.');
    }
    isConnected = false;
    await link.forget();
    return 'Pairing forgotten on this browser. Remove the paired device on Yarnel to revoke it there.';
  }

  async function saveRelay(): Promise<string> {
    const url = relays.saveStandalone(field('standaloneRelay').value);
    return `Standalone relay saved: ${url}. Choose it in a room’s routing settings to activate that room.`;
  }

  async function forgetRelay(): Promise<string> {
    if (routes.permissions().some(({ box }) => isStandalone(box))) {
      throw new Error('Withdraw every saved standalone room permission before forgetting this relay.');
    }
    relays.forgetStandalone();
    return 'Standalone relay forgotten on this browser.';
  }

  return () => {
    const button = (id: string, label: string, work: () => Promise<string>) => (
      <button id={id} type="button" disabled={deeds.isBusy} onClick={() => void deeds.run(CONNECTING, work)}>
        {label}
      </button>
    );
    const hasStandalone = relays.boxes().some(isStandalone);
    return (
      <SheetPage id="yarnelTitle" title="Yarnel connection" close={() => sheet.close()}>
        <p>{PURPOSE}</p>
        <div class="field">
          <label for="yarnelRelays">Tovrel relays</label>
          <div class="with-button">
            <input id="yarnelRelays" type="text" {...AS_TYPED} placeholder="The saved ones" />
            {isConnected
              ? button('closeYarnel', 'Close connection', close)
              : button('connectYarnel', 'Connect', connect)}
          </div>
        </div>
        {isConnected && (
          <div class="field">
            <label for="yarnelCode">Pairing code</label>
            <div class="with-button">
              <PasswordInput id="yarnelCode" secret="pairing code" autocomplete="off" />
              {button('pairYarnel', 'Pair', pair)}
            </div>
          </div>
        )}
        <p id="yarnelStatus" role="status">
          {deeds.status}
        </p>
        <details open={link.boxes().length > 0}>
          <summary>Uploads and pairings of this browser</summary>
          <div class="server-buttons">
            <button id="privateUploads" type="button" onClick={() => openUploadsDialog(document, files)}>
              Private uploads
            </button>
            {button('forgetYarnel', 'Forget local pairing', forget)}
          </div>
        </details>
        <details open={hasStandalone}>
          <summary>A relay of your own without a Yarnel</summary>
          <div class="field">
            <label for="standaloneRelay">Standalone relay</label>
            <div class="with-button">
              <input id="standaloneRelay" type="text" {...AS_TYPED} placeholder="wss://relay.example/events" />
              {button('saveStandalone', 'Save', saveRelay)}
            </div>
          </div>
          {hasStandalone && button('forgetStandalone', 'Forget relay', forgetRelay)}
        </details>
      </SheetPage>
    );
  };
}
