import { expect, test } from 'vitest';
import { type Meeting, maySpeak, recordingState, setMeetingOn, setSpeaker } from './meeting.ts';

test('in a meeting only speakers are heard, and every change is newer than those that the room has', () => {
  const talk: Meeting = { on: false, speakers: [], version: 3 };
  expect(maySpeak(talk, 'ann')).toBe(true);
  const meeting = setSpeaker(setMeetingOn(talk, true, 0), 'Ann', true, 9);
  expect(meeting).toEqual({ on: true, speakers: ['ann'], version: 9 });
  expect([maySpeak(meeting, 'ANN'), maySpeak(meeting, 'ben')]).toEqual([true, false]);
  expect(setSpeaker(meeting, 'ann', false, 0)).toEqual({ on: true, speakers: [], version: 10 });
});

test('a recording without signs of life becomes doubtful, and then counts as ended', () => {
  const after = (seconds: number) => recordingState(true, 1000, 1000 + seconds);
  expect([900, 901, 43_200, 43_201].map(after)).toEqual(['on', 'unconfirmed', 'unconfirmed', 'off']);
  expect(recordingState(false, 1000, 1000)).toBe('off');
});
