import type { NodePairing } from '../../../../lib/call-relay-node/call-access.ts';
import { isNodeAddress } from '../../../../lib/call-relay-node/node-address.ts';
import type { AskNode } from '../../../../lib/call-relay-node/node-request.ts';
import {
  claimWirrelPairing,
  parseWirrelPairingLink,
  removeWirrelPairing,
} from '../../../../lib/call-relay-node/pairing.ts';
import { nowSeconds } from '../../../../lib/flow/clock.ts';
import { createListeners } from '../../../../lib/flow/listeners.ts';
import type { Question } from '../../../../lib/ui/action-dialog.tsx';
import type { ActingPerson } from '../../account/acting-person.ts';
import { goesInAs } from '../../account/who-goes-in.ts';
import type { Page } from '../../open/page.ts';
import {
  CALL_RELAY_PAIRING,
  findWirrelPairing,
  forgetWirrelPairing,
  noteUnpaired,
  readWirrelPairing,
  saveWirrelPairing,
} from '../../records/call-relay-pairing.ts';
import { keptVisitor } from '../../records/participant-key.ts';
import type { PairingSync } from './account-sync.ts';

/** The call-relay node that the person at this window has paired by its link. */
export type PairedNode = {
  readonly state: 'none' | 'paired' | 'unreadable';
  /** The node's address. Null unless a node is paired. */
  readonly endpoint: string | null;
  /** When the node last failed to answer a room, in milliseconds. */
  readonly failedAt: number | null;
  /** What the settings say about the pairing and its way to the other devices. */
  readonly status: string;
  readonly isBusy: boolean;
  /** The account can bring the pairing to the person's other devices. */
  readonly maySync: boolean;
  /** The pairing by which the participant's rooms use the node. */
  pairingOf(participant: string): NodePairing | null;
  failed(): void;
  /** Pairs the node after the person has agreed. `fragment` is the part of the node's link from the "#" on. */
  pair(fragment: string): Promise<void>;
  sync(): Promise<void>;
  unpair(): Promise<void>;
  onChange(listener: () => void): () => void;
};

export type PairedNodeNeeds = Pick<Page, 'window' | 'clock' | 'network' | 'dialogs' | 'showStatus'> & {
  readonly people: Pick<ActingPerson, 'account' | 'current'>;
  readonly ask: AskNode;
  /** Opens the connection to the account's own relays. */
  openPool(): ReturnType<Page['relays']['pool']>;
};

const NOT_PAIRED = 'Wirrel could not be paired. Copy a fresh pairing link from Wirrel and try again.';
const NOT_UNPAIRED =
  'Wirrel could not be unpaired. Check your connection and try again, or remove the pairing on your node.';
const UNPAIRED = 'Wirrel unpaired. Existing relay access expires within five minutes.';
const NOT_SYNCED =
  'Wirrel account lookup could not start. Your local pairing is kept; choose Sync to my other devices to retry.';
const PAIRED = {
  everywhere: 'Wirrel paired for your Nostr account. Your other signed-in devices can load it.',
  here: 'Wirrel paired on this device. Account sync needs your signer and relays. To retry, choose Sync to my other devices in Settings › Calls › Your Wirrel node.',
  alone: 'Wirrel paired on this device. Your calls use it, and it is shared automatically in rooms you make.',
};
const UNPAIR_QUESTION: Question = {
  title: 'Unpair Wirrel for your account?',
  message:
    'This revokes this pairing for every device that loaded it from your Nostr account. Existing call access can take up to five minutes to expire.',
  confirmLabel: 'Unpair Wirrel',
  danger: true,
};

const FORGOTTEN = 'Wirrel pairing forgotten. If your node comes back, remove the pairing there.';
const FORGET_QUESTION: Question = {
  title: 'Forget this pairing?',
  message:
    'Your Wirrel node did not confirm that it ends the pairing. If it is gone for good, you can forget the pairing. If it comes back, whoever has the pairing can use the node until you remove it there.',
  confirmLabel: 'Forget pairing',
  danger: true,
};

const pairQuestion = (endpoint: string, syncs: boolean): Question => ({
  title: 'Pair Wirrel with Quendle?',
  message: `${isNodeAddress(endpoint) ? 'Your Wirrel node' : new URL(endpoint).hostname} will help connect your calls in every room. It is shared with other people automatically only in rooms you make; in other rooms, you choose in Room info. Your room and media keys stay in Quendle. ${syncs ? 'The pairing is encrypted to your Nostr account and shared with your other signed-in devices.' : 'This pairing stays on this device.'}`,
  confirmLabel: 'Pair Wirrel',
});

