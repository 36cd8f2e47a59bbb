import { type EventSigner, tagValue } from '../../nostr/event.ts';
import type { KeeperInboxPermission } from '../formats/inbox-permission.ts';
import type { VaultContext } from '../vault/record-access.ts';
import { INBOX_AUTH_SECONDS, type InboxPrompt, type InboxSigning } from '../vault/sign-inbox-auth.ts';

/** Lets this browser's device say who it is at a keeper's home server, with the person's word each time. It signs nothing else. */
export const inboxSigner = (
  signing: InboxSigning,
  context: VaultContext,
  { event: permission, node: box, keeper, device }: KeeperInboxPermission,
  ask: (prompt: InboxPrompt) => Promise<'approve' | 'deny'>,
): EventSigner => ({
  pubkey: device,
  async signEvent(template) {
    const challenge = tagValue(template, 'challenge') ?? '';
    const expires_at = template.created_at + INBOX_AUTH_SECONDS;
    const request = { v: 1, box, keeper, permission, challenge, expires_at } as const;
    const signed = await signing.signKeeperInboxAuthV1(context, request, ask);
    const accepted = signed.ok ? signing.acceptKeeperInboxAuthReply(request, signed.value) : signed;
    if (!accepted.ok) throw new Error(`The current transmitting device is unavailable: ${accepted.refusal}`);
    return accepted.value.event;
  },
});
