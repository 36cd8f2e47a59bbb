import { expect, test } from 'vitest';
import { buildRoomPermissionGrants, checkRoomPermission, isEventUrl, type RoomPermission } from './permission.ts';
import { BOX, CONTROL, guest, ROOM, signer } from './windows-fixture.ts';

const NOW = 1_767_225_600;
const order = { signer, box: BOX, scope: ROOM, devices: [guest], now: NOW };

async function permissionWith(changes: Partial<RoomPermission> = {}): Promise<RoomPermission> {
  const { pubkey: account } = signer;
  const granted = await buildRoomPermissionGrants(order);
  const own = { account, room: ROOM, device: guest.device, box: BOX, scopes: [ROOM], aliases: [], ...granted };
  return { ...own, phase: 'active', ...changes };
}

test('a relay has one spelling', () => {
  const node = 'aoqqpp7tzyil4hlq3umoos6atft6jvrqtosq2xy53sdgiesvgg4a';
  const right = [`ws://${node}/events`, 'wss://home.example/events', 'wss://127.0.0.1:4869/events'];
  const wrong = [
    'ws://home.example/events',
    'wss://home.example/events/',
    'wss://home.example/events?',
    'wss://me@home.example/events',
    `ws://${node}/`,
  ];
  expect([...right, ...wrong].filter(isEventUrl)).toEqual(right);
});

test('only what its account has signed, and as it was signed, is a permission', async () => {
  const permission = await permissionWith();
  expect(checkRoomPermission(structuredClone(permission))).toEqual(permission);
  const [pair] = permission.grants;
  const other = { ...BOX, eventUrl: 'wss://other.example/events' };
  for (const [changes, reason] of [
    [{ scopes: [CONTROL] }, 'Invalid Yarnel room permission.'],
    [{ expires: permission.expires + 1 }, 'Room grant does not match its saved consent.'],
    [{ box: other }, 'Room grant does not match its saved consent.'],
    [{ account: guest.persona }, 'Invalid signed room grant.'],
    [{ grants: [pair, pair] }, 'Duplicate room grant scope.'],
    [{ grants: [{ active: pair?.revoked, revoked: pair?.active }] }, 'Room grant does not match its saved consent.'],
  ] as const) {
    expect(() => checkRoomPermission({ ...permission, ...changes })).toThrow(reason);
  }
});

test('a renewed grant stays the same one, ends later and counts after the one before', async () => {
  const { grants: previous, expires } = await buildRoomPermissionGrants(order);
  const next = await buildRoomPermissionGrants({ ...order, previous });
  const grantOf = ({ tags }: { readonly tags: readonly (readonly string[])[] } = { tags: [] }) =>
    tags.find(([name]) => name === 'grant');
  expect(grantOf(next.grants[0]?.active)).toEqual(grantOf(previous[0]?.active));
  expect([next.expires, next.grants[0]?.active.created_at]).toEqual([expires + 1, NOW + 2]);
});
