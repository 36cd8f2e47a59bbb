import type { Event } from 'nostr-tools/core';
import type { Filter } from 'nostr-tools/filter';
import { GRANT_KIND, type GrantTerms, READ_KINDS, readGrant, WRITE_KINDS } from '../lib/device-link/grant-event.ts';
import type { Journal } from './event-journal.ts';
import type { RelayClientNeeds } from './relay-client.ts';

export type GrantDoorOptions = {
  /** The address of its relay, as grants name it. */
  readonly eventUrl: () => string;
  /** The key whose grants count; without it, the key that grants first. */
  owner?: string;
  /** Unix seconds. */
  readonly now: () => number;
  /** Relays keep no events of this kind, and grants outlive them. */
  readonly journal?: Pick<Journal<Event>, 'read' | 'append'> | undefined;
};

/** The door of a person's own relay: it lets in whom its owner has granted that, each to what the grant names. */
export function createGrantDoor(options: GrantDoorOptions) {
  const { eventUrl, now, journal } = options;
  let { owner } = options;
  const grants = new Map<string, { readonly terms: GrantTerms; readonly isActive: boolean; readonly at: number }>();

  /** Gives why the grant does not count, or null. */
  function take(event: Event): string | null {
    try {
      const { terms, status } = readGrant(event, owner ?? event.pubkey);
      if (terms.server !== eventUrl()) return 'restricted: this grant is for another server';
      owner ??= event.pubkey;
      const key = `${terms.scope}/${terms.persona}/${terms.device}`;
      if ((grants.get(key)?.at ?? 0) > event.created_at) return 'invalid: a newer grant is here';
      grants.set(key, { terms, isActive: status === 'active', at: event.created_at });
      return null;
    } catch (error) {
      return `invalid: ${error}`;
    }
  }

  for (const event of journal?.read().values ?? []) take(event);

  const granted = (persona: string, scope = '') =>
    [...grants.values()].filter(
      ({ terms, isActive }) => isActive && terms.persona === persona && terms.scope === scope && terms.expires > now(),
    );

  const door: RelayClientNeeds['door'] = ({ pubkey }) => ({
    reads({ kinds, '#d': scopes }: Filter) {
      const isAsked = (scopes?.length ?? 0) > 0 && kinds?.every((kind) => READ_KINDS.includes(kind));
      return isAsked === true && scopes?.every((scope) => granted(pubkey, scope).length > 0) === true;
    },
    refuses(event) {
      if (event.kind === GRANT_KIND) {
        const problem = take(event);
        if (problem === null) journal?.append(event);
        return problem;
      }
      const scope = event.tags.find(([name]) => name === 'd')?.[1];
      const isGranted = granted(pubkey, scope).some(({ terms }) => terms.device === event.pubkey);
      return isGranted && WRITE_KINDS.includes(event.kind) ? null : 'restricted: nobody granted that';
    },
  });
  return door;
}
