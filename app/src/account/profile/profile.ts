import type { NostrEvent } from '../../../../lib/nostr/event.ts';
import { sanitiseDisplayName } from '../../../../lib/room/names.ts';
import { readProfileContent } from '../../../../lib/room/wire/roster-profile.ts';

/** What people say of themselves in public. Only the address has been checked. */
export type Profile = {
  readonly name: string | null;
  /** An http or https address. */
  readonly picture: string | null;
  /** Like ann@example.com, once its domain has confirmed it. */
  readonly nip05: string | null;
};

/** `claim` is the address that the event names, before its domain has been asked. */
export type SaidProfile = { readonly profile: Profile; readonly claim: string | null };

const WEB_ADDRESS = /^https?:\/\//i;

/** Null when the event holds nothing that can be read. */
export function readProfile({ content }: Pick<NostrEvent, 'content'>): SaidProfile | null {
  const said = readProfileContent(content);
  if (!said) return null;
  const { display_name, name, nip05 } = said;
  const picture = typeof said.picture === 'string' ? said.picture.trim() : '';
  return {
    profile: {
      name: sanitiseDisplayName(display_name) ?? sanitiseDisplayName(name),
      picture: WEB_ADDRESS.test(picture) ? picture : null,
      nip05: null,
    },
    claim: typeof nip05 === 'string' ? nip05 : null,
  };
}
