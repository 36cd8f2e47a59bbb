import { expect, test } from 'vitest';
import { runAttempt } from '../../flow/attempt.ts';
import { epochKeys, rekeyAfter } from '../epochs/rekey-fixture.ts';
import { buildKeeperRekey } from './intent.ts';
import { B, createKeeperDevice } from './keeper-fixture.ts';
import { publishKeeperRekey } from './publish.ts';

test('a key that no device can open is followed by one with a lower id', async () => {
  const { open, relay, rows } = await createKeeperDevice();
  const { needs, run } = await open();
  const first = await run(
    runAttempt(needs.person, (attempt) => buildKeeperRekey(attempt, needs, { kind: 'replace-link' })),
  );
  // made after a key that was lost in a race
  const rival = rekeyAfter({ ...epochKeys(0), key: new Uint8Array(32) }, first && { below: first.rekey });
  relay(B).held.set(rival.id, rival);
  expect(await run(publishKeeperRekey(needs))).toEqual({ status: 'adopted', epoch: 1 });
  const winnerId = (await rows((all) => all.get('epochs', 1)))?.winnerId ?? '';
  expect(winnerId < rival.id).toBe(true);
});
