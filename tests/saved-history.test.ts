import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startPerson } from '../testing/person.ts';
import { startPublicRelay } from '../testing/relay.ts';

test('a member reads a room’s messages again without any connection', async () => {
  const profile = await mkdtemp(join(tmpdir(), 'quendle-'));
  const relay = await startPublicRelay();
  try {
    const ann = await startPerson({ relay: relay.url });
    const ada = await startPerson({ relay: relay.url, profile });
    await ada.startsRoom('Ada', 'Boats');
    await ann.joins(await ada.invites(), 'Ann');
    await ann.write('The blue one leaks');
    await ada.sees('The blue one leaks');
    await ada.write('Then we take the red one');
    await ann.sees('Then we take the red one');
    await Promise.all([ada.close(), ann.close()]);
    await relay.close();

    const later = await startPerson({ relay: relay.url, profile });
    await later.clicks('Boats');
    await later.sees('The blue one leaks');
    await later.sees('Then we take the red one');
    await later.write('Anybody there?');
    await later.sees('Anybody there?');
    await expect.poll(later.screen).toContain('Connecting to the room’s relays…');
    await later.close();
  } finally {
    await rm(profile, { recursive: true, force: true, maxRetries: 5 });
  }
});

test('a member whose device cannot save messages is told, and goes on', async () => {
  const relay = await startPublicRelay();
  const ada = await startPerson({ relay: relay.url });
  await ada.evaluate(`{
    const { open } = IDBFactory.prototype;
    IDBFactory.prototype.open = function (name, version) {
      if (name.includes('archive')) throw new DOMException('The disk is full', 'QuotaExceededError');
      return open.call(this, name, version);
    };
  }`);
  await ada.startsRoom('Ada', 'Boats');
  await ada.write('The blue one leaks');
  await ada.sees('The blue one leaks');
  await ada.sees('This device cannot save what is said in your rooms.');
  await ada.close();
  await relay.close();
});
