/*
 * Checks what a recording shows of a call with four people who differ in their rights and in what
 * their programs support. One fixed call serves both tests, and variations are made by copying it
 * with a changed part.
 */
import { expect, test } from 'vitest';
import type { Participant } from '../../../../lib/session/people-view.ts';
import { type CallNow, leftOutOfVideo, recordableScreens, recordedCall } from './recorded-call.ts';

/**
 * Keys of one repeated letter make the sorted order, a to d, easy to see.
 */
const [ann, ben, cid, dan] = ['a', 'b', 'c', 'd'].map((digit) => digit.repeat(64)) as [string, string, string, string];
const track = (id: string) => ({ id, readyState: 'live' }) as MediaStreamTrack;

/** Each on one device, of the same key, with a camera and a screen. */
function person(participant: string, name: string, recordingProfile?: 4): Participant {
  const call = { id: 'call', since: 0, devices: [{ device: participant, callProfile: 2 as const, recordingProfile }] };
  const tracks = ['camera', 'screen'].map((role) => ({ role, trackId: role, device: participant }));
  return { participant, name, call, tracks } as unknown as Participant;
}

/** Ben is no speaker in a meeting; Cid has an older version. */
const now: CallNow = {
  callId: 'call',
  title: 'Choir',
  roomId: '0123456789',
  device: ann,
  participants: [person(ann, 'Ann', 4), person(dan, 'Dan', 4), person(ben, 'Ben', 4), person(cid, 'Cid')],
  sent: [{ role: 'camera', track: track('ann') }],
  received: [ben, cid, dan].flatMap((device) =>
    (['camera', 'screen'] as const).map((role) => ({ device, role, track: track(`${role} ${device[0]}`) })),
  ),
  // Ben's tracks are among the received ones nevertheless, so only this rule keeps him out.
  maySpeak: (participant) => participant !== ben,
  isSpeaking: () => false,
};

test('only those are in the picture who may be seen and would be told', () => {
  const { origin, people } = recordedCall(now, null);
  // The room id is cut to eight characters; "call" is shorter and stays whole.
  expect(origin).toBe('Choir · 01234567 · call');
  // Sorted by key: Dan comes last although he is listed second. Ann's camera comes from what is
  // sent, Dan's from what is received.
  expect(people.map(({ camera, fallback }) => camera?.id ?? fallback)).toEqual([
    'ann',
    'Media access restricted',
    'Update this client to include video',
    'camera d',
  ]);
  // Ben is not named here: his program would tell him, he just may not be seen.
  expect(leftOutOfVideo(now)).toEqual(['Cid']);
});

test('a shared screen is offered by its owner’s name, and says what has become of it', () => {
  const screens = recordableScreens(now);
  expect(screens.map(({ label }) => label)).toEqual(['Ann · aaaaaaaaaaaa… · aaaaaa', 'Dan · dddddddddddd… · dddddd']);
  const shareIn = (call: CallNow) => recordedCall(call, screens[1] ?? null).share;
  expect(shareIn(now)).toMatchObject({ track: { id: 'screen d' }, camera: { id: 'camera d' } });
  // Replaces Dan by whatever `change` gives; an empty array takes him off the call.
  const without = (change: (dan: Participant) => Participant[]) => {
    const participants = now.participants.flatMap((each) => (each.participant === dan ? change(each) : each));
    return shareIn({ ...now, participants })?.fallback;
  };
  expect(without(() => [])).toBe('Share owner left the call');
  // His screen is still among the received tracks, but the share has ended once his own list no
  // longer names it.
  expect(without((each) => [{ ...each, tracks: [] }])).toBe('Selected screen share ended');
  // The right to be seen is checked before the tracks, so this text wins though he is still
  // sharing.
  expect(shareIn({ ...now, maySpeak: () => false })).toMatchObject({
    track: null,
    fallback: 'Video access unavailable',
  });
});
