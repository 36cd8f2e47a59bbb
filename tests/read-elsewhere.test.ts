import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { KINDS } from '../lib/room/kinds.ts';
import { startPerson } from '../testing/person.ts';
import { startPublicRelay } from '../testing/relay.ts';

test('messages that a member has read on one computer count as read on the other, but for late ones', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'quendle-reading-'));
  /** The event that does not get through, while there is one. */
  let stuck: string | null = null;
  let isLineBad = false;
  const relay = await startPublicRelay({
    refuse([type, event]) {
      if (type !== 'EVENT' || event.kind !== KINDS.CHAT || !isLineBad) return undefined;
      stuck ??= event.id;
      return event.id === stuck ? null : undefined;
    },
  });
  onTestFinished(async () => {
    await relay.close();
    await rm(folder, { recursive: true, force: true, maxRetries: 5 });
  });
  const start = async (name: string) => {
    const person = await startPerson({ relay: relay.url, profile: join(folder, name) });
    return {
      ...person,
      hasTitle: (title: string) => expect.poll(() => person.evaluate('document.title')).toBe(title),
    };
  };
  const [desk, laptop, ben] = (await Promise.all(['desk', 'laptop', 'ben'].map(start))) as [
    Awaited<ReturnType<typeof start>>,
    Awaited<ReturnType<typeof start>>,
    Awaited<ReturnType<typeof start>>,
  ];
  await desk.signsIn('4'.repeat(64));
  await desk.startsRoom('Ada', 'Choir');
  await ben.joins(await desk.invites(), 'Ben');
  await desk.sees('2 here');
  await desk.clicks('Close this room');
  await laptop.signsIn('4'.repeat(64));
  await laptop.sees('Choir');

  for (let count = 1; count <= 10; count++) await ben.write(`Song ${count}`);
  await Promise.all([desk, laptop].map(({ hasTitle }) => hasTitle('(10) Quendle')));
  await desk.clicks('Choir');
  await Promise.all([desk, laptop].map(({ hasTitle }) => hasTitle('Quendle')));

  isLineBad = true;
  await ben.write('I am on the train');
  await expect.poll(() => stuck).not.toBeNull();
  await new Promise((resolve) => setTimeout(resolve, 1500));
  await ben.write('I am here');
  await desk.sees('I am here');
  await new Promise((resolve) => setTimeout(resolve, 1500));
  await desk.clicks('Close this room');
  await laptop.hasTitle('Quendle');
  isLineBad = false;
  await Promise.all([desk, laptop].map(({ hasTitle }) => hasTitle('(1) Quendle')));
  await desk.clicks('Choir');
  await desk.sees('I am on the train');
  await Promise.all([desk, laptop].map(({ hasTitle }) => hasTitle('Quendle')));
  await Promise.all([desk, laptop, ben].map((person) => person.close()));
});
