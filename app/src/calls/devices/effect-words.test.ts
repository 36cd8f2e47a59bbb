/*
 * Checks what a person reads about their own camera picture, and how their choices are kept. The
 * wording tests vary one failing report and compare all texts at once; the last test takes choices
 * through a store in memory and back.
 */
import { expect, test } from 'vitest';
import { deviceInMemory } from '../../records/records-fixture.ts';
import type { CameraReport } from '../camera/camera-orders.ts';
import { savedEffects, saveEffects } from './effect-choices.ts';
import { effectStatus, hiddenNotice } from './effect-words.ts';

/**
 * These are both the choices in each report and what an empty store must give, so a changed
 * default shows up in the last test.
 */
const DEFAULTS = {
  mode: 'blur',
  strength: 0.6,
  background: 'slate',
  fish: false,
  framing: true,
  facePrivacy: 'off',
} as const;
/**
 * Starts from the worst case, a failed model with everything blurred, so each row names only what
 * differs. The mode has its own argument because `choices` among the changes replaces the whole
 * object.
 */
const report = (changes: Partial<CameraReport>, mode: CameraReport['choices']['mode'] = 'blur'): CameraReport => ({
  number: 1,
  choices: { ...DEFAULTS, mode },
  status: 'degraded',
  error: null,
  path: 'blur-all',
  blurPath: 'filter',
  untrustworthy: true,
  stats: { frames: { passthrough: 0, composite: 0, cover: 0, 'blur-all': 1 }, fps: 30, frameCostMs: 5 },
  ...changes,
});

test('a member whose camera effect does not work reads what others see', () => {
  // The last three give null for different reasons: the person is cut out as wished, the picture
  // can be relied on, or an avatar was chosen and being hidden is intended.
  const notices = [
    report({}),
    report({ path: 'cover' }, 'replace'),
    report({ blurPath: 'solid' }),
    report({ path: 'composite' }),
    report({ untrustworthy: false }),
    report({ choices: { ...DEFAULTS, facePrivacy: 'avatar' } }),
  ].map(hiddenNotice);
  expect(notices).toEqual([
    'Others see a full blur, not you. Background cut-outs are unavailable.',
    'Others see only your backdrop, not you. Background cut-outs are unavailable.',
    'Others see a plain cover, not you. This browser cannot blur the camera picture.',
    null,
    null,
    null,
  ]);
});

test('the panel says what becomes of the room behind the person', () => {
  // Rows that name no status are degraded. With a null error the text falls back to the model that
  // would not load. In the last row face privacy is looked at before the mode, so even `off`
  // brings no warning; the null result reads as undefined through `?.`.
  const texts = [
    report({}, 'off'),
    report({ status: 'loading' }),
    report({ status: 'loading', blurPath: 'solid' }),
    report({ status: 'loading' }, 'replace'),
    report({ status: 'ready' }),
    report({ error: 'Unknown camera runtime' }),
    report({ blurPath: 'solid' }),
    report({ choices: { ...DEFAULTS, mode: 'off', facePrivacy: 'mask' } }),
  ].map((each) => effectStatus(each)?.text);
  expect(texts).toEqual([
    'The room behind you is going out as it is.',
    'Loading the background model. Everything is blurred until it arrives.',
    'Loading the background model. The picture is covered until it arrives.',
    'Loading the background model. Your backdrop is covering the frame until it arrives.',
    'Running.',
    'Background effects have stopped working: Unknown camera runtime. Your camera is not being shown - only your backdrop or a full blur is, while it keeps retrying.',
    'Background effects have stopped working: the model would not load. Your camera is not being shown - only your backdrop or a plain cover is, while it keeps retrying.',
    undefined,
  ]);
});

test('choices stay on this device, and what cannot be read hides the room', () => {
  // Each value differs from its default, so one that was not stored would be noticed.
  const chosen = { mode: 'replace', strength: 0.25, background: 'sea-deep', fish: true, framing: false } as const;
  const store = deviceInMemory();
  expect(savedEffects(store)).toEqual(DEFAULTS);
  saveEffects(store, chosen);
  // A partial save writes only the names it is given and leaves the earlier five alone.
  saveEffects(store, { facePrivacy: 'avatar' });
  expect(savedEffects(store)).toEqual({ ...chosen, facePrivacy: 'avatar' });
  // Nothing matches `x`: the modes and the background fall back to their first, the strength to
  // 0.6. `fish` is on only for `true` and `framing` off only for `false`, so they end as false and
  // true.
  for (const name of store.keys()) store.set(name, 'x');
  expect(savedEffects(store)).toEqual(DEFAULTS);
});
