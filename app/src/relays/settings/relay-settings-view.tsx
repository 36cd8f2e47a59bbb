import { SheetPage } from '../../../../lib/ui/sheet-page.tsx';
import type { RelayScope } from '../relay-choices.ts';
import {
  AccessChoice,
  type RelayAccess,
  RelayRow,
  type RelayRowActions,
  RoomRelayRow,
  type ShownRelay,
} from './relay-row.tsx';

export type RelaySettingsModel = {
  readonly scope: RelayScope;
  /** Of the room on screen, or null. */
  readonly roomScope: RelayScope | null;
  /** What the room uses beside the person's own list. */
  readonly roomRelays: readonly ShownRelay[];
  readonly relays: readonly ShownRelay[];
  /** Null when the room is not this person's to decide about. */
  readonly sharing: 'ready' | 'busy' | null;
  readonly status: string;
  /** Whether people can sign in with a signer web application. */
  readonly hasSignerApp: boolean;
};

export type RelaySettingsActions = RelayRowActions & {
  close(): void;
  choose(scope: RelayScope): void;
  /** True when the field may be emptied. */
  add(url: string, access: RelayAccess): boolean;
  apply(): void;
  reconnect(): void;
  share(): void;
  showGuide(): void;
};

type Act = 'up' | 'down' | 'remove';

/** Drawing anew moves rows and disables buttons, which loses the focus. */
export function focusRow(dialog: HTMLDialogElement, url: string | undefined, acts: readonly Act[]): void {
  const row = [...dialog.querySelectorAll<HTMLElement>('.relay')].find((each) => each.dataset.url === url);
  const button = acts.map((act) => row?.querySelector<HTMLElement>(`[data-act="${act}"]:enabled`)).find((each) => each);
  (button ?? dialog.querySelector<HTMLElement>('#relayUrl'))?.focus();
}

type RelaySettingsProps = RelaySettingsModel & { readonly actions: RelaySettingsActions };

export function RelaySettings(props: RelaySettingsProps) {
  const { scope, roomScope, roomRelays, relays, sharing, status, hasSignerApp, actions } = props;
  const add = (event: SubmitEvent) => {
    event.preventDefault();
    const form = event.currentTarget as HTMLFormElement;
    const { relayUrl, relayMode } = form.elements as unknown as Record<string, HTMLInputElement>;
    if (relayUrl && relayMode && actions.add(relayUrl.value, relayMode.value as RelayAccess)) relayUrl.value = '';
  };
  return (
    <SheetPage
      id="relaySettingsTitle"
      title="Nostr relays"
      close={actions.close}
      closeId="relaySettingsClose"
      buttons={
        <>
          <p id="relaySettingsStatus" class="hint" role="status">
            {status}
          </p>
          <button id="relayReconnect" type="button" onClick={actions.reconnect}>
            Reconnect
          </button>
          <button id="relaySave" class="primary" type="button" onClick={actions.apply}>
            Apply changes
          </button>
        </>
      }
    >
      <div class="field">
        <label for="relayScope">Configure</label>
        <select id="relayScope" value={scope} onChange={(event) => actions.choose(event.currentTarget.value)}>
          {roomScope && <option value={roomScope}>This room</option>}
          <option value="default">Defaults for new rooms and account sync</option>
        </select>
        <p class="hint">
          Saved on this device. Room choices apply to your connection; other people keep theirs unless the room’s maker
          shares them.
        </p>
      </div>
      <ul id="relayList" class="relay-list">
        {roomRelays.map((relay) => (
          <RoomRelayRow key={relay.url} relay={relay} />
        ))}
        {relays.map((relay, index) => (
          <RelayRow
            key={relay.url}
            relay={relay}
            position={index + 1}
            isLast={index === relays.length - 1}
            actions={actions}
          />
        ))}
      </ul>
      <p class="hint">
        Move relays up or down to change their order. All relays stay in use according to their access setting; shared
        room relays stay first. {hasSignerApp ? 'Obrin sign-in uses' : 'Signers on other devices use'} the first default
        relay.
      </p>
      <form id="relayAddForm" class="relay-add" onSubmit={add}>
        <div class="field">
          <label for="relayUrl">Add a relay</label>
          <input
            id="relayUrl"
            required
            placeholder="wss://relay.example"
            spellcheck={false}
            autocomplete="off"
            inputMode="url"
          />
        </div>
        <div class="field">
          <label for="relayMode">Access</label>
          <AccessChoice id="relayMode" />
        </div>
        <button type="submit">Add relay</button>
      </form>
      {sharing && (
        <div id="relayShareRow" class="field">
          <button id="relayShare" type="button" disabled={sharing === 'busy'} onClick={actions.share}>
            Use these relays for everyone in this room
          </button>
          <p class="hint">
            You made this room, so you can add relays for everyone. Each member’s app adds them to its own; nobody loses
            a relay they already use.
          </p>
        </div>
      )}
      <p class="hint">
        Connected means the socket is open. Accepted writes show the latest relay acknowledgement; connection alone does
        not prove a message was saved.{' '}
        <button class="link-button" type="button" onClick={actions.showGuide}>
          How to run your own relay
        </button>
      </p>
    </SheetPage>
  );
}
