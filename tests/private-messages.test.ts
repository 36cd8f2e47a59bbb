import { npubEncode } from 'nostr-tools/nip19';
import { expect, onTestFinished, test } from 'vitest';
import { keepProfiles } from '../testing/kept-profiles.ts';
import { startOtherMessenger } from '../testing/other-messenger.ts';
import { startRelay } from '../testing/relay.ts';
import { RemoteSigner } from '../testing/remote-signer.ts';

/** People write to each other outside rooms, from this program and from others. */

const [ANN, BEN, CEM] = ['11', '22', '33'].map((digits) => digits.repeat(32)) as [string, string, string];
const GIFT_WRAP = 1059;

const profiles = await keepProfiles();
const { relay } = profiles;

async function start(name: string) {
  const person = await profiles.start(name);
  onTestFinished(() => person.close());
  return {
    ...person,
    async finds(pubkey: string) {
      await person.clicks('People');
      await person.fills('Find a person', npubEncode(pubkey));
      await person.presses('Enter');
    },
    async writesTo(text: string) {
      await person.types(text);
      await person.presses('Enter');
    },
  };
}

async function startOther(key: string, ...inbox: readonly string[]) {
  const other = await startOtherMessenger(relay.url, Uint8Array.from(Buffer.from(key, 'hex')));
  onTestFinished(other.close);
  if (inbox.length > 0) await other.publishInbox(...inbox);
  return other;
}

test('Ann writes with Ben, and with Cem who has another application; all messages are there after a restart', async () => {
  const [annsKey, bensKey] = await Promise.all([startOther(ANN), startOther(BEN, relay.url)]);
  const cem = await startOther(CEM, relay.url);
  let [ann, ben] = await Promise.all([start('ann'), start('ben')]);
  await Promise.all([ann.signsIn(ANN), ben.signsIn(BEN)]);

  await ann.clicks('People');
  await ann.clicks('Set up');
  await ann.clicks('Save');
  await ann.sees('Your Nostr inbox relays were published.');
  await ann.clicks('Close');
  await ann.finds(bensKey.pubkey);
  await ann.writesTo('Are you there?');
  await ann.sees('Sent to their inbox relay');
  await ben.finds(annsKey.pubkey);
  await ben.sees('Are you there?');
  await ben.writesTo('I am');
  await ann.sees('I am');

  await cem.write(annsKey.pubkey, 'Hello from elsewhere');
  await ann.finds(cem.pubkey);
  await ann.sees('Hello from elsewhere');
  await ann.writesTo('Hello to elsewhere');
  await expect.poll(cem.messages).toEqual([{ from: annsKey.pubkey, text: 'Hello to elsewhere' }]);

  await ann.close();
  ann = await start('ann');
  await ann.finds(bensKey.pubkey);
  for (const text of ['Are you there?', 'I am']) await ann.sees(text);
});

test('a message goes on its way whatever is on screen, and one that waits for a phone is there after a restart', async () => {
  const silent = await startRelay({ answer() {} });
  onTestFinished(silent.close);
  const ben = await startOther(BEN, silent.url, relay.url);
  const { pubkey: annsPubkey } = await startOther(ANN, relay.url);
  let isAsleep = false;
  const signer = await new RemoteSigner({
    relays: [relay.url],
    personKey: ANN,
    async play({ method }) {
      if (method === 'nip44_encrypt') await new Promise((resolve) => setTimeout(resolve, 1000));
      return isAsleep ? null : undefined;
    },
  }).start();
  onTestFinished(() => signer.close());
  const copies = (pubkey: string) =>
    [...relay.events.values()].filter(({ kind, tags }) => kind === GIFT_WRAP && tags[0]?.[1] === pubkey).length;
  const before = copies(annsPubkey);

  let ann = await start('ann with a phone');
  for (const name of ['Sign in', 'Connect a Nostr signer']) await ann.clicks(name);
  await ann.sees('Waiting for signer approval...');
  await signer.scan(await ann.evaluate<string>(`document.getElementById('obrin-login-nc-uri').value`));
  await ann.sees('Signed in.');
  await ann.finds(ben.pubkey);
  await ann.writesTo('One');
  await ann.clicks('Settings');
  const read = async () =>
    (await ben.messages()).flatMap(({ from, text }) => (from === annsPubkey ? [text] : [])).sort();
  await expect.poll(read).toContain('One');
  await expect.poll(() => copies(annsPubkey)).toBe(before + 1);

  await ann.clicks('People');
  await ann.fills(`Message ${shortOf(ben.pubkey)} on Nostr`, 'Two');
  await ann.presses('Enter');
  await expect.poll(read).toContain('Two');
  expect((await read()).filter((text) => text === 'One')).toHaveLength(1);

  isAsleep = true;
  await ann.writesTo('Three');
  await ann.sees('Waiting for your signer to encrypt the recipient’s copy.');
  await ann.close();
  ann = await start('ann with a phone');
  await ann.finds(ben.pubkey);
  await expect.poll(() => ann.evaluate<string>(`document.getElementById('peopleThreadInput')?.value`)).toBe('Three');
});

const shortOf = (pubkey: string) => npubEncode(pubkey).replace(/^(.{10}).*(.{4})$/, '$1…$2');

test('a person who has just signed in can invite another to a private chat from People', async () => {
  const ben = await startOther(BEN, relay.url);
  const ann = await start('ann who invites');
  await ann.signsIn(ANN);
  await ann.finds(ben.pubkey);
  await ann.clicks('Invite to Quendle');
  await ann.sees('A private chat');
});
