/*
 * Pairs an account with a home node, reads the node's state, and asks whether the closure of a
 * room is through. The three exported async functions send requests signed by the given signer and
 * turn failures into a console warning and a sentence for the person, so callers need not catch.
 * Records change only after the node has answered: a pairing is saved once the claim went through,
 * and a closure is dropped once the node calls it done.
 */
import { nowSeconds } from '../../../lib/flow/clock.ts';
import { type NodeOperation, nodeOperationStatus } from '../../../lib/home-node/closing.ts';
import { type NodeStatus, nodeStatus } from '../../../lib/home-node/node-status.ts';
import { claimNode, type NodePairing, parseNodePairingLink } from '../../../lib/home-node/pairing.ts';
import type { NodeRequestNeeds } from '../../../lib/home-node/signed-request.ts';
import type { EventSigner } from '../../../lib/nostr/event.ts';
import type { Question } from '../../../lib/ui/action-dialog.tsx';
import { removeNodeOperation, saveNodePairing } from '../records/node-pairing.ts';
import type { PersonStore } from '../records/stores.ts';

/** What somebody can do with the home node that they own. Each gives the sentence to show. */
export type OwnNodeNeeds = {
  readonly records: PersonStore;
  readonly signer: EventSigner;
  readonly requests: NodeRequestNeeds;
};

const MEGABYTE = 1_048_576;

const PAIRED = 'Node paired. Existing rooms keep their current host.';
const NOT_PAIRED = 'Pairing failed. Check your connection and copy a fresh pairing link from your node.';

/**
 * Keeps a port that is not the scheme's default, so 8443 stays in sight beside the name. An origin
 * that is no absolute URL makes this throw.
 */
export const hostOf = ({ origin }: Pick<NodePairing, 'origin'>): string => new URL(origin).host;

const pairQuestion = (host: string): Question => ({
  title: 'Pair your Quendle node?',
  message: `Pair this account with ${host}? It will host rooms you choose to create there and see connecting devices’ IP addresses.`,
  confirmLabel: 'Pair node',
});

/** Takes the link as the node shows it, or what stands after its address. */
export async function pairNode(
  { records, signer, requests }: OwnNodeNeeds,
  text: string,
  confirm: (question: Question) => Promise<boolean>,
  say: (progress: string) => void,
): Promise<string> {
  try {
    // URL.parse gives null instead of throwing, so text that is no URL ends up as an empty
    // fragment. Of a full link only the part from the # on is used.
    const fragment = text.startsWith('#') ? text : (URL.parse(text)?.hash ?? '');
    const link = parseNodePairingLink(fragment, nowSeconds(requests.clock));
    // Asked before the claim, as the person has to see which host the link names. A refusal gives
    // an empty sentence and saves nothing.
    if (!(await confirm(pairQuestion(hostOf(link))))) return '';
    say('Pairing…');
    // The claim is awaited first, so a failed one leaves the records as they were.
    saveNodePairing(records, await claimNode(requests, link, signer));
    return PAIRED;
  } catch (error) {
    console.warn('A home node could not be paired:', error);
    return NOT_PAIRED;
  }
}

export type CheckedNode = { readonly facts: readonly string[]; readonly status: string; readonly isReady: boolean };

export async function checkNode({ signer, requests }: OwnNodeNeeds, pairing: NodePairing): Promise<CheckedNode> {
  try {
    const node = await nodeStatus(requests, pairing, signer);
    return { facts: factsOf(node), status: 'Status checked just now.', isReady: node.ready };
  } catch (error) {
    console.warn('A home node could not be checked:', error);
    const facts = ['Status unknown. Your node could not be reached or refused this account.'];
    const status = 'Check the node and try again. Hosted rooms do not switch to another server.';
    return { facts, status, isReady: false };
  }
}

function factsOf({ ready, version, rooms, devices, storeBytes, turnReady, relayReady }: NodeStatus): readonly string[] {
  // Null means unknown, while 0 is shown as 0.0 MB. 1,572,864 bytes give 1.5 MB.
  const storage = storeBytes === null ? 'Storage usage unknown' : `${(storeBytes / MEGABYTE).toFixed(1)} MB stored`;
  const parts = [
    ready ? 'Ready' : 'Needs attention',
    `Version ${version}`,
    `${rooms} rooms`,
    `${devices} devices`,
    storage,
  ];
  // The order counts: the first is for calls, the second for messages. With turnReady false and
  // relayReady true this reads "Calls unavailable; messages ready."
  const [calls, messages] = [turnReady, relayReady].map((isReady) => (isReady ? 'ready' : 'unavailable'));
  return [`${parts.join(' · ')}.`, `Calls ${calls}; messages ${messages}.`];
}

export async function checkClosure(
  { records, signer, requests }: OwnNodeNeeds,
  operation: NodeOperation,
): Promise<{ readonly text: string; readonly isDone: boolean }> {
  try {
    const { phase } = await nodeOperationStatus(requests, operation, signer);
    // In any other phase the operation stays in the records, so it can be asked about again later.
    if (phase !== 'done') return { text: 'Closure is still in progress. Check again shortly.', isDone: false };
    removeNodeOperation(records, operation);
    return { text: 'Node confirmed: room access revoked and stored messages purged.', isDone: true };
  } catch (error) {
    console.warn('A home node could not be asked about a room that ended:', error);
    const text = 'Completion unknown. The node could not be reached or no longer holds a completion receipt.';
    return { text, isDone: false };
  }
}
