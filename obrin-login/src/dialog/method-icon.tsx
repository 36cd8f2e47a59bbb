import type { LoginMethod } from '../login-types.ts';

/** Lines on a square of 16. Emoji would be empty boxes on computers without a font for them. */
const DRAWINGS: Readonly<Record<LoginMethod, string>> = {
  // a globe
  nip07: 'M8 2a6 6 0 1 0 0 12A6 6 0 1 0 8 2zM2 8h12M8 2c3.2 3.3 3.2 8.7 0 12M8 2c-3.2 3.3-3.2 8.7 0 12',
  // a phone that has approved
  amber: 'M5.5 1.5h5a1 1 0 0 1 1 1v11a1 1 0 0 1-1 1h-5a1 1 0 0 1-1-1v-11a1 1 0 0 1 1-1zM6.3 8l1.3 1.4 2.2-2.7',
  // a phone
  'remote-obrin': 'M5.5 1.5h5a1 1 0 0 1 1 1v11a1 1 0 0 1-1 1h-5a1 1 0 0 1-1-1v-11a1 1 0 0 1 1-1zM7.2 12.2h1.6',
  // a computer
  'local-obrin': 'M3.5 3h9a1 1 0 0 1 1 1v6.5h-11V4a1 1 0 0 1 1-1zM1 13h14',
  // a key
  bunker: 'M5 8a3 3 0 1 0 0 6 3 3 0 1 0 0-6zM7.1 8.9 13.5 2.5M10.8 5.2l2 2',
  // a code to scan
  nostrconnect: 'M2.5 2.5h4v4h-4zM9.5 2.5h4v4h-4zM2.5 9.5h4v4h-4zM9.5 9.5h1M13.5 9.5v1.5M9.5 13.5h1M13 13.5h.5',
  // a warning
  nsec: 'M8 2.2 14.6 13.6H1.4zM8 6.6v3.2M8 11.7v.1',
};

export const MethodIcon = ({ method }: { readonly method: LoginMethod }) => (
  <span class="sign-in-icon" aria-hidden="true">
    <svg viewBox="0 0 16 16" aria-hidden="true">
      <path d={DRAWINGS[method]} />
    </svg>
  </span>
);
