import type { ComponentProps } from 'preact';
import { useState } from 'preact/hooks';
import { rendezvousBunker } from '../account/rendezvous-child.ts';
import { HistoryPage } from '../history/history-page.tsx';
import type { PrivateGroups } from './connect-groups.ts';

type MorePageProps = ComponentProps<typeof HistoryPage> & { readonly privateGroups: PrivateGroups | null };

/** What builds with private groups have beside the history of a Nostr account. */
export const MorePage = ({ privateGroups, ...history }: MorePageProps) => (
  <>
    <HistoryPage {...history} />
    {privateGroups && rendezvousBunker(history.people.account.current?.signer ?? null) && (
      <RendezvousProvision provisionChild={privateGroups.provisionChild} />
    )}
  </>
);

/** For people whose key is in a hardware signer: it hands out the one by which private groups agree on keys. */
function RendezvousProvision({ provisionChild }: Pick<PrivateGroups, 'provisionChild'>) {
  const [status, say] = useState('');
  const [isBusy, setBusy] = useState(false);
  async function submit(event: SubmitEvent): Promise<void> {
    event.preventDefault();
    const { elements } = event.currentTarget as HTMLFormElement;
    setBusy(true);
    say('');
    await provisionChild((elements.namedItem('rendezvousIndex') as HTMLInputElement).value, say);
    setBusy(false);
  }
  return (
    <form id="rendezvousProvision" class="rows" noValidate autocomplete="off" onSubmit={submit}>
      <div class="field">
        <label for="rendezvousIndex">Rendezvous index for private groups</label>
        <div class="with-button">
          <input id="rendezvousIndex" name="rendezvousIndex" inputMode="numeric" defaultValue="0" />
          <button id="provisionRendezvous" type="submit" disabled={isBusy}>
            Set up this browser
          </button>
        </div>
        <p id="rendezvousStatus" class="hint" role="status">
          {status}
        </p>
      </div>
    </form>
  );
}
