import { expect, test } from 'vitest';
import { roomIceServers } from './room-ice.ts';

const OWN = ['stun:own.example:3478'];

test.each([
  ['a link without servers', [], OWN],
  ['one of an earlier version', ['stun:old.example:19302'], OWN],
  ['one with servers', ['stun:a.example', 'stun:[::1]:3478'], ['stun:a.example', 'stun:[::1]:3478']],
  [
    'what the engine would refuse',
    ['turn:a.example', 'stun:a b', 'stun:a.example:70000', 'stun:b.example'],
    ['stun:b.example'],
  ],
  ['nothing but that', ['turn:a.example'], OWN],
])('%s', (_, link, urls) => expect(roomIceServers(link, OWN).map((server) => server.urls)).toEqual(urls));
