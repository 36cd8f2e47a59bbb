/*
 * Opens the relay settings with what they need from the account and from the room on screen. The
 * stage keeps shownRoom up to date, and the dialog and the identity prompt get a function that
 * reads it, so they see the room of that moment and not the one from when they were set up.
 */
import type { AccountContext } from '../../account/account-context.ts';
import { createRelayAuthPrompt, type RelayAuthPromptNeeds } from '../../account/relay-auth-prompt.ts';
import type { Page } from '../../open/page.ts';
import type { RelayScope } from '../../relays/relay-choices.ts';
import { openRelaySettings } from '../../relays/settings/relay-settings.tsx';
import type { RoomFacts } from './room-facts.ts';

/** Joins the dialog to the account and the room on screen. Gives what opens it: on that room's relays, unless told otherwise. */
export function connectRelaySettings(
  { relays, clock, stage, dialogs, signerApp, window }: Page,
  account: AccountContext,
  shareRelays: () => RoomFacts['shareRelays'],
): (scope?: RelayScope) => void {
  let shownRoom: ReturnType<RelayAuthPromptNeeds['room']> = null;
  const room = () => shownRoom;
  stage.onEntered((entered) =>
    stage.whileShown(entered, (shown) => {
      const { signal, current, access } = entered;
      shownRoom = access && { signal, current, scope: `room:${access.roomId}`, hints: access.relays };
      shown.onClose(() => {
        shownRoom = null;
      });
    }),
  );

  // what one account allowed is not for the next to answer for
  let { generation } = account;
  // An account change that leaves the generation as it was keeps the grants. Only a new generation
  // withdraws them.
  account.onChange(() => {
    if (generation === account.generation) return;
    generation = account.generation;
    relays.grants.withdrawAll();
  });

  const needs = {
    relays,
    clock,
    room,
    hasSignerApp: signerApp !== undefined,
    // With nobody signed in this compares undefined with true and gives false.
    canIdentify: () => account.current?.signer.capabilities.canSignEvents === true,
    share: {
      // Sharing is offered for the relays of the room on screen alone, and only while shareRelays
      // gives something to run.
      available: (scope: RelayScope) => scope === shownRoom?.scope && shareRelays() !== null,
      run: async (urls: readonly string[]) => (await shareRelays()?.(urls)) ?? '',
    },
    identify: createRelayAuthPrompt({ account, dialogs, grants: relays.grants, room }),
  };
  return (scope) => openRelaySettings(window.document, needs, scope);
}
