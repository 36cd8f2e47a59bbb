import type { Page } from 'playwright';
import { inject, onTestFinished, test } from 'vitest';
import { offerHelp, press, startPeopleApart } from '../testing/people-apart.ts';

const seesCameraOf = (page: Page, name: string) =>
  page.locator('.participant', { hasText: name }).locator('video').first().waitFor();

test('Cem passes on the call between Ann and Ben, who cannot reach each other', async () => {
  const { ann, ben, cem, meet, close } = await startPeopleApart({ relay: inject('relay'), files: inject('files') });
  onTestFinished(close);
  await meet();
  await press(ann, 'Start call');
  for (const page of [ben, cem]) await press(page, 'Join call');
  for (const page of [ann, ben, cem]) await press(page, 'Camera');
  for (const name of ['Ann', 'Ben']) await seesCameraOf(cem, name);

  await offerHelp(cem);
  await seesCameraOf(ann, 'Ben');
  await seesCameraOf(ben, 'Ann');
  await cem.getByText(/^Helping 1 of 3: (Ann and Ben|Ben and Ann)\./).waitFor();
});
