/*
 * Checks which program or address opens for a platform, a desktop and a kind of device, with one
 * recorder in place of both ways to open.
 */
import { expect, test } from 'vitest';
import { createDeviceSettings } from './device-settings.ts';

// The last value is the expected line, or null where nothing may open. 'gnomeish' shows that
// desktop names must match whole.
test.each([
  ['linux', 'ubuntu:GNOME', 'sound', 'gnome-control-center sound'],
  ['linux', 'KDE', 'microphone', 'systemsettings kcm_pulseaudio'],
  ['linux', 'GNOME', 'camera', null],
  ['win32', undefined, ['sound'], null],
  ['linux', 'gnomeish', 'sound', null],
  ['linux', undefined, 'sound', null],
  ['darwin', undefined, 'camera', 'x-apple.systempreferences:com.apple.preference.security?Privacy_Camera'],
  ['win32', undefined, 'sound', 'ms-settings:sound'],
  ['win32', undefined, 'display', null],
  ['freebsd', 'GNOME', 'sound', null],
])('on %s (%s) the settings for %o are %s', async (platform, desktop, kind, expected) => {
  const opened: string[] = [];
  // `push` returns the new length, which is above 0, so each attempt counts as successful.
  const note = async (what: string, args: readonly string[] = []) => opened.push([what, ...args].join(' ')) > 0;
  const openSettings = createDeviceSettings({ platform, desktop, start: note, open: note });
  expect(await openSettings(kind)).toBe(expected !== null);
  expect(opened).toEqual(expected === null ? [] : [expected]);
});
