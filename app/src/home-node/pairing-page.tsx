/*
 * Draws the settings for a person's own home node: a field for a pairing link while there is no
 * pairing, else the node with its checks, and below them the closures that are still open. The
 * pairing is read from the records at each drawing, so work that changes them goes through
 * `change` to bring the other view up. Pairing, checking and unpairing pass through one `run`,
 * which holds the shared busy flag and shows the resulting sentence. Leaving the page, or a change
 * of account, aborts a signal that requests, dialogs and late answers heed.
 */
import { useEffect, useRef, useState } from 'preact/hooks';
import type { Clock } from '../../../lib/flow/clock.ts';
import type { NodeOperation } from '../../../lib/home-node/closing.ts';
import type { NodePairing } from '../../../lib/home-node/pairing.ts';
import { firstLinkIn } from '../../../lib/links/text-links.ts';
import type { Question } from '../../../lib/ui/action-dialog.tsx';
import type { DialogQueue } from '../../../lib/ui/dialog-queue.ts';
import { Icon } from '../../../lib/ui/icons.tsx';
import { pasteLinesApart } from '../../../lib/ui/paste-apart.ts';
import type { AccountContext } from '../account/account-context.ts';
import type { Person } from '../account/person.ts';
import { nodeOperations, readNodePairing, removeNodePairing } from '../records/node-pairing.ts';
import type { ArrivedNodeLink } from './arrived-link.ts';
import { type CheckedNode, checkClosure, checkNode, hostOf, type OwnNodeNeeds, pairNode } from './own-node.ts';

type PairingPageProps = {
  readonly window: Window;
  readonly clock: Clock;
  readonly people: { readonly account: AccountContext; readonly current: Pick<Person, 'records'> };
  readonly dialogs: Pick<DialogQueue, 'confirmInRoom'>;
  readonly arrivedNodeLink: ArrivedNodeLink;
  /** Changes a setting, and draws the page anew around it. */
  change(work: () => void): void;
};

/** What is done with the node, as whoever acts here. Null while their signer is away. */
type Owner = OwnNodeNeeds | null;

const NOTES = {
  owner: 'Pairing is kept for this account on this device.',
  nobody: 'Sign in to your account to pair a node. Guests can ask to join its rooms without an account.',
};
const LINK_HINT = 'Check the node address before pairing. A pairing link lasts six minutes.';
/**
 * A list, as it stands where the facts of a check appear later.
 */
const UNCHECKED = ['Paired on this device. Choose Check status to contact your node.'];
const UNPAIR_QUESTION = {
  title: 'Unpair this device?',
  message:
    'This removes the pairing from this device. It leaves hosted rooms running and does not change the node’s owner. Use a fresh pairing link to reconnect this account.',
  confirmLabel: 'Unpair',
  danger: true,
};

export function PairingPage({ arrivedNodeLink, ...props }: PairingPageProps) {
  // Held above the keyed OwnNode, so a link brought along before signing in is still there once
  // the account is known.
  const [link, setLink] = useState('');
  // Without a dependency list this runs after each drawing, so a link that arrives while the page
  // is open is taken at the next one. Null leaves the link at hand alone.
  useEffect(() => {
    const arrived = arrivedNodeLink.take();
    if (arrived !== null) setLink(arrived);
  });
  // another account has another node, and nothing that was begun for the one before goes on
  const account = props.people.account.remembered?.pubkey;
  // A new key mounts OwnNode afresh: status and busy flag start over, and the cleanup of the old
  // one aborts its signal.
  return <OwnNode key={account} link={link} forgetLink={() => setLink('')} {...props} />;
}

type OwnNodeProps = Omit<PairingPageProps, 'arrivedNodeLink'> & {
  /** With which the person came, perhaps before they signed in. */
  readonly link: string;
  forgetLink(): void;
};

