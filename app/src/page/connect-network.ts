import { type NetworkDialogNeeds, openNetworkDialog } from '../account/network/network-dialog.tsx';
import { roomClosed } from '../account/network/network-texts.ts';
import type { RoomStage } from '../open/room-stage.ts';
import type { Status } from '../shell/status-line.ts';

export type NetworkPage = NetworkDialogNeeds & {
  readonly document: Document;
  readonly stage: RoomStage;
  say(status: Status): void;
};

/**
 * Joins the choice of what the account may reach to the room on screen. Gives what opens its dialog. What else goes over
 * public relays listens to the choice by itself.
 */
export function connectNetwork({ document, stage, say, ...needs }: NetworkPage): () => void {
  const { network } = needs;
  network.listen(() => {
    const { shown } = stage;
    switch (shown?.phase.at) {
      case 'opening':
      case 'joining':
      case 'joined':
        // its connections have ended with the permission
        stage.show(null);
        return say({ kind: 'problem', text: roomClosed(network) });
      case 'door':
        // what kept the person out may be gone
        if (network.nostr) shown.show({ at: 'door', problem: null });
    }
  });

  return () => openNetworkDialog(document, needs);
}
