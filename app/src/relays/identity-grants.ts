import type { RelayAuthenticationEntry } from '../../../lib/nostr/relay-identities.ts';
import type { RelayHint, RelayScope } from './relay-choices.ts';

/** Null: the person took the permission back, and the relay is not dialled until they decide anew. */
export type GrantedIdentity = RelayAuthenticationEntry['identity'];

type ScopeGrants = { hints: readonly RelayHint[]; readonly byUrl: Map<string, GrantedIdentity> };

/** As whom this window introduces itself to which relay. Nothing of it is kept or shared. */
export class IdentityGrants {
  readonly #scopes = new Map<RelayScope, ScopeGrants>();

  /** Undefined when nothing was ever decided. */
  get(scope: RelayScope, url: string): GrantedIdentity | undefined {
    return this.#scopes.get(scope)?.byUrl.get(url);
  }

  /** The hints are those with which the scope has this relay. */
  set(scope: RelayScope, url: string, identity: GrantedIdentity, hints: readonly RelayHint[]): void {
    const own = this.#scopes.get(scope) ?? { hints, byUrl: new Map() };
    this.#scopes.set(scope, own);
    own.hints = [...hints];
    own.byUrl.set(url, identity);
  }

  /** For those of the relays about which something was decided. */
  entries(scope: RelayScope, relays: readonly { readonly url: string }[]): readonly RelayAuthenticationEntry[] {
    return relays.flatMap(({ url }) => {
      const identity = this.get(scope, url);
      return identity === undefined ? [] : { url, identity };
    });
  }

  withdrawAll(): void {
    for (const { byUrl } of this.#scopes.values()) for (const url of byUrl.keys()) byUrl.set(url, null);
  }

  /** Forgets what was decided about relays that their scope does not have any more. */
  prune(relaysOf: (scope: RelayScope, hints: readonly RelayHint[]) => readonly { readonly url: string }[]): void {
    for (const [scope, { hints, byUrl }] of this.#scopes) {
      const relays = relaysOf(scope, hints).map(({ url }) => url);
      for (const url of byUrl.keys()) if (!relays.includes(url)) byUrl.delete(url);
    }
  }
}
