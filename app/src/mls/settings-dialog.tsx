import type { Seconds } from '../../../lib/flow/clock.ts';
import type { Lock } from '../../../lib/flow/lock.ts';
import { messageOf } from '../../../lib/message-of.ts';
import { isAdmin2Build } from '../../../lib/mls/build-profile.ts';
import type { EventSigner } from '../../../lib/nostr/event.ts';
import type { DialogQueue } from '../../../lib/ui/dialog-queue.ts';
import { openSheet, type Sheet } from '../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../lib/ui/sheet-page.tsx';
import type { AccountNetwork } from '../account/network/account-network.ts';
import { createMlsAccount, Refusal } from './account.ts';
import { closeOnChange } from './close-on-change.ts';
import { createKeysModel } from './keys-model.ts';
import { KeysView } from './keys-view.tsx';
import type { RequestWay } from './lost-devices/request-way.ts';
import { INTRODUCTIONS, isConfirmed, TITLES } from './settings-texts.ts';
import type { WindowCustody } from './window-custody.ts';

type MlsSettingsNeeds = {
  readonly window: Window;
  readonly dialogs: Pick<DialogQueue, 'confirmInRoom'>;
  readonly network: Pick<AccountNetwork, 'listen'>;
  readonly custody: WindowCustody;
  /** Of the account as it stands now. */
  readonly life: { readonly signal: AbortSignal };
  /** Null when nobody is signed in. */
  readonly signer: EventSigner | null;
  readonly requestWay: RequestWay;
  readonly lock: Lock;
  readonly now: () => Seconds;
};

/**
 * Where somebody protects their keys for private groups. It closes when something changes on which an answer rests: the account, its
 * network, the keys in another window, or that the person looks at this page.
 */
export const openMlsSettings = (needs: MlsSettingsNeeds): Sheet =>
  openSheet(needs.window.document, {
    id: 'mlsWitnessSettings',
    label: 'mlsWitnessTitle',
    closedBy: 'closerequest',
    life: needs.life,
    view: (sheet) => keysIn(sheet, needs),
  });

function keysIn(sheet: Sheet, needs: MlsSettingsNeeds) {
  const { window, dialogs, network, custody, signer, requestWay, lock, now } = needs;
  const { location } = window;
  sheet.dialog.classList.add('wide');
  const build = isAdmin2Build() ? 'admin2' : 'preview';
  const close = closeOnChange(sheet, { window, network });

  const principal = location.origin;
  const account = signer && createMlsAccount({ custody, signer, principal, owner: sheet, requestWay, lock, now });
  const open = () =>
    custody.open(sheet, close).catch((error: unknown) => {
      throw new Refusal(messageOf(error));
    });
  const model = createKeysModel({ sheet, account, principal, ask: dialogs.confirmInRoom, now }, open);

  return () => (
    <SheetPage id="mlsWitnessTitle" title={TITLES[build]} close={close}>
      {!(model.view && isConfirmed(model.view)) && <p class="hint">{INTRODUCTIONS[build]}</p>}
      <KeysView model={model} persona={signer?.pubkey ?? null} />
    </SheetPage>
  );
}
