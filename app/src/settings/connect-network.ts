import { openNetworkDialog } from '../account/network/network-dialog.tsx';
import { roomClosed } from '../account/network/network-texts.ts';
import type { Page } from '../open/page.ts';

/**
 * Joins the choice of what the account may reach to the open rooms. Gives what opens its dialog. What else goes over public
 * relays listens to the choice by itself.
 */
export function connectNetwork({ network, stage, window, showStatus }: Page): () => void {
  network.listen(() => {
    const { atDoor } = stage;
    // their connections have ended with the permission
    if (stage.closeWhile(['opening', 'asking', 'joining', 'joined'])) {
      showStatus({ kind: 'problem', text: roomClosed(network) });
    } else if (network.nostr && atDoor?.phase.at === 'door') {
      // what kept the person out may be gone
      atDoor.show({ at: 'door', problem: null });
    }
  });

  return () => openNetworkDialog(window.document, network);
}
