import { render } from 'preact';
import { messageOf } from '../../../../lib/message-of.ts';
import type { LookupSettings } from '../profile/profile-settings.ts';
import type { AccountNetwork, NetworkMode } from './account-network.ts';
import { networkStatus } from './network-texts.ts';

export type NetworkDialogNeeds = {
  /** `accountNetworkDialog` of the page's own markup. */
  readonly dialog: HTMLDialogElement;
  readonly network: AccountNetwork;
  readonly lookups: LookupSettings;
  /** The button that the dialog belongs to, since the menu in between is gone. */
  opener(): HTMLElement | null;
};

/** Gives what opens the dialog in which the person says what their account may reach. */
export function createNetworkDialog({ dialog, network, lookups, opener }: NetworkDialogNeeds): () => void {
  let problem: string | null = null;

  function orSayWhyNot(change: () => void): void {
    problem = null;
    try {
      change();
    } catch (error) {
      problem = messageOf(error);
    }
    draw();
  }

  function choose(mode: NetworkMode): void {
    orSayWhyNot(() => network.choose(mode));
    // the pressed button is gone
    dialog.querySelector<HTMLElement>('#accountNetworkClose')?.focus();
  }

  function draw(): void {
    if (!dialog.open) return;
    const { nostr, persisted } = network;
    render(
      <div class="sheet-body">
        <h2 id="accountNetworkTitle">Account network</h2>
        <p id="accountNetworkStatus" role="status">
          {networkStatus({ nostr })}
          {problem && <strong class="error"> {problem}</strong>}
        </p>
        <fieldset class="lookups" disabled={!nostr}>
          <legend class="label">Public profiles</legend>
          <Lookup
            id="lookupProfiles"
            label="Show public names and pictures"
            hint="Profile relays learn which accounts you look up."
            isOn={lookups.profiles}
            choose={(on) => orSayWhyNot(() => lookups.chooseProfiles(on))}
          />
          <Lookup
            id="verifyAddresses"
            label="Check Nostr addresses"
            hint="The domain in an address learns that you asked for it."
            isOn={lookups.addresses}
            choose={(on) => orSayWhyNot(() => lookups.chooseAddresses(on))}
          />
        </fieldset>
        <div class="sheet-buttons">
          <button id="accountNetworkClose" type="button" onClick={() => dialog.close()}>
            Close
          </button>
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
        </div>
      </div>,
      dialog,
    );
  }

  network.listen(draw);
  dialog.addEventListener('close', () => {
    render(null, dialog);
    opener()?.focus();
  });

  return () => {
    if (dialog.open) return;
    problem = null;
    dialog.showModal();
    draw();
    dialog.querySelector<HTMLElement>('#accountNetworkClose')?.focus();
  };
}

type LookupProps = {
  readonly id: string;
  readonly label: string;
  readonly hint: string;
  readonly isOn: boolean;
  readonly choose: (on: boolean) => void;
};

const Lookup = ({ id, label, hint, isOn, choose }: LookupProps) => (
  <label class="lookup" for={id}>
    <input id={id} type="checkbox" checked={isOn} onChange={({ currentTarget }) => choose(currentTarget.checked)} />
    <span>{label}</span>
    <span class="hint">{hint}</span>
  </label>
);
