/*
 * Decides which ways to sign in are offered, how they are grouped and what they are called. Names
 * from callers are first turned into known methods; the choice then filters these by availability,
 * splits them into plain and advanced, and picks one to stand out. Labels are looked up
 * separately, with the caller's words laid over the defaults. It keeps no state, so the same input
 * and availability give the same result.
 */
import type { LoginMethod, LoginWays } from './login-types.ts';

export const DEFAULT_LOGIN_METHODS: readonly LoginMethod[] = [
  'nip07',
  'amber',
  'remote-obrin',
  'local-obrin',
  'bunker',
  'nostrconnect',
  'nsec',
];
export const DEFAULT_ADVANCED_METHODS: readonly LoginMethod[] = ['bunker', 'nostrconnect', 'nsec'];

/** Callers may know two ways by their older names. */
const OLDER_NAMES: ReadonlyMap<string, LoginMethod> = new Map([
  ['redirect', 'local-obrin'],
  ['qr', 'remote-obrin'],
]);

/**
 * Names are compared exactly, capitals included, and an unknown one gives null instead of an
 * error.
 */
export const readLoginMethod = (name: string): LoginMethod | null =>
  OLDER_NAMES.get(name) ?? DEFAULT_LOGIN_METHODS.find((known) => known === name) ?? null;

/** The ways that these names stand for, each once. */
export function readLoginMethods(names: readonly string[]): readonly LoginMethod[] {
  // The set comes after the translation, so an older and a newer name for one way fall together.
  // The first mention decides the place.
  return [...new Set(names.map(readLoginMethod))].filter((method) => method !== null);
}

/** Both ask the signer web application, on another device or on this one. */
export const leadsToSignerApp = (method: LoginMethod): boolean => method === 'remote-obrin' || method === 'local-obrin';

export type OfferedWays = Pick<LoginWays, 'methods' | 'advancedMethods' | 'isAvailable' | 'mobile'>;

export type MethodChoice = {
  readonly plain: readonly LoginMethod[];
  readonly advanced: readonly LoginMethod[];
  /** What most people here will want. */
  readonly primary: LoginMethod | undefined;
};

/** What can be chosen here and now. */
export function methodChoice(ways: OfferedWays): MethodChoice {
  // The caller's order is kept here and in both groups, and it matters for the fallback below.
  const available = ways.methods.filter((method) => ways.isAvailable(method));
  const plain = available.filter((method) => !ways.advancedMethods.includes(method));
  const advanced = available.filter((method) => ways.advancedMethods.includes(method));
  // Advanced ways can stand out only when no plain one is available.
  const shown = plain.length > 0 ? plain : advanced;
  const wanted = ways.mobile ? 'local-obrin' : 'remote-obrin';
  // If the wanted way is not shown, the first one is taken; with nothing available, primary is
  // undefined.
  return { plain, advanced, primary: shown.find((method) => method === wanted) ?? shown[0] };
}

export type MethodLabel = { readonly title: string; readonly hint: string };

const LABELS: Readonly<Record<LoginMethod, MethodLabel>> = {
  nip07: { title: 'Browser extension', hint: 'skorl, Alby, nos2x' },
  amber: { title: 'Android signer app', hint: 'Tamrisk, Amber or any NIP-55 signer' },
  'remote-obrin': { title: 'Use your phone', hint: 'Scan with Obrin' },
  'local-obrin': { title: 'Use this device', hint: 'Open Obrin here' },
  bunker: { title: 'Paste bunker URI', hint: 'For NIP-46 power users' },
  nostrconnect: { title: 'Connect a Nostr signer', hint: 'Scan with Amber, Keychat...' },
  nsec: {
    title: 'Paste private key',
    hint: 'nsec or password-protected ncryptsec. In-memory only - risky, last resort',
  },
};

export function methodLabel(
  method: LoginMethod,
  { mobile, labels }: Pick<LoginWays, 'mobile' | 'labels'>,
): MethodLabel {
  // Laid over field by field, so a caller may replace the title and keep the default hint. On a
  // phone the title for remote-obrin is fixed below, even over the caller's own.
  const label = { ...LABELS[method], ...labels?.[method] };
  // Whoever sits at a phone would not look for another one.
  return mobile && method === 'remote-obrin' ? { ...label, title: 'Use another device' } : label;
}
