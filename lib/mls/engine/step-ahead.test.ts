import { ratchetUntil } from 'ts-mls/secretTree.js';
import { expect, test } from 'vitest';
import { nextTask } from '../../nostr/slices.ts';
import { CONFIG } from './mls.ts';
import { stepAhead } from './step-ahead.ts';
import { suite } from './welcome-fixture.ts';

const { keyRetentionConfig } = CONFIG;
const chain = (byte: number) => ({ secret: new Uint8Array(32).fill(byte), generation: 9, unusedGenerations: {} });

test('a device goes thousands of keys ahead to where the library would, and lets the page draw on the way', async () => {
  const old = { ...chain(1), unusedGenerations: { 4: new Uint8Array(32) } };
  const others = { handshake: chain(2), application: chain(3) };
  const tree = [others, others, { handshake: old, application: chain(4) }];
  let hasDrawn = false;
  nextTask(() => {
    hasDrawn = true;
  });
  const ahead = await stepAhead(tree, { leafIndex: 1, generation: 2009 }, 'handshake', keyRetentionConfig);
  expect(hasDrawn).toBe(true);
  const [handshake] = await ratchetUntil(old, 2009, keyRetentionConfig, suite.kdf);
  expect(ahead).toEqual([others, others, { handshake, application: chain(4) }]);
  expect(await stepAhead(tree, { leafIndex: 1, generation: 2 ** 31 }, 'handshake', keyRetentionConfig)).toBe(tree);
});