export function createPairedNode(needs: PairedNodeNeeds): PairedNode {
  const { window, people, clock, network, dialogs, ask, openPool, showStatus } = needs;
  const { account } = people;
  const changes = createListeners('paired call relay');
  let status = '';
  let isBusy = false;
  let failedAt: number | null = null;
  /** The sync of the account that is signed in. Null unless its signer can encrypt. */
  let sync: Promise<PairingSync> | null = null;
  let followed: readonly unknown[] = [];

  function say(text: string): void {
    status = text;
    changes.tell();
  }

  /** The person at this window. Guests have no account, so they are the participant as whom they enter rooms. */
  function owner() {
    const { records } = people.current;
    return { records, participant: account.remembered?.pubkey ?? keptVisitor(records) };
  }

  function read(): Pick<PairedNode, 'state' | 'endpoint'> {
    const { records, participant } = owner();
    try {
      const pairing = participant === null ? null : readWirrelPairing(records, participant);
      return pairing ? { state: 'paired', endpoint: pairing.endpoint } : { state: 'none', endpoint: null };
    } catch {
      return { state: 'unreadable', endpoint: null };
    }
  }

  const pairingOf = (participant: string) => findWirrelPairing(people.current.records, participant);

  function startSync(): void {
    const { current } = account;
    const { records } = people.current;
    const { nip44 } = current?.signer ?? {};
    followed = [current, records];
    void sync?.then(({ close }) => close());
    sync = null;
    if (!current || !nip44 || !network.nostr) return;
    const { pubkey, signer } = current;
    sync = import('./account-sync.ts').then(({ createPairingSync }) =>
      createPairingSync({
        signer: { pubkey, nip44, signEvent: signer.signEvent.bind(signer) },
        transport: openPool(),
        records,
        clock,
        current: () => pairingOf(pubkey),
        adopt(pairing) {
          if (pairing) saveWirrelPairing(records, pubkey, pairing);
          else forgetWirrelPairing(records);
          changes.tell();
        },
        say,
      }),
    );
  }

  function follow(): void {
    if (account.busy) return;
    if (followed[0] !== account.current || followed[1] !== people.current.records) {
      status = '';
      failedAt = null;
      startSync();
    }
    changes.tell();
  }

  /** Runs one change at a time. The person is not asked about a second link that comes meanwhile. */
  async function run(progress: string, failure: string, work: () => Promise<string | null>): Promise<void> {
    if (isBusy) return;
    isBusy = true;
    say(progress);
    try {
      const done = await work();
      if (status === progress) status = '';
      if (done) showStatus({ kind: 'done', text: done });
    } catch (error) {
      console.warn(failure, error);
      status = failure;
      showStatus({ kind: 'problem', text: failure });
    } finally {
      isBusy = false;
      changes.tell();
    }
  }

  async function pair(fragment: string): Promise<string | null> {
    await people.current.signerRestored;
    const { records } = people.current;
    const participant = goesInAs({ account, store: records, clock });
    const isCurrent = () => owner().participant === participant;
    const link = parseWirrelPairingLink(fragment, nowSeconds(clock));
    const agrees = await dialogs.confirmInRoom(account.life, pairQuestion(link.endpoint, sync !== null));
    if (!agrees) return null;
    const pairing = await claimWirrelPairing(ask, link);
    if (!isCurrent()) return null;
    saveWirrelPairing(records, participant, pairing);
    changes.tell();
    if (!sync) return PAIRED.alone;
    const isSaved = await (await sync).save(pairing);
    if (!isCurrent()) return null;
    return isSaved ? PAIRED.everywhere : PAIRED.here;
  }

  async function unpair(): Promise<string | null> {
    const { records, participant } = owner();
    const { remembered } = account;
    if (participant === null) return null;
    if (sync && !(await dialogs.confirmInRoom(account.life, UNPAIR_QUESTION))) return null;
    const pairing = pairingOf(participant);
    const isRevoked = !pairing || (await revoke(pairing));
    if (owner().participant !== participant) return null;
    forgetWirrelPairing(records);
    if (remembered) noteUnpaired(records, participant, nowSeconds(clock));
    failedAt = null;
    void sync?.then(({ retry }) => retry());
    return isRevoked ? UNPAIRED : FORGOTTEN;
  }

  /** False when the person forgets a node that does not answer. Rejects when they keep the pairing for now. */
  async function revoke(pairing: NodePairing): Promise<boolean> {
    try {
      await removeWirrelPairing(ask, pairing);
      return true;
    } catch (error) {
      if (await dialogs.confirmInRoom(account.life, FORGET_QUESTION)) return false;
      throw error;
    }
  }

  account.onChange(follow);
  network.listen(() => {
    startSync();
    changes.tell();
  });
  // another window may have paired or unpaired a node
  window.addEventListener('storage', ({ key }) => key?.endsWith(CALL_RELAY_PAIRING) && changes.tell());
  follow();

  return {
    get state() {
      return read().state;
    },
    get endpoint() {
      return read().endpoint;
    },
    get failedAt() {
      return failedAt;
    },
    get status() {
      return status;
    },
    get isBusy() {
      return isBusy;
    },
    get maySync() {
      return Boolean(account.current?.signer.nip44);
    },
    pairingOf,
    failed() {
      failedAt = clock.nowMs();
      changes.tell();
    },
    pair: (fragment) => run('Pairing with your Wirrel node…', NOT_PAIRED, () => pair(fragment)),
    sync: () =>
      run('', NOT_SYNCED, async () => {
        const pairing = account.current && pairingOf(account.current.pubkey);
        if (pairing) await (await sync)?.save(pairing);
        return null;
      }),
    unpair: () => run('', NOT_UNPAIRED, unpair),
    onChange: changes.add,
  };
}