function OwnNode({ window, clock, people, dialogs, change, link, forgetLink }: OwnNodeProps) {
  const { account } = people;
  const { records } = people.current;
  const { current, remembered } = account;
  // Kept here and not in the two views below, so "Node paired" can still be read after NewNode has
  // given way to PairedNode.
  const [{ status }, show] = useState({ status: '' });
  const [isBusy, setBusy] = useState(false);
  // Made once for each mount. An aborted controller can't be used again, so the next mount needs
  // its own.
  const [left] = useState(() => new AbortController());
  useEffect(() => () => left.abort(), []);

  // Built anew at each drawing from the account of that moment. Null also when the signer is there
  // but can't sign events, and then the buttons that need it are disabled.
  const owner: Owner = current?.signer.capabilities.canSignEvents
    ? {
        records,
        signer: current.signer,
        requests: {
          clock,
          // Called on the window itself, since browsers refuse a fetch that was torn from its
          // window.
          load: (...request) => window.fetch(...request),
          signal: left.signal,
          // Reads the account at the time of asking and compares it with the one this drawing saw,
          // so a request begun for one account is not allowed under another.
          allowed: () => account.current === current,
        },
      }
    : null;
  const say = (text: string) => show({ status: text });

  // Runs one piece of work at a time and shows its sentence. The work has to turn its own failures
  // into text, because the busy flag is given back only after it resolves.
  async function run(work: () => Promise<string>): Promise<void> {
    if (isBusy) return;
    setBusy(true);
    const text = await work();
    // The page was left meanwhile: neither its state nor the settings around it are touched.
    if (left.signal.aborted) return;
    // Drawing the page anew here also reads the pairing again, which is what switches the view
    // after a successful pairing.
    change(() => {
      setBusy(false);
      say(text);
    });
  }

  // Goes by the remembered account, not the one that can sign, so a paired node stays in view
  // while the signer is away.
  const pairing = remembered && readNodePairing(records, remembered.pubkey);
  // Ties the question to this page: once it is left, the question no longer counts as current and
  // its signal is aborted.
  const confirm = (question: Question) =>
    dialogs.confirmInRoom({ current: () => !left.signal.aborted, signal: left.signal }, question);

  async function unpair(): Promise<string> {
    if (!pairing || !(await confirm(UNPAIR_QUESTION))) return '';
    change(() => removeNodePairing(records, pairing.owner));
    // Reads back what was removed. If the pairing still stands, nothing claims that it is gone,
    // and the link is kept.
    if (readNodePairing(records, pairing.owner)) return '';
    // A pairing leaves the link in the state above, so without this the used one would stand in
    // the field again.
    forgetLink();
    return 'Unpaired on this device.';
  }

  // Closures stand outside the choice between the two views: each operation carries its own node,
  // so it can be checked after unpairing too.
  return (
    <>
      {pairing ? (
        <PairedNode pairing={pairing} owner={owner} isBusy={isBusy} run={run} say={say} status={status} />
      ) : (
        <NewNode
          link={link}
          isBusy={isBusy || !owner}
          pair={(text) => run(async () => (owner ? pairNode(owner, text, confirm, say) : ''))}
          status={status}
        />
      )}
      {remembered && <Closures records={records} account={remembered.pubkey} owner={owner} />}
      {pairing && (
        <div class="rows">
          <button id="nodeUnpair" class="row danger" type="button" disabled={isBusy} onClick={() => void run(unpair)}>
            <span class="row-icon">
              <Icon name="leave" />
            </span>
            <span class="row-title">Unpair…</span>
          </button>
        </div>
      )}
      <p id="nodeAccountNote" class="rows-text">
        {owner ? NOTES.owner : NOTES.nobody}
      </p>
    </>
  );
}

type NewNodeProps = {
  readonly link: string;
  pair(text: string): Promise<void>;
  readonly isBusy: boolean;
  readonly status: string;
};

/**
 * The field keeps its own text and is read only on submit. As the link is its key, a new link
 * replaces the whole input, along with anything typed there; otherwise a changed defaultValue
 * would not reliably show.
 */
