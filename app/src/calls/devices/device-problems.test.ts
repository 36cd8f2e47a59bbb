/*
 * Checks the one text that tells of microphone and camera failures: errors go in by name, equal
 * reasons merge into one sentence, and a press silences the text until the next failure.
 */
import { expect, test } from 'vitest';
import { createDeviceProblems } from './device-problems.ts';

/**
 * The message must not speak of permission, because such words count as a refusal before most
 * names are looked at.
 */
const named = (name: string) => Object.assign(new Error('Requested device failed'), { name });

// `NotAllowedError` and `SecurityError` are the same reason, so they share a sentence. Different
// reasons give two, in the order they were added.
test.each([
  ['NotAllowedError', null, 'Microphone blocked. Allow it in your browser settings.'],
  [null, 'NotFoundError', 'No camera was found. Check that it is connected, then try again.'],
  [
    null,
    'NotSupportedError',
    'This browser cannot use a camera on calls. Open this room in another browser, such as Firefox or Chrome.',
  ],
  [null, 'odd', 'Camera could not start. Check your device and browser settings, then try again.'],
  ['NotAllowedError', 'SecurityError', 'Microphone and camera blocked. Allow them in your browser settings.'],
  [
    'NotFoundError',
    'NotFoundError',
    'No microphone or camera was found. Check that they are connected, then try again.',
  ],
  [
    'NotAllowedError',
    'NotReadableError',
    'Microphone blocked. Allow it in your browser settings. Camera could not start. Close other apps using it, then try again.',
  ],
])('one line says what is missing: %s, %s', (mic, camera, text) => {
  const problems = createDeviceProblems();
  if (mic) problems.add('mic', named(mic));
  if (camera) problems.add('camera', named(camera));
  expect(problems.text).toBe(text);
});

test('a member who goes on without a microphone reads of it again when the camera fails as well', () => {
  const problems = createDeviceProblems();
  problems.add('mic', named('NotFoundError'));
  // Forgets only the camera's reason. The microphone's stays unsaid, and returns once the camera
  // fails.
  problems.pressed('camera');
  expect(problems.text).toBeNull();
  problems.add('camera', named('NotFoundError'));
  expect(problems.text).toMatch('No microphone or camera');
  // Now the microphone's reason is gone, so the camera stands alone.
  problems.pressed('mic');
  problems.add('camera', named('NotFoundError'));
  expect(problems.text).toMatch('No camera');
});
