import { nsecEncode } from 'nostr-tools/nip19';
import { generateSecretKey } from 'nostr-tools/pure';
import { expect, inject, test } from 'vitest';
import { startPerson } from '../testing/person.ts';

test('a guest who signs in later is one person on their own device, with all their messages on their own side', async () => {
  const ada = await startPerson({ relay: inject('relay') });
  await ada.startsRoom('Ada', 'Saturday workshop');
  await ada.write('Who brings the tea?');
  await ada.sees('Who brings the tea?');

  await ada.clicks('Sign in');
  await ada.clicks('Close and sign in');
  await ada.clicks('Paste private key');
  await ada.fills('nsec, ncryptsec or hex key', nsecEncode(generateSecretKey()));
  await ada.clicks('Sign in');
  await ada.sees('You were here as a guest. Others will see you as somebody new.');
  // she could be another person than the guest, so the door shows the name
  await ada.clicks('Continue with your Nostr account');
  await ada.write('I do');
  await ada.sees('I do');
  const sides = `[...document.querySelectorAll('#chatLog .msg')].map((row) => row.matches('.mine'))`;
  await expect.poll(() => ada.evaluate(sides)).toEqual([true, true]);
  // what was on its way as the room closed does not stand there twice
  await expect.poll(() => ada.evaluate(`document.getElementById('outbox').innerText`)).toBe('');

  await ada.clicks('Room info');
  const people = `[...document.querySelectorAll('#roomDetails li .row-title')].map((row) => row.textContent)`;
  await expect.poll(() => ada.evaluate(people)).toEqual(['Ada']);
  await ada.close();
});
