import { expect, test } from 'vitest';
import { NEW_VIDEO, nextVideoAction, type VideoLook, type VideoState } from './video-step.ts';

const FROZEN = { moving: false, arriving: true, advertised: true, visible: true };
const PLAYED: VideoState = { ...NEW_VIDEO, played: true };

/** What is done at which second, with one look a second. */
function watch(seconds: number, look: Omit<VideoLook, 'at'>, state = PLAYED): string[] {
  return Array.from({ length: seconds + 1 }, (_, second) => {
    const next = nextVideoAction(state, { ...look, at: second * 1000 });
    state = next.state;
    return next.action === 'none' ? [] : [`${next.action} ${second}`];
  }).flat();
}

test('a picture that stands still though data arrives is begun anew every 15 seconds, for as long as it takes', () => {
  expect(watch(300, FROZEN)).toEqual(Array.from({ length: 20 }, (_, index) => `rebind ${15 * (index + 1)}`));
});

test('a picture that was switched off goes with the second look', () => {
  expect(watch(1, { ...FROZEN, arriving: false, advertised: false })).toEqual(['park 1']);
});

test('what moves, never began, is only late, or is in a hidden window stays as it is', () => {
  const off = { ...FROZEN, arriving: false, advertised: false };
  expect([
    watch(60, { ...off, moving: true }),
    watch(60, FROZEN, NEW_VIDEO),
    watch(60, { ...off, advertised: true }),
    watch(60, { ...off, visible: false }),
    watch(60, { ...FROZEN, visible: false }),
  ]).toEqual([[], [], [], [], []]);
});
