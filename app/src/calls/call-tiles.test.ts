import { expect, test } from 'vitest';
import type { ReceivedTrack } from '../../../lib/calls/mesh/call-mesh.ts';
import type { Participant } from '../../../lib/session/people-view.ts';
import { CallBarSettler, callBarMode } from './call-bar-mode.ts';
import { callTiles } from './call-tiles.ts';

const CALL = 'c'.repeat(32);

function person(participant: string, roles: readonly string[] = [], callId = CALL): Participant {
  const device = `${participant}-device`;
  return {
    ...{ participant, name: participant, devices: [device], agent: false, requestReceipts: false, monitor: null },
    mic: roles.includes('mic') ? device : null,
    tracks: roles.map((role) => ({ role, device, trackId: role })),
    call: { id: callId, since: 1, devices: [{ device, callProfile: 2 }] },
  } as Participant;
}

const track = (kind: string) => ({ kind }) as MediaStreamTrack;
const received = (participant: string) =>
  (['mic', 'camera', 'screen'] as const).map(
    (role): ReceivedTrack => ({
      ...{ participant, device: `${participant}-device`, role },
      track: track(role === 'mic' ? 'audio' : 'video'),
    }),
  );

test('everybody on the call has a tile, with the pictures that are on, and oneself comes last', () => {
  const tiles = callTiles({
    ...{ callId: CALL, labels: (participant) => participant },
    participants: [
      person('Ann', ['camera']),
      person('Ben', ['mic', 'camera']),
      person('Cid'),
      person('Dan', [], 'd'.repeat(32)),
    ],
    own: [{ role: 'camera', track: track('video') }],
    received: [...received('Ben'), ...received('Cid')],
    hasRelay: false,
    stateOf: (device) => (device === 'Ben-device' ? 'connected' : 'resting'),
  });
  expect(
    tiles.map(({ name, isSelf, isMuted, note, pictures }) => [name, isSelf, isMuted, note, pictures.length]),
  ).toEqual([
    ['Ben', false, false, null, 1],
    ['Cid', false, true, 'could not connect, trying again', 0],
    ['Ann', true, true, null, 1],
  ]);
});

test('the call keeps its place when pictures stop for less than a second, and gives it back at once when it is over', () => {
  const settler = new CallBarSettler();
  const at = (now: number, pictures: boolean, mineOn = true) => settler.settle(callBarMode({ pictures, mineOn }), now);
  expect([at(0, false), at(10, true), at(20, false)]).toEqual(['controls', 'live', 'live']);
  expect([settler.due, at(500, true), settler.due]).toEqual([1020, 'live', null]);
  expect([at(600, false), at(1599, false), at(1600, false)]).toEqual(['live', 'live', 'controls']);
  expect([at(2000, true), at(2001, true, false)]).toEqual(['live', 'resting']);
});
