import type { Page } from 'playwright';
import { startFiles } from '../testing/files.ts';
import { offerHelp, press, startPeopleApart } from '../testing/people-apart.ts';
import { startPublicRelay } from '../testing/relay.ts';
import { startTurn } from '../testing/turn.ts';

/** Milliseconds from the press of "Join call" to the first picture of somebody who cannot be reached directly. */
export type HelpedCallTime = { readonly helped: number; readonly turn: number };

/** Ann is on the call with her camera on, and Ben joins again and again: first by way of Cem, and then over a relay server. */
export async function timeHelpedCalls(runs: number): Promise<readonly HelpedCallTime[]> {
  const servers = await Promise.all([startPublicRelay(), startFiles(), startTurn()]);
  const [relay, files, turn] = servers;
  const people = await startPeopleApart({ relay: relay.url, files: files.url });
  const { ann, ben, cem } = people;
  try {
    for (const page of [ann, ben]) await useServer(page, turn);
    await people.meet();
    await press(ann, 'Start call');
    await press(ann, 'Camera');
    await press(cem, 'Join call');
    await press(cem, 'Camera');
    await offerHelp(cem);
    const helped: number[] = [];
    for (let run = 0; run < runs; run++) helped.push(await visitCall(ben));
    await cem.close();
    const times: HelpedCallTime[] = [];
    for (const time of helped) times.push({ helped: time, turn: await visitCall(ben) });
    return times;
  } finally {
    await people.close();
    await Promise.all(servers.map((server) => server.close()));
  }
}

async function visitCall(page: Page): Promise<number> {
  await page.getByRole('button', { name: 'Join call', exact: true }).last().waitFor();
  const seen = page.evaluate(async () => {
    const began = await new Promise<number>((done) =>
      addEventListener('click', () => done(Date.now()), { capture: true, once: true }),
    );
    // another element may take the place of the first one
    const isSeen = () =>
      [...document.querySelectorAll('.participant')].some(
        (each) => each.textContent?.includes('Ann') && (each.querySelector('video')?.videoWidth ?? 0) > 0,
      );
    while (!isSeen()) await new Promise(requestAnimationFrame);
    return Date.now() - began;
  });
  await press(page, 'Join call');
  const milliseconds = await seen;
  await page.locator('#leaveCall').click();
  return milliseconds;
}

async function useServer(page: Page, { url, username, credential }: Awaited<ReturnType<typeof startTurn>>) {
  for (const name of ['Settings', 'Calls', 'Relay server']) await page.getByRole('button', { name }).last().click();
  await page.getByLabel('Addresses', { exact: true }).fill(url);
  await page.getByLabel('Username', { exact: true }).fill(username);
  await page.getByLabel('Password', { exact: true }).fill(credential);
  await press(page, 'Save');
  await page.getByText('Saved. Leave and reopen a room to use it.').first().waitFor();
  await page.getByRole('button', { name: 'Chats' }).last().click();
}
