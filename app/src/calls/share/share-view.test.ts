/*
 * Checks the status, picture and title that a lone viewer gets from shareViewNow, one table row
 * per case. The opened screen stays the same throughout, while the people and the screens there
 * now vary, so the status comes from those two alone.
 */
import { expect, test } from 'vitest';
import type { Participant } from '../../../../lib/session/people-view.ts';
import type { SharedScreen } from '../call-tiles.ts';
import { shareViewNow } from './share-view.ts';

const CALL = 'c'.repeat(32);
const stream = {} as MediaStream;

/**
 * Its id is the one shareViewNow looks for among the current screens. With shareId 'next' it plays
 * an owner who has stopped and shared again.
 */
const screen = (change: Partial<SharedScreen> = {}): SharedScreen => ({
  id: 'phone|screen',
  name: 'Ben',
  isOwn: false,
  isMirror: false,
  shareId: 'first',
  aspect: 1,
  picture: {
    id: 'phone|screen',
    participant: 'ben',
    device: 'phone',
    role: 'screen',
    isOwn: false,
    video: { srcObject: stream } as HTMLVideoElement,
  },
  ...change,
});

/**
 * Holds just what the status is worked out from, hence the cast: the call, its device and the
 * roles of the tracks.
 */
const ben = (callId: string, roles: readonly string[]): Participant =>
  ({
    participant: 'ben',
    tracks: roles.map((role) => ({ role, device: 'phone', trackId: role })),
    call: { id: callId, since: 1, devices: [{ device: 'phone', callProfile: 2 }] },
  }) as unknown as Participant;

// A person on 'another' call has left, even with the screen still listed: the call is looked at
// before the screen.
test.each<[string, readonly Participant[], readonly SharedScreen[]]>([
  ['live', [ben(CALL, ['screen'])], [screen({ shareId: 'next' })]],
  ['reconnecting', [ben(CALL, ['screen'])], []],
  // its picture comes, and the word of it was lost
  ['live', [ben(CALL, ['mic'])], [screen({ shareId: 'next' })]],
  ['ended', [ben(CALL, ['mic'])], []],
  ['left', [ben('another', ['screen'])], [screen()]],
  ['left', [], []],
])('whoever looks at a shared screen alone learns that it is %s', (status, participants, screens) => {
  const view = shareViewNow(screen(), { callId: CALL, participants, screens, tiles: [], roomTitle: 'Choir' });
  expect([view.status, view.picture, view.title]).toEqual([
    status,
    status === 'live' ? stream : null,
    'Ben’s screen · Choir',
  ]);
  // what is drawn goes to the screen that is shared now
  if (status === 'live') expect(view.shareId).toBe('next');
});
