import type { LoginOptions } from './login.ts';

/** Where a person without a key gets one. This program makes none. */
export const WHERE_KEYS_COME_FROM =
  'A Nostr account is a key that only you have. None yet? Amber on Android, or nsec.app in any browser, makes you one in a minute.';

/** How this program's own pages offer to sign in where no signer web application is named: all that is left is seen at once. */
export const WAYS_WITHOUT_SIGNER_APP = {
  intro: WHERE_KEYS_COME_FROM,
  methods: ['nip07', 'nostrconnect', 'bunker', 'nsec'],
  advancedMethods: [],
  labels: {
    nostrconnect: { hint: 'Scan with Amber or nsec.app, or paste a link there' },
    bunker: { hint: 'Your signer shows one. It begins with bunker://' },
  },
} satisfies Partial<LoginOptions>;
