/*
 * Checks the choice of sharing mode with a table of platforms and environments, then the override
 * that only an unpackaged run obeys.
 */
import { expect, test } from 'vitest';
import { shareAreaMode } from './share-area-mode.ts';

const forced = { QUENDLE_DESKTOP_AREA_MODE: 'preview' };
// A session type of `tty` settles nothing, so the display variables decide: WAYLAND_DISPLAY
// without DISPLAY gives `preview`.
test.each([
  ['darwin', {}, 'frame'],
  ['win32', { WAYLAND_DISPLAY: 'wayland-0' }, 'frame'],
  ['freebsd', {}, null],
  ['linux', {}, 'frame'],
  ['linux', { XDG_SESSION_TYPE: 'Wayland', DISPLAY: ':0' }, 'preview'],
  ['linux', { XDG_SESSION_TYPE: 'x11', WAYLAND_DISPLAY: 'wayland-0' }, 'frame'],
  ['linux', { XDG_SESSION_TYPE: 'tty', WAYLAND_DISPLAY: 'wayland-0' }, 'preview'],
  ['linux', { WAYLAND_DISPLAY: 'wayland-0', DISPLAY: ':0' }, 'frame'],
  ['linux', forced, 'frame'],
])('on %s with %o an area is shared by %s', (platform, env, mode) => {
  expect(shareAreaMode({ platform, env, packaged: true })).toBe(mode);
});

test('only a run from source can be told the mode', () => {
  expect(shareAreaMode({ platform: 'linux', env: forced, packaged: false })).toBe('preview');
  // `window` cannot be forced, so the ordinary Linux rule answers `frame`.
  const other = { QUENDLE_DESKTOP_AREA_MODE: 'window' };
  expect(shareAreaMode({ platform: 'linux', env: other, packaged: false })).toBe('frame');
});
