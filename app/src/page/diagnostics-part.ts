import { type CheckResult, checkResult, SIGNER_UNAVAILABLE } from '../diagnostics/check-result.ts';
import { deviceAccess } from '../diagnostics/device-access.ts';
import { type KnownCheck, openDiagnostics } from '../diagnostics/diagnostics-dialog.tsx';
import { checkRelays } from '../diagnostics/relay-check.ts';
import { chime } from '../notifications/page-parts.ts';
import { actingPerson, diagnose } from '../open/page-parts.ts';
import type { RoomPhase } from '../open/room-context.ts';

const ROOMS: { readonly [Phase in RoomPhase['at']]?: CheckResult } = {
  joined: checkResult('room', 'ok', 'ROOM_READY', 'Open', ''),
  failed: checkResult('room', 'unknown', 'ROOM_OPEN_FAILED', 'The room didn’t open.', 'Try opening it again.'),
};

/** Each knows what the page knows. */
export const checks = diagnose.by((page) => {
  const { window, stage, relays, store, clock, network } = page;
  const people = actingPerson.of(page);

  function account(): readonly KnownCheck[] {
    const { pubkey, connected, name } = people.shown();
    if (pubkey === null) return [];
    const result = connected ? checkResult('account', 'ok', 'SIGNER_READY', 'Connected', '') : SIGNER_UNAVAILABLE;
    return [{ icon: 'person', title: name ?? 'Your Nostr account', result }];
  }

  function relayChecks(): readonly KnownCheck[] {
    const roomId = stage.shown?.access?.roomId;
    const result = checkRelays(relays.health(roomId ? `room:${roomId}` : 'default'));
    return result ? [{ icon: 'relay', title: 'Relays', result }] : [];
  }

  function room(): readonly KnownCheck[] {
    const { shown } = stage;
    if (!shown) return [];
    const result = ROOMS[shown.phase.at] ?? checkResult('room', 'unknown', 'ROOM_WAITING', 'Not open yet', '');
    return [{ icon: 'chat', title: shown.title, result }];
  }

  return (finding) =>
    openDiagnostics(
      {
        document: window.document,
        devices: window.navigator.mediaDevices,
        playSound: () => chime.of(page).play(true),
        async checkCalls(signal) {
          const { checkCallRelay } = await import('../calls/connections/check-relay.ts');
          return checkCallRelay({ store, clock, load: network.fetch }, signal);
        },
        access: deviceAccess(window.quendleDesktop),
        known: () => [...account(), ...relayChecks(), ...room()],
        actions: { [SIGNER_UNAVAILABLE.code]: { label: 'Reconnect account', run: people.actions.signIn } },
      },
      finding ?? null,
    );
});
