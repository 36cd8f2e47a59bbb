import { expect, test } from 'vitest';
import { GREY_DOT } from '../../../lib/chat/logo-image-fixture.ts';
import type { Participant } from '../../../lib/session/people-view.ts';
import { CallBarSettler, callBarMode } from './call-bar-mode.ts';
import { callTiles, sharedScreens } from './call-tiles.ts';
import type { CallPicture } from './received/call-pictures.ts';

const CALL = 'c'.repeat(32);

function person(participant: string, roles: readonly string[] = [], callId = CALL): Participant {
  const device = `${participant}-device`;
  return {
    participant,
    name: participant,
    devices: [device],
    agent: false,
    requestReceipts: false,
    monitor: null,
    mic: roles.includes('mic') ? device : null,
    tracks: roles.map((role) => ({ role, device, trackId: role, ...(role === 'mic' && { muted: true }) })),
    call: { id: callId, since: 1, devices: [{ device, since: 1, callProfile: 2 }] },
  } as Participant;
}

const picture = (participant: string, role: CallPicture['role'], videoWidth = 640): CallPicture => ({
  id: `${participant}|${role}`,
  participant,
  device: `${participant}-device`,
  role,
  isOwn: false,
  video: { videoWidth, videoHeight: 480 } as HTMLVideoElement,
});

const labels = (participant: string) => participant;

test('each member on the call has a tile, with the pictures that are on, and the person’s own tile comes last', () => {
  const tiles = callTiles({
    callId: CALL,
    labels,
    hasRelay: false,
    called: null,
    roomTitle: 'Choir',
    checkOf: () => null,
    photoOf: (participant) => (participant === 'Cid' ? GREY_DOT : null),
    participants: [
      person('Ann'),
      person('Ben', ['mic']),
      person('Cid'),
      person('Dan', [], 'd'.repeat(32)),
      person('Eve', ['mic']),
    ],
    pictures: [picture('Ann', 'camera'), picture('Ben', 'camera', 360), picture('Ben', 'screen')],
    isSpeaking: (participant) => participant === 'Eve',
    stateOf: (device) => (({ 'Cid-device': 'resting', 'Eve-device': 'forwarding' }) as const)[device] ?? 'connected',
    isLost: () => false,
    helperOf: (device) => (device === 'Eve-device' ? 'Ben-device' : null),
  });
  expect(
    tiles.map(({ name, isSelf, isMuted, note, cameras, portrait, photo }) => [
      name,
      isSelf,
      isMuted,
      note,
      cameras.length,
      portrait,
      photo,
    ]),
  ).toEqual([
    ['Ben', false, true, null, 1, 0.75, null],
    ['Cid', false, true, 'could not connect, trying again', 0, null, GREY_DOT],
    // heard before the room hears that she is no longer muted
    ['Eve', false, false, 'connecting via Ben…', 0, null, null],
    ['Ann', true, true, null, 1, null, null],
  ]);
});

test('only members who could never be reached miss a relay, not a friend whose laptop has fallen asleep', () => {
  const tiles = callTiles({
    callId: CALL,
    labels,
    hasRelay: false,
    called: null,
    roomTitle: 'Choir',
    checkOf: () => null,
    photoOf: () => null,
    participants: [person('Ann'), person('Ben'), person('Cid')],
    pictures: [],
    isSpeaking: () => false,
    stateOf: () => 'relaying',
    isLost: (device) => device === 'Ben-device',
    helperOf: () => null,
  });
  expect(tiles.map(({ name, note, isUnreached }) => [name, note, isUnreached])).toEqual([
    ['Ben', 'connection lost, trying again…', false],
    ['Cid', 'no relay server, still trying…', true],
    ['Ann', null, false],
  ]);
});

test('a shared screen never counts as a camera', () => {
  const [screen, ...others] = sharedScreens({
    labels,
    participants: [person('Ann'), person('Ben', ['screen'])],
    share: { tracks: [], isMirror: false },
    pictures: [picture('Ann', 'camera'), picture('Ben', 'screen')],
  });
  expect([screen?.name, screen?.aspect, screen?.shareId, others.length]).toEqual(['Ben', 4 / 3, 'screen', 0]);
});

test('the call keeps its place when pictures stop for less than a second, and gives it back at once when it is over', () => {
  const settler = new CallBarSettler();
  const at = (now: number, pictures: boolean, mineOn = true) => settler.settle(callBarMode({ pictures, mineOn }), now);
  expect([at(0, false), at(10, true), at(20, false)]).toEqual(['controls', 'live', 'live']);
  expect([settler.due, at(500, true), settler.due]).toEqual([1020, 'live', null]);
  expect([at(600, false), at(1599, false), at(1600, false)]).toEqual(['live', 'live', 'controls']);
  expect([at(2000, true), at(2001, true, false)]).toEqual(['live', 'resting']);
});
