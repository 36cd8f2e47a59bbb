/*
 * Tests the check of a microphone, camera or sound output, and the help given after a refusal,
 * without real hardware. `computer` fakes devices that open, or that fail with an error of a
 * chosen name, and the tests compare that name with the code that comes out. The help for each
 * system is tested apart, through `deviceAccess`.
 */
import { expect, test, vi } from 'vitest';
import { type DeviceKind, deviceAccess } from './device-access.ts';
import { checkDevice } from './device-check.ts';

const HELP = 'Allow it, then check again.';

/** A computer whose devices open, or fail by this name. */
function computer(failure?: string, outputs = 1) {
  // One spy serves all tracks, so its count adds up over several checks on the same computer.
  const stop = vi.fn();
  const needs = {
    devices: {
      async getUserMedia() {
        // The second argument becomes the error's name, and that is what `checkDevice` goes by.
        if (failure) throw new DOMException('no', failure);
        return { getTracks: () => [{ stop }] } as unknown as MediaStream;
      },
      enumerateDevices: async () => Array.from({ length: outputs }, () => ({ kind: 'audiooutput' }) as MediaDeviceInfo),
    },
    playSound: vi.fn(async () => {}),
    access: { help: () => HELP },
    signal: new AbortController().signal,
  };
  return { ...needs, stop, check: (kind: DeviceKind) => checkDevice(kind, needs) };
}

test('where access was refused, people hear what to do on their system, and have a button where there is something to open', () => {
  const on = (platform?: string) => {
    // No platform means no desktop program, as in a browser.
    const access = deviceAccess(
      platform === undefined ? undefined : { platform, openDeviceSettings: async () => true },
    );
    // Each pair holds the help up to its first full stop or comma, and whether there are settings
    // to open.
    return (['camera', 'microphone'] as const).map((kind) => [
      access.help(kind).split(/[.,]/)[0],
      access.settings(kind) !== null,
    ]);
  };
  expect(on('linux')).toEqual([
    ['Check the camera’s privacy switch and desktop privacy settings', false],
    ['In Sound settings', true],
  ]);
  expect(on('darwin')).toEqual([
    ['In system privacy settings', true],
    ['In system privacy settings', true],
  ]);
  expect(on()).toEqual([
    ['Open the site permissions beside the browser address', false],
    ['Open the site permissions beside the browser address', false],
  ]);
});

test('a device that works is switched off again at once', async () => {
  const { check, stop, playSound } = computer();
  expect((await check('camera')).code).toBe('DEVICE_READY');
  expect((await check('microphone')).code).toBe('DEVICE_READY');
  // Camera and microphone opened one track each.
  expect(stop).toHaveBeenCalledTimes(2);
  expect([(await check('sound')).outcome, playSound.mock.calls.length]).toEqual(['ok', 1]);
});

test('whatever keeps a device from working is told with what to do', async () => {
  // A NotReadableError ends in the branch that warns on the console. The spy keeps the warning out
  // of the test output.
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  expect(await computer('NotAllowedError').check('microphone')).toEqual({
    stage: 'device',
    outcome: 'problem',
    code: 'MEDIA_PERMISSION_BLOCKED',
    happened: 'Quendle was denied access to the microphone.',
    next: HELP,
  });
  expect((await computer('NotFoundError').check('camera')).code).toBe('DEVICE_MISSING');
  expect((await computer('NotReadableError').check('camera')).code).toBe('DEVICE_BUSY');
  // Nothing fails here: the list of devices is empty, so the check ends before a sound is played.
  expect((await computer(undefined, 0).check('sound')).code).toBe('DEVICE_MISSING');
});
