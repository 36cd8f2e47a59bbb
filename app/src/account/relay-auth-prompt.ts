/*
 * Asks the person in a dialog whether one relay may see their public key, and records a yes in
 * `grants` for that scope, URL and signer. The signer and the room are read before the dialog
 * opens, and the dialog belongs to an owner that lapses with the account or that room. A no gives
 * false and grants nothing.
 */
import { npubEncode } from 'nostr-tools/nip19';
import type { Owner } from '../../../lib/flow/attempt.ts';
import type { DialogQueue } from '../../../lib/ui/dialog-queue.ts';
import type { IdentityGrants } from '../relays/identity-grants.ts';
import type { RelayHint, RelayScope } from '../relays/relay-choices.ts';
import type { AccountContext } from './account-context.ts';

export type RelayAuthPromptNeeds = {
  readonly account: AccountContext;
  readonly dialogs: Pick<DialogQueue, 'confirmInRoom'>;
  readonly grants: Pick<IdentityGrants, 'set'>;
  /** The room on screen, with its relay scope, or null. */
  room(): (Owner & { readonly scope: RelayScope; readonly hints: readonly RelayHint[] }) | null;
};

const CHANGED = 'Account or room changed; choose the identity again';

/** Asks whether a relay may know who the person is. True when it may; throws the sentence that is shown. */
export function createRelayAuthPrompt({ account, dialogs, grants, room }: RelayAuthPromptNeeds) {
  return async (scope: RelayScope, url: string): Promise<boolean> => {
    const signer = account.current?.signer;
    if (!signer?.capabilities.canSignEvents) throw new Error('Sign in to choose an authentication identity');
    const shown = room();
    const own = scope === shown?.scope ? shown : null;
    // Without a matching room only the 'default' scope goes on; a request for a room that is not
    // on screen ends here.
    if (!own && scope !== 'default') throw new Error(CHANGED);

    const owner = own ? both(account.life, own) : account.life;
    const purpose = own ? 'this room' : 'default connections and account sync';
    const confirmed = await dialogs.confirmInRoom(owner, {
      title: 'Identify to this relay?',
      message: `${url} will learn your public identity, ${npubEncode(signer.pubkey)}, when connecting for ${purpose}. This permission lasts in this tab and is not saved or shared in invitations.`,
      confirmLabel: 'Use this account',
    });
    // The answer may come after a switch, and a grant must not follow then.
    if (!owner.current()) throw new Error(CHANGED);
    if (confirmed) grants.set(scope, url, signer, own?.hints);
    return confirmed;
  };
}

/**
 * Lapses as soon as either owner does. An owner without a signal adds none, but its `current`
 * still counts.
 */
const both = (one: Owner, other: Owner): Owner => ({
  current: () => one.current() && other.current(),
  signal: AbortSignal.any([one, other].flatMap(({ signal }) => signal ?? [])),
});
