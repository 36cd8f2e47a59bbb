import { toBase64url } from '../../crypto/bytes.ts';
import { encryptNip44 } from '../../crypto/nip44.ts';
import { publicKeyOf } from '../../crypto/nostr-keys.ts';
import type { Attempt } from '../../flow/attempt.ts';
import { eventId, type NostrEvent, signEvent } from '../../nostr/event.ts';
import type { InSlices } from '../../nostr/slices.ts';
import { encryptToDevice } from '../../room/credentials/seal-keys.ts';
import { type EpochKey, KINDS } from '../../session/kit.ts';
import { KeeperRekeyRefusal } from './refusal.ts';

export type BoardRekey = {
  readonly roomId: string;
  readonly authoritySecretKey: Uint8Array;
  /** The epoch that ends. */
  readonly current: EpochKey;
  readonly secret: Uint8Array;
  /** The keys to which the secret is sealed, of people and of devices. */
  readonly recipients: readonly string[];
  readonly removed: readonly string[];
  /** Set when the board ends with this rekey. The secret is then sealed for no one. */
  readonly closed?: boolean;
  /** Whole seconds. */
  readonly at: number;
  /** Another rekey into the epoch, which doesn't open. Devices wait for it until they see one with a lower id. */
  readonly rivalId?: string | undefined;
};

const MOST_TRIES = 10_000;

/** Seals the board's next key to all who stay. With many of them this takes a second, in which the page goes on. */
export async function sealBoardRekey(attempt: Attempt, rekey: BoardRekey, inSlices: InSlices): Promise<NostrEvent> {
  const { roomId, authoritySecretKey, current, secret, recipients, removed, closed, at, rivalId } = rekey;
  const slice = <T>(work: () => T) =>
    attempt.step(
      new Promise<T>((resolve, reject) => {
        inSlices(() => {
          try {
            resolve(work());
          } catch (error) {
            reject(error);
          }
        });
      }),
    );

  const copyText = JSON.stringify({ v: 1, secret: toBase64url(secret) });
  const copies: (readonly [recipient: string, copy: string])[] = [];
  for (const recipient of recipients) {
    copies.push([recipient, await slice(() => encryptToDevice(copyText, authoritySecretKey, recipient))]);
  }

  const epoch = current.epoch + 1;
  const text = JSON.stringify({ v: 1, epoch, removed, ...(closed && { closed }), keys: Object.fromEntries(copies) });
  const pubkey = publicKeyOf(authoritySecretKey);
  const tags = [
    ['d', roomId],
    ['epoch', String(epoch)],
  ];
  for (let tries = 0; tries < MOST_TRIES; tries++) {
    // sealed with another nonce each time, it has another id
    const unsigned = await slice(() => ({
      kind: KINDS.ROOM_REKEY,
      created_at: at,
      tags,
      content: encryptNip44(text, current.key),
    }));
    if (!rivalId || eventId({ pubkey, ...unsigned }) < rivalId) return signEvent(unsigned, authoritySecretKey);
  }
  throw new KeeperRekeyRefusal('lower-candidate', 'no lower id was found for it');
}
