import type { Clock } from '../../../lib/flow/clock.ts';
import type { DialogQueue } from '../../../lib/ui/dialog-queue.ts';
import type { AccountContext } from '../account/account-context.ts';
import { createRelayAuthPrompt } from '../account/relay-auth-prompt.ts';
import type { RoomStage } from '../open/room-stage.ts';
import type { RelayConnections } from '../relays/relay-connections.ts';
import { openRelaySettings } from '../relays/settings/relay-settings.tsx';

export type RelaySettingsPage = {
  readonly document: Document;
  readonly relays: RelayConnections;
  readonly clock: Clock;
  readonly account: AccountContext;
  readonly stage: RoomStage;
  readonly dialogs: DialogQueue;
};

/** Joins the dialog to the account and the room on screen. Gives what opens it on the person's own relays. */
export function connectRelaySettings({
  document,
  relays,
  clock,
  account,
  stage,
  dialogs,
}: RelaySettingsPage): () => void {
  function room() {
    const { shown } = stage;
    if (!shown?.joined || !shown.access) return null;
    const { signal, current, access } = shown;
    return { signal, current, scope: `room:${access.roomId}`, hints: access.relays };
  }

  // what one account allowed is not for the next to answer for
  let { generation } = account;
  account.onChange(() => {
    if (generation === account.generation) return;
    generation = account.generation;
    relays.clearAuthentication();
  });

  const needs = {
    ...{ relays, clock, room },
    canIdentify: () => account.current?.signer.capabilities.canSignEvents === true,
    identify: createRelayAuthPrompt({ account, dialogs, relays, room }),
  };
  return () => openRelaySettings(document, needs, 'default');
}
