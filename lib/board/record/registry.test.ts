import { expect, test } from 'vitest';
import type { RegistryEntry } from './registry.ts';
import { attributeCarriedOwners, buildDeviceRegistry, type DeviceObservation, hearOfDevice } from './registry.ts';

const key = (text: string) => text.repeat(64);
const [ann, ben, first, second] = ['a', 'b', '1', '2'].map(key) as [string, string, string, string];

const heard = (participant: string, device: string, at: number, more: Partial<DeviceObservation> = {}) => ({
  participant,
  device,
  subKey: key('3'),
  epoch: 4,
  at,
  credentialExpiresAt: 9000,
  receivedAt: at,
  ...more,
});

const entry = (...args: Parameters<typeof heard>) => hearOfDevice(undefined, heard(...args));

test('a device is known by its latest event, in whatever order events come', () => {
  const events = [
    heard(ann, first, 30, { subKey: key('5'), credentialExpiresAt: 9500, receivedAt: 40 }),
    heard(ann, first, 20, { receivedAt: 50 }),
    // still under the key before
    heard(ann, first, 60, { epoch: 3, receivedAt: 70 }),
  ];
  for (const order of [events, events.toReversed()]) {
    expect(order.reduce<RegistryEntry | undefined>(hearOfDevice, undefined)).toMatchObject({
      prefix: '1'.repeat(16),
      latestSubKey: key('5'),
      latestSubKeyEpoch: 4,
      credentialExpiresAt: 9500,
      firstSeen: 20,
      lastSeen: 60,
      firstReceived: 40,
    });
  }
});

test('a member who was carried into the epoch counts even when silent since', () => {
  const known = [entry(ann, first, 30), entry(ben, second, 6, { epoch: 3 })];
  const keep = ['2'.repeat(16)];
  const devicesOf = (terms: Partial<Parameters<typeof buildDeviceRegistry>[1]>) =>
    buildDeviceRegistry(known, { epoch: 4, keep, members: [ann, ben], ...terms }).map(({ device }) => device);
  expect(devicesOf({})).toEqual([first, second]);
  expect(devicesOf({ members: [ann] })).toEqual([first]);
  expect(devicesOf({ keep: [] })).toEqual([first]);
});

test('a device that two people claim is marked, also when one of them did so long ago', () => {
  const known = [entry(ann, first, 30), entry(ben, first, 6, { epoch: 3 })];
  const registry = buildDeviceRegistry(known, { epoch: 4, keep: [], members: [] });
  expect(registry).toMatchObject([{ participant: ann, conflicted: true }]);
});

test('devices belong to the people who were known with them before the record', () => {
  const known = [entry(ben, first, 10), entry(ann, first, 9), entry(ann, second, 11)];
  const { owners } = attributeCarriedOwners(known, 10);
  expect([...owners]).toEqual([['1'.repeat(16), [ann, ben]]]);
});
