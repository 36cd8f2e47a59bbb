/*
 * Checks which servers a connection is given, for each source that may name some and for both
 * tiers. The table covers members who show their address, where the direct tier gets STUN servers
 * alone and the other one adds relays. The tests after it cover the choice of a single address at
 * a member's relay, and members who hide their address and so may use nothing but relays.
 */
import { expect, test } from 'vitest';
import { type IceSources, iceConfiguration, oneAddress } from './room-ice.ts';

/**
 * Each case changes only the sources that it is about. With none changed, the program's own server
 * is what remains.
 */
const NOTHING: IceSources = {
  link: [],
  defaults: ['stun:own.example:3478'],
  own: null,
  members: [],
  lent: null,
  stun: [],
  hidesAddress: false,
};
const login = { username: 'ann', credential: 'secret' };
/**
 * Its first address also yields a STUN server at the same host and port, which the cases below
 * expect in the direct tier.
 */
const relay = { urls: ['turn:relay.example:3478?transport=udp', 'turns:relay.example:443'], ...login };
/**
 * Yields no STUN server, so a case with this relay alone falls back on the program's own.
 */
const standby = { urls: ['turns:other.example'], ...login };

test.each<[string, Partial<IceSources>, direct: readonly string[], turn: readonly string[]]>([
  ['a link without servers', {}, ['stun:own.example:3478'], []],
  ['one of an earlier version', { link: ['stun:old.example:19302'] }, ['stun:own.example:3478'], []],
  ['one with servers', { link: ['stun:a.example', 'stun:[::1]:3478'] }, ['stun:a.example', 'stun:[::1]:3478'], []],
  [
    'a link with what the engine would refuse',
    { link: ['turn:a.example', 'stun:a b', 'stun:a.example:70000', 'stun:b.example'] },
    ['stun:b.example'],
    [],
  ],
  ['the person’s own relay', { link: ['stun:a.example'], own: relay }, ['stun:relay.example:3478'], relay.urls],
  ['one that only relays', { own: standby }, ['stun:own.example:3478'], standby.urls],
  [
    'a relay for a while, beside the servers of the link',
    { link: ['stun:a.example'], lent: relay },
    ['stun:a.example', 'stun:relay.example:3478'],
    relay.urls,
  ],
  ['a member’s relay', { members: [relay], lent: standby }, ['stun:relay.example:3478'], relay.urls],
  [
    'the person’s own STUN servers',
    { link: ['stun:a.example'], own: relay, stun: ['stun:mine.example'] },
    ['stun:mine.example'],
    relay.urls,
  ],
])('%s', (_, changes, direct, more) => {
  const urls = (tier: 'direct' | 'turn') =>
    iceConfiguration({ ...NOTHING, ...changes }, tier).iceServers?.flatMap((server) => server.urls);
  // The last column holds only what the relay tier adds, after the servers of the direct one:
  // order counts as well.
  expect([urls('direct'), urls('turn')]).toEqual([direct, [...direct, ...more]]);
});

test('each connection takes one place at a member’s relay, however many ways lead there', () => {
  const urls = ['turn:198.41.0.4:3478?transport=udp', 'turn:198.41.0.4:3478?transport=tcp'];
  const ways = (['udp', 'tcp'] as const).map((transport) => oneAddress({ urls, ...login }, transport).urls);
  expect(ways).toEqual([[urls[0]], [urls[1]]]);
  // An address that names no transport is kept, as a relay with no address at all would be of no
  // use.
  expect(oneAddress({ urls: ['turn:a.example'], ...login }, 'tcp').urls).toEqual(['turn:a.example']);
});

test('a member who hides their address connects over relays alone, and over the standby when the first one fails', () => {
  const hidden = { ...NOTHING, hidesAddress: true };
  // The link's STUN server does not count here, so this is the same as having no server.
  expect(() => iceConfiguration({ ...hidden, link: ['stun:a.example'] }, 'turn')).toThrow('no usable TURN relay');
  const own = { ...relay, standby };
  // The direct tier, too, leads over the relay here, without the STUN server derived from it. The
  // standby joins only in the second tier.
  expect(iceConfiguration({ ...hidden, own }, 'direct')).toEqual({ iceTransportPolicy: 'relay', iceServers: [relay] });
  expect(iceConfiguration({ ...hidden, own }, 'turn')).toEqual({
    iceTransportPolicy: 'relay',
    iceServers: [relay, standby],
  });
});
