import { generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import { expect, onTestFinished, test } from 'vitest';
import { addBrowserExtension } from '../testing/browser-extension.ts';
import { startOtherMessenger } from '../testing/other-messenger.ts';
import { startPerson } from '../testing/person.ts';
import { startPublicRelay } from '../testing/relay.ts';

/** Messages that only a browser extension opens: the program's own window has none, other browsers do. */

test('a person with a browser extension finds messages that never came to their inbox, old ones too, and answers', async () => {
  const relay = await startPublicRelay();
  onTestFinished(() => relay.close());
  const key = generateSecretKey();
  const friend = await startOtherMessenger(relay.url, generateSecretKey());
  onTestFinished(() => friend.close());
  await friend.write(getPublicKey(key), 'Are you there?');
  await friend.writeInTheOldWay(getPublicKey(key), 'I have written in the old way');

  const ada = await startPerson({ relay: relay.url });
  onTestFinished(() => ada.close());
  await ada.sees('Welcome to Quendle');
  await addBrowserExtension(ada, key);
  for (const name of ['Sign in', 'Browser extension']) await ada.clicks(name);
  await ada.sees('Signed in.');
  for (const name of ['Settings', 'Account', 'Legacy messages…', 'Load legacy messages']) await ada.clicks(name);
  await ada.clicks('Open message');
  await ada.sees('I have written in the old way');
  for (const name of ['Close', 'Nostr messages…', 'Load account messages']) await ada.clicks(name);
  await ada.clicks('Open message');
  await ada.sees('Are you there?');
  await ada.clicks('Reply on Nostr');
  await ada.sees('Message request');
  await expect.poll(ada.screen).toContain('Are you there?');
});
