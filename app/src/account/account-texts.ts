import type { NetworkChoice } from './network/network-texts.ts';
import { SYNC } from './network/sync-texts.ts';

/** Who signs for the person now. Null when nobody does. */
type Signer = { readonly hasNip44: boolean } | null;

/** What becomes of the person's rooms, and what others learn by that. */
export function accountWords({ nostr }: NetworkChoice, signer: Signer): readonly [lead: string, help: string] {
  if (!nostr) {
    return [
      SYNC.paused.text,
      'Your signer keeps the root key. Private invitations and your own Tovrel/Yarnel connections remain available; public ' +
        'contacts, room sync and discovery are paused.',
    ];
  }
  if (!signer) {
    return [
      'You go into rooms with just a name. Sign in with Nostr to keep your rooms on every device where you sign in.',
      'Sign in to find your rooms across devices. Your signer keeps your key and encrypts your room bookmarks. Visiting ' +
        'someone else? Open their invitation link; no sign-in is needed.',
    ];
  }
  return [
    signer.hasNip44
      ? 'Your rooms are saved to this account, encrypted by your signer.'
      : 'This sign-in cannot encrypt, so your rooms are saved on this device only.',
    'Relays can see your public key and that you use Quendle.',
  ];
}
