import { messageOf } from '../../../../lib/message-of.ts';
import { openSheet, type Sheet } from '../../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../../lib/ui/sheet-page.tsx';
import type { AccountNetwork, NetworkMode } from './account-network.ts';
import { networkStatus } from './network-texts.ts';

/** Lets the person say what their account may reach. */
export function openNetworkDialog(document: Document, network: AccountNetwork): void {
  openSheet(document, {
    id: 'accountNetworkDialog',
    label: 'accountNetworkTitle',
    focus: '#accountNetworkClose',
    view: (sheet) => networkIn(sheet, network),
  });
}

function networkIn({ dialog, onClose, redraw, close }: Sheet, network: AccountNetwork) {
  let problem: string | null = null;

  function choose(mode: NetworkMode): void {
    problem = null;
    try {
      network.choose(mode);
    } catch (error) {
      problem = messageOf(error);
    }
    redraw();
    // the pressed button is gone
    dialog.querySelector<HTMLElement>('#accountNetworkClose')?.focus();
  }

  onClose(network.listen(redraw));
  return () => {
    const { nostr, persisted } = network;
    return (
      <SheetPage
        id="accountNetworkTitle"
        title="Account network"
        close={() => close()}
        closeId="accountNetworkClose"
        buttons={
          <>
            {(nostr || !persisted) && (
              <button id="choosePrivateInvitations" type="button" onClick={() => choose('private-invitations')}>
                Private invitations only
              </button>
            )}
            {!nostr && (
              <button id="enableNostrNetwork" type="button" onClick={() => choose('nostr')}>
                Enable Nostr
              </button>
            )}
          </>
        }
      >
        <p id="accountNetworkStatus" role="status">
          {networkStatus({ nostr })}
          {problem && <strong class="error"> {problem}</strong>}
        </p>
      </SheetPage>
    );
  };
}
