/*
 * Pairs this app with a Wirrel call relay, or shows the pairing that exists. The pairedNode object
 * holds the state, the busy flag and the status text, and the page picks between a link form and a
 * summary by that state. A pasted link is read and checked first and only then handed to pair;
 * unpairing and syncing call the same object directly.
 */
import { useRef, useState } from 'preact/hooks';
import { isNodeAddress } from '../../../../lib/call-relay-node/node-address.ts';
import { readWirrelPairingUrl } from '../../../../lib/call-relay-node/pairing.ts';
import { nowSeconds, type Seconds } from '../../../../lib/flow/clock.ts';
import { firstLinkIn } from '../../../../lib/links/text-links.ts';
import { Icon } from '../../../../lib/ui/icons.tsx';
import { pasteLinesApart } from '../../../../lib/ui/paste-apart.ts';
import type { PairedNode } from '../../call-relay-node/paired/paired-node.ts';
import { hidesAddress } from '../../calls/connections/hidden-address.ts';
import type { SettingsPageProps } from '../pages.ts';
import { readPairedNode } from './relay-settings-state.ts';
import { failureOf } from './route-summary.ts';

const INTRO =
  'Wirrel runs a call relay on your Tarnholm node. Pair it once and your calls use it everywhere. Rooms you make share it with everyone in them.';
const LINK_HINT = 'In Wirrel, choose Pair with Quendle, then copy the link.';
const REFUSED = 'That pairing link is invalid or expired. Copy a fresh link from Wirrel, including the part after #.';
const USED =
  'Your calls use it everywhere. Rooms you make share it. In other rooms, turn on Share my call relay here in Room info.';
const OTHER_DEVICES = {
  account: 'Your pairing is shared, encrypted, with your other devices signed in to this Nostr account.',
  nobody: 'The pairing stays on this device. Sign in with Nostr first to share it with your other devices.',
};
const HOSTED_STAYS_OFF = 'While Wirrel is paired, the call relay on this computer stays off.';

export function PairedNodePage(props: SettingsPageProps) {
  const { pairedNode, clock, people, hostedRelay } = props;
  // Every state but 'none' counts as paired, including a pairing whose endpoint can't be read.
  // Unpair therefore stays on offer as the way out of that case.
  const { state, isBusy } = pairedNode;
  return (
    <>
      {state === 'none' ? <NewNode pairedNode={pairedNode} now={() => nowSeconds(clock)} /> : <KnownNode {...props} />}
      {state !== 'none' && (
        <div class="rows">
          <button
            id="wirrelUnpair"
            class="row danger"
            type="button"
            disabled={isBusy}
            onClick={() => void pairedNode.unpair()}
          >
            <span class="row-icon">
              <Icon name="leave" />
            </span>
            <span class="row-title">Unpair…</span>
          </button>
        </div>
      )}
      <p class="rows-text">{INTRO}</p>
      <p class="rows-text">{people.account.current ? OTHER_DEVICES.account : OTHER_DEVICES.nobody}</p>
      {hostedRelay?.state && <p class="rows-text">{HOSTED_STAYS_OFF}</p>}
    </>
  );
}

/**
 * The time comes as a function so that the link is judged by the clock at the moment of
 * submitting, not by that of the last render.
 */
type NewNodeProps = { readonly pairedNode: PairedNode; now(): Seconds };

function NewNode({ pairedNode, now }: NewNodeProps) {
  const { status, isBusy } = pairedNode;
  const field = useRef<HTMLInputElement>(null);
  // Covers only links that could not be read. What becomes of the pairing itself is told by
  // pairedNode.status, which the same line shows while this is false.
  const [isRefused, refuse] = useState(false);

  function submit(event: SubmitEvent): void {
    event.preventDefault();
    const input = field.current;
    if (!input) return;
    try {
      // The argument is evaluated first, so a bad link throws before pair is called and the catch
      // keeps the text for correction. The promise from pair is not awaited: the input is cleared
      // at once, and a later rejection would not reach this catch.
      void pairedNode.pair(readWirrelPairingUrl(firstLinkIn(input.value), now()));
      input.value = '';
      refuse(false);
    } catch {
      // Focus returns to the input, which still holds the refused text, so it can be replaced
      // straight away.
      refuse(true);
      input.focus();
    }
  }

  return (
    <section class="server">
      <span class="server-icon">
        <Icon name="relay" />
      </span>
      <form class="field" autocomplete="off" noValidate onSubmit={submit}>
        <label for="wirrelPairingInput">Pairing link from Wirrel</label>
        <div class="with-button">
          <input
            id="wirrelPairingInput"
            ref={field}
            type="url"
            maxLength={4096}
            onPaste={pasteLinesApart}
            spellcheck={false}
            aria-describedby="wirrelPairingHint"
            aria-invalid={isRefused}
          />
          <button class="primary" type="submit" disabled={isBusy}>
            Pair
          </button>
        </div>
        <p id="wirrelPairingHint" class="hint">
          {LINK_HINT}
        </p>
        <p class="hint" role="status">
          {isRefused ? REFUSED : status}
        </p>
      </form>
    </section>
  );
}

function KnownNode(props: SettingsPageProps) {
  const { pairedNode, store, network, openNetwork } = props;
  // A null endpoint means that a pairing exists but can't be read. The heading and text then ask
  // for a new pairing, and the sync button is left out.
  const { endpoint, maySync, isBusy, status } = pairedNode;
  const failure = failureOf({ paired: readPairedNode(props), hideIp: hidesAddress(store) });
  // Yields true or undefined, never false. Undefined leaves the attribute out, whereas false would
  // be written out as text on a data attribute and still match a selector that only asks for its
  // presence.
  return (
    <section class="server" data-runs={endpoint !== null || undefined}>
      <span class="server-icon">
        <Icon name="relay" />
      </span>
      <h2>{endpoint === null ? 'Your Wirrel pairing can’t be read' : `Paired with ${nameOf(endpoint)}`}</h2>
      <p>{endpoint === null ? 'Unpair it, then pair again.' : USED}</p>
      {failure && <p>{failure}</p>}
      <div class="server-buttons">
        {endpoint !== null && maySync && (
          <button
            type="button"
            disabled={isBusy}
            onClick={() => (network.nostr ? void pairedNode.sync() : openNetwork())}
          >
            Sync to my other devices
          </button>
        )}
        <p class="hint" role="status">
          {status}
        </p>
      </div>
    </section>
  );
}

const nameOf = (endpoint: string) => (isNodeAddress(endpoint) ? 'your Wirrel node' : new URL(endpoint).hostname);
