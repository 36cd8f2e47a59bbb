/** What a person's signer application may share of their contacts, in the order in which links name it. */
const KNOWN = [
  'obrin.contacts.read:directory',
  'obrin.contacts.read:method:phone',
  'obrin.contacts.read:method:email',
  'obrin.contacts.read:method:website',
  'obrin.contacts.read:method:postal-address',
  'obrin.contacts.read:method:other',
  'obrin.contacts.read:tier',
  'obrin.contacts.read:checks',
  'obrin.contacts.read:check-records',
  'obrin.contacts.read:roles',
  'obrin.contacts.blocks.read',
  'obrin.contacts.propose:add-ken',
  'obrin.contacts.propose:rename-app-label',
  'obrin.contacts.invites:create',
  'obrin.contacts.invites:receive',
] as const;

export type Scope = (typeof KNOWN)[number];

/** Names and keys. Without them and the blocks nothing is linked. */
export const DIRECTORY: Scope = 'obrin.contacts.read:directory';
export const BLOCKS: Scope = 'obrin.contacts.blocks.read';
export const TIER: Scope = 'obrin.contacts.read:tier';
export const CHECKS: Scope = 'obrin.contacts.read:checks';
export const CHECK_RECORDS: Scope = 'obrin.contacts.read:check-records';

const MOST_SCOPES = 16;

/** The known ones among them, each once. */
export function readScopes(value: unknown): readonly Scope[] {
  const named: readonly unknown[] = Array.isArray(value) ? value.slice(0, MOST_SCOPES) : [];
  return KNOWN.filter((scope) => named.includes(scope));
}
