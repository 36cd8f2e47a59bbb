import { expect, test } from 'vitest';
import { generateDeviceKeys } from '../room/credentials/local-identity.ts';
import { createSealSecrets } from './seal-secrets.ts';

test('the newest 128 seal secrets are kept, and all others are wiped', () => {
  const seals = createSealSecrets();
  const [oldest, second, ...others] = Array.from({ length: 129 }, generateDeviceKeys);
  for (const keys of [oldest, second, ...others]) if (keys) seals.add(keys.secretKey);

  expect([oldest, second].map((keys) => seals.has(keys?.pubkey ?? ''))).toEqual([false, true]);
  expect(oldest?.secretKey).toEqual(new Uint8Array(32));
  seals.wipe();
  expect(second?.secretKey).toEqual(new Uint8Array(32));
});
