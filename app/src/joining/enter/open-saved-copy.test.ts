import { expect, test, vi } from 'vitest';
import { newSecretKey } from '../../../../lib/crypto/nostr-keys.ts';
import { nowSeconds } from '../../../../lib/flow/clock.ts';
import { createDeviceCredential } from '../../../../lib/room/credentials/device-credential.ts';
import { localIdentity } from '../../../../lib/room/credentials/local-identity.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import { createMemoryRelay } from '../../../../testing/memory-relay.ts';
import type { Account } from '../../account/account-context.ts';
import { keepPairedCredential } from '../../records/device-records.ts';
import { markRoomJoined } from '../../records/saved-rooms.ts';
import { openWindow } from '../ways-in-fixture.ts';

const HOUR = 60 * 60 * 1000;
const CHOIR = { name: 'Choir', lifetime: null, asks: false };

const accountOf = (secretKey = newSecretKey()) => {
  const signer = localIdentity(secretKey);
  return { pubkey: signer.pubkey, method: 'nsec', signer } as unknown as Account;
};

/** Ann has written in a room, and comes back when her pass has run out and her signer is away. */
async function comeBack() {
  const [clock, relay] = [createFakeClock(), createMemoryRelay()];
  const ann = accountOf();
  const { ways, stage, person } = openWindow({ clock, relay });
  const { account, records } = person;
  await account.resume(ann);
  await ways.start(CHOIR, new AbortController().signal);
  await clock.pass(3000);
  const room = stage.shown;
  const roomId = room?.access?.roomId ?? '';
  await room?.joined?.session.chat.send('Bring the score');
  await clock.pass(1000);
  stage.show(null);
  await clock.pass(1000);
  await account.replace(null);
  await clock.sleep(13 * HOUR);
  return {
    clock,
    account,
    ann,
    records,
    stage,
    async opens() {
      ways.openSaved(roomId);
      await clock.pass(3000);
      return stage.shown?.phase;
    },
  };
}

test('a member who cannot go back in reads what this device has kept, and is in the room once their signer is back', async () => {
  const { clock, account, ann, stage, opens } = await comeBack();
  const phase = await opens();
  if (phase?.at !== 'saved') throw new Error(`The room stands at ${phase?.at}.`);
  expect(phase.chat.messages().map(({ text }) => text)).toEqual(['Bring the score']);
  expect(phase.note).toMatch(/^Showing saved messages\. Last connected .+\. Reconnect before sending to this room\.$/);

  await account.resume(ann);
  await clock.pass(3000);
  expect(stage.shown?.phase.at).toBe('joined');
  expect(stage.shown?.joined?.session.chat.messages().map(({ text }) => text)).toEqual(['Bring the score']);
});

test('another person at this device cannot read the saved copy', async () => {
  vi.spyOn(console, 'error').mockReturnValue();
  const { account, opens } = await comeBack();
  await account.resume(accountOf());
  await account.replace(null);
  expect((await opens())?.at).toBe('door');
});

test('on a phone that a person has added for half a day, they read later what it has kept, and no other account there does', async () => {
  const [clock, relay] = [createFakeClock(), createMemoryRelay()];
  const { ways, stage, person } = openWindow({ clock, relay });
  const { records } = person;
  await ways.start(CHOIR, new AbortController().signal);
  await clock.pass(3000);
  const { access, joined } = stage.shown ?? {};
  const roomId = access?.roomId ?? '';
  await joined?.session.chat.send('Bring the score');
  await clock.pass(1000);
  stage.show(null);

  // her other device has said who she is in this room
  const now = nowSeconds(clock);
  const identity = localIdentity(newSecretKey());
  const terms = { identity, devicePubkey: joined?.session.device ?? '', roomId, expiresAt: now + 12 * 60 * 60, now };
  keepPairedCredential(records, roomId, await createDeviceCredential(terms));
  markRoomJoined(records, roomId, now, identity.pubkey);
  await clock.sleep(13 * HOUR);
  const opens = async () => {
    ways.openSaved(roomId);
    await clock.pass(3000);
    return stage.shown?.phase;
  };
  const phase = await opens();
  expect(phase?.at === 'saved' && phase.chat.messages().map(({ text }) => text)).toEqual(['Bring the score']);
  stage.show(null);
  await person.account.resume(accountOf());
  expect((await opens())?.at).toBe('door');
});
