import { expect, test } from 'vitest';
import { publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import { createConsents } from './consents.ts';
import { BOX, deviceSk, signer } from './windows-fixture.ts';

test('rooms that are public again leave room for others', async () => {
  const consents = createConsents((_name, work) => work(), { wasUsed: async () => true, noteUse: async () => {} });
  const permissionOf = (index: number) => {
    const room = index.toString(16).padStart(64, '0');
    const own = { account: signer.pubkey, room, device: publicKeyOf(deviceSk), box: BOX, scopes: [room] };
    return { ...own, aliases: [], grants: [], expires: 1 };
  };
  for (let room = 0; room < 101; room++) {
    await consents.put({ ...permissionOf(room), phase: 'active' });
    await consents.put({ ...permissionOf(room), phase: 'retired' });
  }
  const { permissions } = await consents.read();
  expect(permissions.map(({ phase }) => phase)).toEqual(['retired']);
});
