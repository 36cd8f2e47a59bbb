import { toBase64url } from '../lib/crypto/bytes.ts';
import { Device, settle, type World } from '../lib/mls/engine/engine-fixture.ts';
import { createNodeKey } from '../testing/box.ts';
import { createMlsBox } from '../testing/mls-box.ts';
import { startTestShell, TEST_ORIGIN } from '../testing/test-shell.ts';
import { buildPage } from './build-page.ts';
import type { PrivateGroupTime, StoredGroup } from './private-group.browser.ts';

/** What a group of so many people costs with each step, beside the MLS library alone. */
export async function timePrivateGroup(people: number, runs: number): Promise<readonly PrivateGroupTime[]> {
  const group = await livedInGroup(people);
  const program = await startTestShell({ pages: await buildPage('private-group.browser.ts') });
  try {
    await program.main.load(`${TEST_ORIGIN}/j/`);
    const given = JSON.stringify(group);
    return await program.evaluate<readonly PrivateGroupTime[]>(`timeGroup(${given}, ${runs})`);
  } finally {
    await program.close();
  }
}

/** As its first member has it after some weeks, with the keys of the last epochs. */
async function livedInGroup(people: number): Promise<StoredGroup> {
  const world: World = { now: 1_767_225_600, box: createMlsBox(createNodeKey(new Uint8Array(32).fill(7))) };
  const [ann, ...others] = Array.from({ length: people }, () => new Device(world)) as [Device, ...Device[]];
  await ann.create();
  await ann.add(...others);
  await settle([ann], world, 1);
  for (let week = 1; week <= 4; week++) {
    await ann.update();
    await settle([ann], world, 1);
  }
  if (!ann.stored) throw new Error('There is no group.');
  const { id, generation, plaintext } = ann.stored;
  return { id, generation: String(generation), snapshot: toBase64url(plaintext) };
}
