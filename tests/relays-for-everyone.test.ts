import { expect, test } from 'vitest';
import { startPerson } from '../testing/person.ts';
import { startPublicRelay } from '../testing/relay.ts';

test('members still hear each other when the room’s first relay is gone and its owner had added another', async () => {
  const [first, second] = await Promise.all([startPublicRelay(), startPublicRelay()]);
  const [ada, bob] = await Promise.all([startPerson({ relay: first.url }), startPerson({ relay: first.url })]);
  await ada.startsRoom('Ada', 'Choir');
  await bob.joins(await ada.invites(), 'Bob');
  await ada.sees('2 here');

  for (const name of ['Settings', 'Nostr relays']) await ada.clicks(name);
  await ada.evaluate(`(() => {
    const scope = document.getElementById('relayScope');
    scope.value = [...scope.options].find(({ text }) => text === 'This room').value;
    scope.dispatchEvent(new Event('change', { bubbles: true }));
  })()`);
  await ada.fills('Add a relay', second.url);
  await ada.clicks('Add relay');
  await ada.clicks('Apply changes');
  await ada.clicks('Use these relays for everyone in this room');
  await ada.clicks('Use for everyone');
  await ada.sees('Everyone in this room will add these relays');
  await bob.sees(`This room now also uses ${second.url}`);
  await ada.clicks('Close');
  await ada.clicks('Chats');

  await first.close();
  await bob.evaluate('void setTimeout(() => location.reload(), (isBefore = true))');
  await expect.poll(() => bob.evaluate('typeof isBefore').catch(String)).toBe('undefined');
  await ada.write('Still there?');
  await bob.sees('Still there?');
  await expect.poll(bob.screen).not.toContain('This room now also uses');
  await Promise.all([ada.close(), bob.close(), second.close()]);
});
