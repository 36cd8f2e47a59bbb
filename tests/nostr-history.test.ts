import { nsecEncode } from 'nostr-tools/nip19';
import { finalizeEvent, generateSecretKey, getPublicKey } from 'nostr-tools/pure';
import { expect, onTestFinished, test } from 'vitest';
import { startBox } from '../testing/box.ts';
import { addsBox, opensHistory } from '../testing/box-owner.ts';
import { keepProfiles } from '../testing/kept-profiles.ts';
import { startOtherMessenger } from '../testing/other-messenger.ts';
import { startPerson } from '../testing/person.ts';
import { startRelay } from '../testing/relay.ts';

const ANN = '11'.repeat(32);
const annSk = Uint8Array.from(Buffer.from(ANN, 'hex'));

const profiles = await keepProfiles();
const { relay } = profiles;

test('a person brings their Nostr history home, finds it without a network and after a restart, and deletes some', async () => {
  const box = await startBox(relay.url, { keeperSk: annSk });
  onTestFinished(box.close);
  const wrote = (content: string, daysAgo: number) => {
    const created_at = Math.floor(Date.now() / 1000) - daysAgo * 86_400;
    const note = finalizeEvent({ kind: 1, created_at, tags: [], content }, annSk);
    relay.publish(note);
    return note;
  };
  const note = wrote('Bring the red kettle', 9);
  wrote('A kettle and twenty cups', 12);
  const ben = await startOtherMessenger(relay.url, generateSecretKey());
  onTestFinished(ben.close);
  await ben.write(getPublicKey(annSk), 'The kettle is on');

  let ann = await profiles.start('ann');
  onTestFinished(() => ann.close());
  await ann.signsIn(ANN);
  await addsBox(ann, box.contactCard());
  await opensHistory(ann);
  await ann.clicks('Bring the next windows home');
  await ann.sees('Bring this recent history home?');
  await ann.clicks('Bring it home');
  await ann.sees('2 completed relay/class requests');

  const finds = async (...texts: readonly string[]) => {
    await ann.fills('Search imported history on this device', 'kettle');
    await ann.presses('Enter');
    for (const text of texts) await ann.sees(text);
  };
  const deletesFirst = async () => {
    await ann.clicks('Delete from this device and box');
    await ann.clicks('Delete locally and from box');
    await ann.sees('Box deletion barrier: recorded; this device: removed.');
  };
  await finds('The kettle is on', 'Bring the red kettle', '3 matching items shown.');
  await deletesFirst();
  await ann.sees('this received NIP-17 outer wrapper is not signed by this account.');
  await deletesFirst();
  await ann.sees(`${relay.url} accepted`);
  const deletions = [...relay.events.values()].filter(({ kind }) => kind === 5).map(({ tags }) => tags);
  expect(deletions).toEqual([
    [
      ['e', note.id],
      ['k', '1'],
    ],
  ]);
  await ann.clicks('Bring the next windows home');
  await ann.clicks('Bring it home');
  await ann.sees('indexed 0 decryptable NIP-17 messages');

  await ann.close();
  ann = await profiles.start('ann');
  await opensHistory(ann);
  const { send } = ann.shell.page();
  await send('Network.enable');
  const noNetwork = { offline: true, latency: 0, downloadThroughput: -1, uploadThroughput: -1 };
  await send('Network.emulateNetworkConditions', noNetwork);
  await finds('A kettle and twenty cups', '1 matching item shown.');
  expect(box.barriers.size).toBe(2);
});

test('the program never chooses another person’s box by itself, and relays hear who reads private messages', async () => {
  const relay = await startRelay({ auth: 'private-messages' });
  onTestFinished(() => relay.close());
  const box = await startBox(relay.url, { keeperSk: generateSecretKey(), stash: getPublicKey(annSk) });
  onTestFinished(box.close);
  const ben = await startOtherMessenger(relay.url, generateSecretKey());
  onTestFinished(ben.close);
  await ben.write(getPublicKey(annSk), 'Under the rose');

  const ann = await startPerson({ relay: relay.url });
  onTestFinished(() => ann.close());
  await ann.signsIn(ANN);
  await addsBox(ann, box.contactCard());
  await opensHistory(ann);
  await ann.sees('Choose a box');
  await ann.evaluate(`(() => {
    const list = document.getElementById('historyRecoveryBox');
    list.value = '${box.node}';
    list.dispatchEvent(new Event('change', { bubbles: true }));
  })()`);
  await ann.clicks('Bring the next windows home');
  await ann.sees('says that you keep your history in this box.');
  await ann.clicks('Bring it home');
  await ann.sees('indexed 1 decryptable NIP-17 message ');

  await ann.clicks('Back');
  await ann.clicks('Sign out');
  await ann.sees('Signed out');
  await ann.signsIn(nsecEncode(generateSecretKey()));
  await opensHistory(ann);
  await ann.fills('Search imported history on this device', 'rose');
  await ann.presses('Enter');
  await ann.sees('imported index: 0 items.');
});
