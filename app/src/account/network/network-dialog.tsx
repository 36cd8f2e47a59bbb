import { messageOf } from '../../../../lib/message-of.ts';
import { openSheet, type Sheet } from '../../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../../lib/ui/sheet-page.tsx';
import type { LookupSettings } from '../profile/profile-settings.ts';
import type { AccountNetwork, NetworkMode } from './account-network.ts';
import { networkStatus } from './network-texts.ts';

export type NetworkDialogNeeds = {
  readonly network: AccountNetwork;
  readonly lookups: LookupSettings;
};

/** Lets the person say what their account may reach. */
export function openNetworkDialog(document: Document, needs: NetworkDialogNeeds): void {
  openSheet(document, {
    id: 'accountNetworkDialog',
    label: 'accountNetworkTitle',
    focus: '#accountNetworkClose',
    view: (sheet) => networkIn(sheet, needs),
  });
}

function networkIn({ dialog, onClose, redraw, close }: Sheet, { network, lookups }: NetworkDialogNeeds) {
  let problem: string | null = null;

  function orSayWhyNot(change: () => void): void {
    problem = null;
    try {
      change();
    } catch (error) {
      problem = messageOf(error);
    }
    redraw();
  }

  function choose(mode: NetworkMode): void {
    orSayWhyNot(() => network.choose(mode));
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
      </SheetPage>
    );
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
