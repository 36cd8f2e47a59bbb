import { isHexKey } from '../../../lib/check.ts';
import type { RelayAuthenticationEntry } from '../../../lib/nostr/relay-identities.ts';
import { checkRelayUrl } from '../../../lib/nostr/relay-url.ts';
import { checkSavedScope, type RelayChoices, type RelayHint, type RelayScope } from './relay-choices.ts';

/** Null: the person took the permission back, and the relay is not dialled until they decide anew. */
export type GrantedIdentity = RelayAuthenticationEntry['identity'];

export type IdentityGrantsNeeds = {
  readonly choices: Pick<RelayChoices, 'effective'>;
  /** Something else is decided for the scope; without one, for all of them. */
  onChange(scope?: RelayScope): void;
};

/** Of the relays on which the account reads private messages. After it stands what tells one sign-in from the next. */
export const INBOX_SCOPE = 'people-nostr-inbox:';

type ScopeGrants = { hints: readonly RelayHint[]; readonly byUrl: Map<string, GrantedIdentity> };

/** As whom this window introduces itself to which relay. Nothing of it is kept or shared. */
export class IdentityGrants {
  readonly #needs: IdentityGrantsNeeds;
  readonly #scopes = new Map<RelayScope, ScopeGrants>();

  constructor(needs: IdentityGrantsNeeds) {
    this.#needs = needs;
  }

  /** Undefined when nothing was ever decided. */
  get(scope: RelayScope, url: string): GrantedIdentity | undefined {
    return this.#scopes.get(scope)?.byUrl.get(url);
  }

  /** The public key that the relay may know, or null. */
  knownAs(scope: RelayScope, url: string): string | null {
    return this.get(scope, url)?.pubkey ?? null;
  }

  /** For those of the relays about which something was decided. */
  entries(scope: RelayScope, relays: readonly { readonly url: string }[]): readonly RelayAuthenticationEntry[] {
    return relays.flatMap(({ url }) => {
      const identity = this.get(scope, url);
      return identity === undefined ? [] : { url, identity };
    });
  }

  /**
   * Lets one relay know who the person is, in this window and for this scope, or takes that back with null. The hints are those
   * with which the scope has this relay. Throws the sentence that is shown.
   */
  set(scope: RelayScope, address: string, identity: GrantedIdentity, hints: readonly RelayHint[] = []): void {
    if (!scope.startsWith(INBOX_SCOPE)) checkSavedScope(scope);
    const url = checkRelayUrl(address);
    if (!this.#needs.choices.effective(scope, hints).some((relay) => relay.url === url)) {
      throw new Error('Apply this relay before authenticating');
    }
    if (identity && !(isHexKey(identity.pubkey) && typeof identity.signEvent === 'function')) {
      throw new Error('Choose a signing account first');
    }
    const own = this.#scopes.get(scope) ?? { hints, byUrl: new Map() };
    this.#scopes.set(scope, own);
    own.hints = [...hints];
    own.byUrl.set(url, identity);
    this.#needs.onChange(scope);
  }

  /** For another account, or none. Relays that knew the one before are left alone until the person decides anew. */
  withdrawAll(): void {
    for (const { byUrl } of this.#scopes.values()) for (const url of byUrl.keys()) byUrl.set(url, null);
    this.#needs.onChange();
  }

  /** Forgets what was decided about relays that their scope does not have any more. */
  prune(): void {
    for (const [scope, { hints, byUrl }] of this.#scopes) {
      const relays = this.#needs.choices.effective(scope, hints).map(({ url }) => url);
      for (const url of byUrl.keys()) if (!relays.includes(url)) byUrl.delete(url);
    }
  }
}
