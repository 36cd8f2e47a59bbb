import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, inject, onTestFinished, test } from 'vitest';
import { ORIGIN } from '../lib/config/endpoints.ts';
import { PAIRING_FRAGMENT } from '../lib/home-node/link.ts';
import { startHomeNode } from '../testing/home-node.ts';
import { startPerson } from '../testing/person.ts';
import { traces } from '../testing/traces.ts';

test('an owner pairs their home node by the link that it shows', async () => {
  const node = await startHomeNode();
  onTestFinished(() => node.close());
  const { hash } = new URL(node.link());
  const link = `${ORIGIN}/j/${hash}`;
  const profile = await mkdtemp(join(tmpdir(), 'quendle-node-'));
  onTestFinished(() => rm(profile, { recursive: true, force: true, maxRetries: 5 }));
  const ann = await startPerson({ relay: inject('relay'), extraFlags: [node.flag], link, profile });
  await ann.sees('Sign in to your account to pair a node.');
  await ann.signsIn('02'.repeat(32));

  await ann.clicks('Pair');
  await ann.sees('Pair this account with node.example?');
  await ann.clicks('Pair node');
  await ann.sees('Node paired. Existing rooms keep their current host.');
  await ann.clicks('Check status');
  await ann.sees('Ready · Version 1.0.0 · 0 rooms · 0 devices · Storage usage unknown.');

  node.mood.answer = () => new Response(null, { status: 503 });
  await ann.clicks('Check status');
  await ann.sees('Hosted rooms do not switch to another server.');
  await ann.clicks('Unpair…');
  await ann.clicks('Unpair');
  await ann.sees('Unpaired on this device.');
  expect(await ann.evaluate('location.href')).not.toContain('quendle-node');
  await ann.close();
  const { code } = JSON.parse(Buffer.from(hash.slice(PAIRING_FRAGMENT.length), 'base64url').toString());
  expect(await traces(profile, [hash, code])).toEqual([]);
});