function NewNode({ link, pair, isBusy, status }: NewNodeProps) {
  const field = useRef<HTMLInputElement>(null);
  const submit = (event: SubmitEvent) => {
    // Keeps the browser from sending the form itself and loading another page.
    event.preventDefault();
    void pair(firstLinkIn(field.current?.value ?? ''));
  };
  return (
    <section id="nodeUnpaired" class="server">
      <span class="server-icon">
        <Icon name="home" />
      </span>
      <form class="field" autocomplete="off" noValidate onSubmit={submit}>
        <label for="nodePairingInput">Pairing link from your node</label>
        <div class="with-button">
          <input
            key={link}
            id="nodePairingInput"
            ref={field}
            defaultValue={link}
            onPaste={pasteLinesApart}
            type="url"
            spellcheck={false}
            aria-describedby="nodePairingHint"
          />
          <button id="nodePair" class="primary" type="submit" disabled={isBusy}>
            Pair
          </button>
        </div>
        <p id="nodePairingHint" class="hint">
          {LINK_HINT}
        </p>
        <p id="nodePairingStatus" class="hint" role="status">
          {status}
        </p>
      </form>
    </section>
  );
}

type PairedNodeProps = {
  readonly pairing: NodePairing;
  readonly owner: Owner;
  readonly isBusy: boolean;
  run(work: () => Promise<string>): Promise<void>;
  say(progress: string): void;
  readonly status: string;
};

function PairedNode({ pairing, owner, isBusy, run, say, status }: PairedNodeProps) {
  // Null until the first check. It goes when this view does, so a node that is paired again starts
  // unchecked.
  const [checked, show] = useState<CheckedNode | null>(null);

  async function check(): Promise<string> {
    if (!owner) return '';
    // Said directly, because `run` shows a sentence only when the work is over.
    say('Checking your node…');
    const next = await checkNode(owner, pairing);
    // The facts stay in this view, while the sentence goes back through `run` to the shared
    // status.
    show(next);
    return next.status;
  }

  // The attribute is left out, not set to false, unless the last check found the node ready.
  return (
    <section id="nodePaired" class="server" data-runs={checked?.isReady || undefined}>
      <span class="server-icon">
        <Icon name="home" />
      </span>
      <h2 id="nodeHost">{hostOf(pairing)}</h2>
      {(checked?.facts ?? UNCHECKED).map((line) => (
        <p key={line}>{line}</p>
      ))}
      <div class="server-buttons">
        <button id="nodeCheck" type="button" disabled={isBusy || !owner} onClick={() => void run(check)}>
          Check status
        </button>
        <p id="nodePairingStatus" class="hint" role="status">
          {status}
        </p>
      </div>
    </section>
  );
}

type ClosuresProps = { readonly records: OwnNodeNeeds['records']; readonly account: string; readonly owner: Owner };

/** Rooms that the person has ended, until the node says that it is done with them. */
function Closures({ records, account, owner }: ClosuresProps) {
  // those that are confirmed stay in sight until the person has left the page
  const [operations] = useState(() => nodeOperations(records, account));
  // The comparison yields false for an empty list, which draws nothing; a bare length would put a
  // 0 on the page.
  return (
    operations.length > 0 && (
      <div id="nodeOperations" class="rows">
        {operations.map((operation) => (
          <Closure key={operation.operation} operation={operation} owner={owner} />
        ))}
      </div>
    )
  );
}

/**
 * Each closure holds its own answer and bypasses `run`, so it can be checked while the node above
 * is busy. The button stays after an unfinished or failed check and goes only when the node
 * confirms.
 */
function Closure({ operation, owner }: { readonly operation: NodeOperation; readonly owner: Owner }) {
  const before = `Room closure on ${hostOf(operation.node)}: completion not yet checked.`;
  const [{ text, isDone }, show] = useState({ text: before, isDone: false });
  return (
    <div class="setting">
      <p role="status">{text}</p>
      {!isDone && (
        <button type="button" disabled={!owner} onClick={() => owner && void checkClosure(owner, operation).then(show)}>
          Check closure
        </button>
      )}
    </div>
  );
}
