import { buildDeliveryReceipt } from '../chat/delivery-receipt.ts';
import { sealChatMessage } from '../chat/envelope.ts';
import { randomBytes, toHex } from '../crypto/bytes.ts';
import { newSecretKey } from '../crypto/nostr-keys.ts';
import { nowSeconds } from '../flow/clock.ts';
import { tagValue } from '../nostr/event.ts';
import { requestRoomEpoch } from '../room/epochs/epoch-asker.ts';
import { createMember } from '../room/epochs/epochs-fixture.ts';
import { requestMemberEpochs } from '../room/epochs/member-epoch-asker.ts';
import { hostMemberEpochs } from '../room/epochs/member-epoch-host.ts';
import { decodeRekeyEvent } from '../room/epochs/rekey-reader.ts';
import { KINDS } from '../room/kinds.ts';
import { deriveEpoch, type EpochKey } from '../room/room-keys.ts';
import type { RosterEntry } from '../room/wire/roster-entry.ts';
import { sealRosterEntry } from '../room/wire/roster-event.ts';
import { authority, roomId, secret, type World } from './session-fixture.ts';
import type { KeptEpoch } from './session-options.ts';

const HOUR = 60 * 60;

export type Intruder = Awaited<ReturnType<typeof createIntruder>>;

/** The room's first key, which every holder of its link has. */
export const firstKeys = (): EpochKey[] => [deriveEpoch({ epoch: 0, secret })];

/** The program of a removed member answers each question for keys with those that it has, before any other device does. */
export function answerAll({ clock, relay }: World, { epoch, secret, past }: KeptEpoch): void {
  const [{ key: roomKey }] = firstKeys() as [EpochKey];
  const rekeys = relay.events.filter(({ kind }) => kind === KINDS.ROOM_REKEY);
  hostMemberEpochs({
    transport: relay.connect(),
    clock,
    random: () => 0,
    jitterMs: 0,
    roomId,
    roomKey,
    authority,
    deviceSk: newSecretKey(),
    current: () => ({ epoch, secret }),
    secretAt: (each) => past.find((left) => left.epoch === each)?.secret,
    rekeyAt: (each) => rekeys.find((rekey) => tagValue(rekey, 'epoch') === `${each}`),
    closed: () => false,
    removed: () => new Set(),
    known: () => true,
    credentialFor: () => null,
  });
}

/**
 * One of the names of a person whose program does not stop when they are removed. It starts with the newest of their keys, and
 * adds those that it gets.
 */
export async function createIntruder({ clock, relay }: World, keys = firstKeys()) {
  const { participant, device, seal, credential } = await createMember(nowSeconds(clock) - HOUR);
  const deviceSk = device.secretKey;
  const sealSks = [seal.secretKey];
  const transport = relay.connect();
  const speaker = { participant, device: device.pubkey, credential };
  const newest = () => keys.reduce((last, each) => (each.epoch > last.epoch ? each : last));

  function add(epoch: number, secret: Uint8Array | null | undefined): void {
    const key = secret && deriveEpoch({ epoch, secret });
    if (key && !keys.some(({ id }) => id === key.id)) keys.push(key);
  }

  return {
    pubkey: participant,
    async writes(text: string, sentAt = nowSeconds(clock)): Promise<void> {
      const message = { ...speaker, id: toHex(randomBytes(16)), text, sentAt, sentAtMs: sentAt * 1000 };
      await transport.publish(sealChatMessage(message, { stream: newest(), deviceSk }));
    },
    async confirms(messageId: string): Promise<void> {
      const receipt = { roomId, stream: newest(), deviceSk, credential, createdAt: nowSeconds(clock) };
      await transport.publish(buildDeliveryReceipt([messageId], receipt));
    },
    async appears(more: Partial<RosterEntry> = {}): Promise<void> {
      const entry = { ...speaker, updatedAt: nowSeconds(clock), tracks: [], claims: new Map(), ...more };
      await transport.publish(sealRosterEntry(entry, { epoch: newest(), deviceSk }));
    },
    /** Opens the copies of new keys that were made for this name. */
    follows(): void {
      const source = { roomId, authority, verify: () => true };
      for (const event of relay.events.filter(({ kind }) => kind === KINDS.ROOM_REKEY)) {
        for (const key of [...keys]) {
          const rekey = decodeRekeyEvent(event, source, key, deviceSk, sealSks);
          if (rekey) add(rekey.epoch, rekey.secret);
        }
      }
    },
    /** Returns whether any device handed out a key. This takes half a minute. */
    async asks(): Promise<boolean> {
      const [{ key: roomKey }] = firstKeys() as [EpochKey];
      const asker = { transport, clock, roomId, authority, credential, roomKey, deviceSk, sealSks: () => sealSks };
      const members = requestMemberEpochs({ ...asker, current: newest, removed: () => [], seen: () => [] });
      try {
        const { epoch, secret, passed } = await requestRoomEpoch({ ...asker, members });
        for (const each of [...passed, { epoch, secret }]) add(each.epoch, each.secret);
        return true;
      } catch {
        return false;
      }
    },
  };
}
