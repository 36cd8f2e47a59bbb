import { afterEach, expect, test } from 'vitest';
import { page } from 'vitest/browser';
import { systemClock as clock } from '../../../../lib/flow/clock.ts';
import { createLife } from '../../../../lib/flow/life.ts';
import { deviceInMemory } from '../../records/records-fixture.ts';
import { createCameraEffects } from '../camera/camera-effects.ts';
import { createVoice } from '../microphone/voice.ts';
import { openEffects } from './effects-panel.tsx';

const life = createLife();
afterEach(life.close);

test('people choose how they are seen, also before the camera is on', async () => {
  const store = deviceInMemory();
  const camera = createCameraEffects(life, { store, document });
  const voice = createVoice({ store, clock, renew() {} });
  openEffects(document, life, { camera, voice, clock });
  const press = (name: string) => page.getByRole('button', { name, exact: true }).click();
  const fish = page.getByRole('switch', { name: 'Fish swimming past' });

  await expect.element(page.getByRole('slider', { name: 'Strength' })).toHaveValue('60');
  await press('Backdrop');
  await expect.element(fish).not.toBeInTheDocument();
  await press('Deep blue');
  await fish.click();
  await page.getByRole('button', { name: 'Avatar' }).click();
  expect(camera.choices).toMatchObject({ mode: 'replace', background: 'sea-deep', fish: true, facePrivacy: 'avatar' });
  await expect.element(page.getByRole('button', { name: 'Deep blue' })).toHaveAttribute('aria-pressed', 'true');
});
