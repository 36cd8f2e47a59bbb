import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, test } from 'vitest';
import { startPerson } from '../testing/person.ts';
import { startRelay } from '../testing/relay.ts';
import { isCopied } from '../testing/second-copy.ts';

let profile: string;
let relay: Awaited<ReturnType<typeof startRelay>>;

beforeEach(async () => {
  profile = await mkdtemp(join(tmpdir(), 'quendle-'));
  relay = await startRelay();
  return async () => {
    await relay.close();
    await rm(profile, { recursive: true, force: true, maxRetries: 5 });
  };
});

const start = () => startPerson({ relay: relay.url, profile });

/** Kills the engine as a power failure does: it writes nothing more. */
async function kill(program: Awaited<ReturnType<typeof start>>): Promise<void> {
  await isCopied(program);
  process.kill((await program.shell.engine()) as number, 'SIGKILL');
  await program.ended;
}

test('an engine that is killed takes neither a new room nor a message that has just left the box', async () => {
  const ada = await start();
  await ada.startsRoom('Ada', 'Boats');
  await ada.sees('Nothing has been said here yet');
  await kill(ada);

  const again = await start();
  await again.clicks('Boats');
  await again.sees('Nothing has been said here yet');
  await relay.close();
  await again.write('The blue one leaks');
  await again.sees('The blue one leaks');
  await kill(again);

  const later = await start();
  await later.clicks('Boats');
  await later.sees('The blue one leaks');
  await later.close();
});

test('when the engine has lost its storage, rooms come back, and a person who has signed out stays signed out', async () => {
  const ada = await start();
  await ada.signsIn('1'.repeat(64));
  await ada.startsRoom('Ada', 'Boats');
  await ada.sees('Nothing has been said here yet');
  await ada.clicks('Close this room');
  await ada.clicksOn('.account-button');
  await ada.clicks('Sign out');
  await ada.sees('Sign in');
  await ada.clicks('New room');
  await ada.fills('Room name (optional)', 'Choir');
  await ada.fills('Your name', 'Ada');
  await ada.evaluate('localStorage.clear()');
  await ada.clicks('Start a room');
  await ada.sees('Nothing has been said here yet');
  await ada.close();

  const again = await start();
  for (const text of ['Choir', 'Boats', 'Sign in']) await again.sees(text);
  await again.close();
});
