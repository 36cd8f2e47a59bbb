import { expect, test } from 'vitest';
import { signEvent } from '../../nostr/event.ts';
import { createLock } from '../custody/custody-fixture.ts';
import { createGrantLedger } from './grant-ledger.ts';
import { type GrantHolder, isSavedGrant, qmlsGrantTemplate, type SavedQmlsGrant } from './grant-record.ts';
import { ann, box, id, kay, lostDevice, node, otherDevice, repeated, T, WEEK } from './revocation-fixture.ts';

/** Kay lets a device of Ann's use the home server. */
function grantFor(device: string, grantId = 'ab'.repeat(16)): SavedQmlsGrant {
  const holder: GrantHolder = { node, issuer: kay, persona: ann, device, grantId, expiration: T + WEEK };
  return {
    ...holder,
    version: 1,
    box,
    rooms: [{ session: id(41), name: 'Garden', leaf: id(5) }],
    revokeAfter: null,
    state: 'active',
    active: signEvent(qmlsGrantTemplate(holder, 'active', T), repeated(3)),
    revocation: signEvent(qmlsGrantTemplate(holder, 'revoked', T + 1), repeated(3)),
  };
}

const grant = grantFor(lostDevice);

test.each<[string, Partial<SavedQmlsGrant>]>([
  ['does not end what it gives', { revocation: grant.active }],
  ['was signed for another device', { active: grantFor(otherDevice).active }],
  ['ends before it begins', { active: signEvent(qmlsGrantTemplate(grant, 'active', T + 1), repeated(3)) }],
  ['somebody else has signed', { active: signEvent(qmlsGrantTemplate(grant, 'active', T), repeated(1)) }],
  ['would end under a device that is in a group', { revokeAfter: T + 9 }],
  ['names its groups in no order', { rooms: [...grant.rooms, ...grant.rooms] }],
])('a grant is refused that %s', (_, change) => {
  expect(isSavedGrant(grant)).toBe(true);
  expect(isSavedGrant({ ...grant, ...change })).toBe(false);
});

test('a device has either an ordinary grant on a home server or one for storage alone', async () => {
  let now = T;
  const open = () => createGrantLedger({ lock: createLock(), now: () => now });
  const ledger = open();
  const other = grantFor(otherDevice);
  await ledger.put(grant);
  await ledger.put({ ...grant, state: 'revoking' });
  await ledger.claimStorageScope(other);
  expect(await open().all()).toEqual([{ ...grant, state: 'revoking' }]);

  await expect(ledger.claimStorageScope(grant)).rejects.toThrow('live or unconfirmed legacy authority');
  await expect(ledger.claimStorageScope(other)).rejects.toThrow('already reserved');
  await expect(ledger.put(other)).rejects.toThrow('retained storage-only authority');
  const renamed = grantFor(otherDevice, 'cd'.repeat(16));
  await expect(ledger.changeStorageScope(renamed, 'active')).rejects.toThrow('scope changed');

  await ledger.changeStorageScope(other, 'revoked');
  await expect(ledger.changeStorageScope(other, 'active')).rejects.toThrow('scope changed');
  await ledger.put(other);
  now = T + WEEK;
  await ledger.claimStorageScope(grant);
});
