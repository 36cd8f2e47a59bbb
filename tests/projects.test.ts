import { npubEncode } from 'nostr-tools/nip19';
import { getPublicKey } from 'nostr-tools/pure';
import { expect, onTestFinished, test } from 'vitest';
import { keepProfiles } from '../testing/kept-profiles.ts';

/** People share a set of rooms. */

const [ANN, BEN] = ['11', '22'].map((digits) => digits.repeat(32)) as [string, string];
const BENS_NPUB = npubEncode(getPublicKey(Buffer.from(BEN, 'hex')));

// widespread relays give private wraps only to a reader who has said who they are
const profiles = await keepProfiles({ auth: 'private-messages' });

async function start(name: string) {
  const person = await profiles.start(name);
  onTestFinished(() => person.close());
  return {
    ...person,
    async opensProjects(item: string) {
      await person.clicks('New room or invite link');
      await person.clicks(item);
    },
    /** Takes it into the project, or out of it. */
    chooses: (name: string) =>
      person.evaluate(
        `[...document.querySelectorAll('.pill')].find(({ innerText }) => innerText.includes('${name}')).control.click()`,
      ),
    rooms: () => person.evaluate<string>(`document.querySelector('#rooms').innerText`),
  };
}

test('the rooms of a project stand in each member’s list, until they are taken out', async () => {
  let [ann, ben] = await Promise.all([start('ann'), start('ben')]);
  await Promise.all([ann.signsIn(ANN), ben.signsIn(BEN)]);
  await ann.startsRoom('Ann', 'Beds');
  await ann.sees('Beds');

  await ann.opensProjects('New project…');
  await ann.fills('Name', 'Garden');
  await ann.clicks('Somebody else…');
  await ann.fills('Their Nostr public key', BENS_NPUB);
  await ann.clicks('Add');
  await ann.chooses('Beds');
  await ann.clicks('Create and share project');
  await ann.sees('Your project · 2 people · 1 room');

  const mark = () => ben.evaluate(`document.querySelector('#newMenuPlace > button').innerText`);
  await expect.poll(mark).toBe('1');
  await ben.opensProjects('Projects · 1 invitation');
  await ben.clicks('Review and join');
  await ben.clicks('Join project');
  await ben.clicks('Close');
  await expect.poll(mark).toBe('');
  await expect.poll(ben.rooms).toContain('Beds');

  // also without a question to the person
  await ben.close();
  ben = await start('ben');
  await expect.poll(ben.rooms).toContain('Beds');
  await ben.opensProjects('New project…');
  await ben.fills('Name', 'Shed');
  await ben.clicks('Create and share project');
  await ben.sees('Your signer is away. Open or unlock it, or choose “Sign in again” in the account menu');
  for (const name of ['Cancel', 'Close']) await ben.clicks(name);
  await ben.clicksOn('.account-button');
  for (const name of ['Sign in again', 'Paste private key']) await ben.clicks(name);
  await ben.fills('nsec, ncryptsec or hex key', BEN);
  await ben.clicks('Sign in');

  await ann.clicks('More for Garden');
  await ann.clicks('Edit project');
  await ann.chooses(BENS_NPUB.slice(0, 10));
  await ann.clicks('Save shared project');
  await ann.sees('Your project · 1 person · 1 room');
  await expect.poll(ben.rooms).not.toContain('Beds');
});
