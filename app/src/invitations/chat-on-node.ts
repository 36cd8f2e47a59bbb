import type { SignedInPerson } from '../account/while-signed-in.ts';
import { createOnNode } from '../joining/create/on-node.ts';
import type { Page } from '../open/page.ts';
import { readNodePairing } from '../records/node-pairing.ts';
import { privateChatPolicy } from './chat-invitation.ts';

const NOT_SENT = 'The invitation was not sent.';

/** Makes a room for two on the person's home node. Rejects with the sentence to show. */
export async function startChatOnNode(
  { pubkey, records, account, signal }: SignedInPerson,
  { nodes, linkBase, dialogs }: Pick<Page, 'nodes' | 'linkBase' | 'dialogs'>,
  { peer, name }: { readonly peer: string; readonly name: string },
): Promise<{ readonly roomId: string; readonly link: string }> {
  const { host } = new URL(readNodePairing(records, pubkey)?.origin ?? linkBase);
  const isWanted = await dialogs.confirmAction({
    title: `Invite ${name} to a private chat?`,
    message: `Quendle sends the encrypted invitation through Nostr. Your chat runs on ${host}.`,
    confirmLabel: 'Send invitation',
  });
  if (!isWanted) throw new Error(NOT_SENT);
  const owner = () => account.current?.signer ?? null;
  // one that has yet to let this computer in is a chat of the same two people
  const isListed = () => false;
  const needs = { records, requests: nodes.requests, owner, base: linkBase, isListed };
  const room = { name, lifetime: null, policy: privateChatPolicy(pubkey, peer) };
  const { access, link } = await createOnNode(needs, room, signal, () => {});
  return { roomId: access.roomId, link };
}
