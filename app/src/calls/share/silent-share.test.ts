/*
 * Checks when silentShareNote speaks up on the desktop: on darwin and win32 while a screen goes
 * out without a 'screen-audio' track. It stays null on linux, and on darwin once such a track is
 * there.
 */
import { expect, test } from 'vitest';
import { silentShareNote } from './silent-share.ts';

test('a member who shares their screen reads of missing sound only where their computer was asked for it', () => {
  const screen = { role: 'screen', track: {} as MediaStreamTrack } as const;
  const noteOn = (platform: string, tracks: Parameters<typeof silentShareNote>[0]['tracks'] = [screen]) =>
    silentShareNote({ isOn: true, tracks }, { quendleDesktop: { platform } } as Window);
  expect([noteOn('darwin'), noteOn('win32')]).toEqual(Array(2).fill(expect.stringMatching(/^No sound was captured\./)));
  expect([noteOn('linux'), noteOn('darwin', [screen, { ...screen, role: 'screen-audio' }])]).toEqual([null, null]);
});
