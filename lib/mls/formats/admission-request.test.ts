/*
 * Checks the readers of invitation links and admission requests: a good text is taken, and near
 * copies of it give null. The tests share one bearer, one invitation and one list of fields, and
 * pass their own `now`, so no clock is involved.
 */
import { expect, test } from 'vitest';
import { toBase64url, toHex, utf8 } from '../../crypto/bytes.ts';
import { openAdmissionFragment, readAdmissionRequest } from './admission-request.ts';
import { device, person, repeated } from './formats-fixture.ts';

const T = 1_767_225_600;
const bearer = Uint8Array.from({ length: 32 }, (_, at) => 64 + at);
const fragmentOf = (...parts: readonly unknown[]) => toBase64url(utf8(JSON.stringify([4, ...parts])));

test('an invitation link names its invitation as every other program does', () => {
  const fragment =
    'WzQsIlFFRkNRMFJGUmtkSVNVcExURTFPVDFCUlVsTlVWVlpYV0ZsYVcxeGRYbDgiLCIxYjg0YzU1NjdiMTI2NDQwOTk1ZDNlZDVhYWJhMDU2NWQ3MWUxODM0NjA0ODE5ZmY5YzE3ZjVlOWQ1ZGQwNzhmIl0';
  expect(fragmentOf(toBase64url(bearer), person)).toBe(fragment);
  // Written out, so a change in how the id is derived from bearer and root fails here.
  const id = '87deaa78e634ce5eacb1128c80ed8001df5e3b49e2aad824d301741e205161f9';
  expect(openAdmissionFragment(fragment)).toEqual({ id, root: person });
  // The same value with one space more: it no longer equals what `JSON.stringify` writes.
  const spaced = toBase64url(utf8(JSON.stringify([4, toBase64url(bearer), person]).replace(',', ', ')));
  const wrong = [
    `${fragment}=`,
    spaced,
    fragmentOf(toBase64url(new Uint8Array(32)), person),
    fragmentOf(toBase64url(bearer), 'f'.repeat(64)),
    fragmentOf(toBase64url(bearer), person, 1),
  ];
  for (const each of wrong) expect(openAdmissionFragment(each), each).toBeNull();
});

const invitation = { id: toHex(repeated(9)), root: person };
const name = toHex(repeated(3));
/**
 * In the order in which the reader takes its 17 fields; the positions in the table below count
 * from 0 in this list.
 */
const core: readonly unknown[] = [
  4,
  'quendle/v4/mls-request',
  invitation.id,
  person,
  device,
  name,
  name,
  person,
  device,
  device,
  device,
  ['the credential'],
  name,
  '18446744073709551615',
  T + 600,
  T,
  T + 90,
];

// The last three are off by one second: a stay of 604 801, an end equal to the deadline, and a
// deadline 91 after `createdAt`.
test.each<[string, number, unknown]>([
  ['of another invitation', 2, name],
  ['whose device is no key', 9, 'f'.repeat(64)],
  ['that counts too far', 13, '18446744073709551616'],
  ['for more than a week', 14, T + 604_801],
  ['that ends before its answer', 14, T + 90],
  ['that waits longer for its answer', 16, T + 91],
])('no request is taken %s', (_, position, value) => {
  const request = readAdmissionRequest(JSON.stringify(core), invitation, T);
  expect(request).toMatchObject({ operation: name, persona: person, engineDevice: device, deadline: T + 90 });
  expect(readAdmissionRequest(JSON.stringify(core.with(position, value)), invitation, T)).toBeNull();
});

test('a request is taken in one spelling, and for as long as it can be answered', () => {
  const text = JSON.stringify(core);
  expect(readAdmissionRequest(text.replace(',', ', '), invitation, T)).toBeNull();
  // Taken from 30 seconds before `createdAt` until just before the deadline, T + 90.
  expect([T - 31, T - 30, T + 89, T + 90].map((now) => readAdmissionRequest(text, invitation, now) !== null)).toEqual([
    false,
    true,
    true,
    false,
  ]);
});
