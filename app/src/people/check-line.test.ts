import { expect, test } from 'vitest';
import { NO_CONTACTS, type SignerContact } from '../signer-contacts/view.ts';
import { type CheckNeeds, contactCheckLine, contactVerificationLabel } from './check-line.ts';

const ANN = 'a'.repeat(64);
const T = 1_767_225_600;
const contact: SignerContact = { pubkey: ANN, name: 'Ann', tier: null, verification: null, checks: [] };
const checks = [
  { pubkey: ANN, method: 'nip05', checkedAt: 1000 },
  { pubkey: ANN, method: 'in-person', checkedAt: 2000 },
] as const;
const here = { status: 'verified', verifiedAt: T } as const;

test.each<
  [string, Partial<Omit<CheckNeeds, 'contacts'>> & { status?: CheckNeeds['contacts']['status'] }, string, string]
>([
  ['nobody can tell', { status: 'unavailable', here }, 'check unavailable', 'This contact cannot be checked just now.'],
  ['the newest shared check counts', { contact: { ...contact, checks } }, 'Obrin check', 'Checked in Obrin'],
  ['a check without a date', { contact: { ...contact, verification: 'mutual' } }, 'Obrin checked', 'Checked in Obrin'],
  [
    'an old copy proves nothing',
    { status: 'stale', contact: { ...contact, checks } },
    'not checked',
    'Not checked yet',
  ],
  ['compared here', { here }, 'checked here', 'Checked on 1 January 2026'],
  ['both', { here, contact: { ...contact, checks } }, 'Obrin check', 'Checked on 1 January 2026'],
  [
    'somebody else under their name',
    { here: { status: 'key-changed', verifiedAt: T, expected: 'b'.repeat(64) } },
    'code changed',
    'You checked a different key under this name. Compare words again.',
  ],
])('whether somebody was checked: %s', (_name, { status = 'ready', ...said }, label, line) => {
  const needs = {
    contacts: { ...NO_CONTACTS, status },
    contact: null,
    pubkey: ANN,
    here: { status: 'unknown' },
    ...said,
  } as const;
  expect(contactVerificationLabel(needs).label).toBe(label);
  expect(contactCheckLine(needs).line).toBe(line);
});

test('the newest of the shared checks is told', () => {
  const needs = {
    contacts: { ...NO_CONTACTS, status: 'ready' },
    contact: { ...contact, checks },
    pubkey: ANN,
    here,
  } as const;
  expect(contactVerificationLabel(needs).title).toContain('in-person check');
});
