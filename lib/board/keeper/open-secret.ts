import { wipe } from '../../crypto/bytes.ts';
import { conversationKey, decryptNip44 } from '../../crypto/nip44.ts';
import { publicKeyOf } from '../../crypto/nostr-keys.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import { openBody, readSecret } from '../../room/epochs/epoch-fields.ts';
import type { EpochKey } from '../../session/kit.ts';
import { openRekeyEnvelope } from '../epochs/winner.ts';
import { KeeperRekeyRefusal } from './refusal.ts';

/**
 * Opens the key to which a rekey of the board led. The keeper has sealed all its copies and can open each of them, so the secret need not
 * be kept. The caller wipes it.
 */
export function openKeeperRekeySecret(
  rekey: NostrEvent,
  parent: EpochKey,
  roomId: string,
  authoritySecretKey: Uint8Array,
): Uint8Array {
  const envelope = openRekeyEnvelope(rekey, { roomId, authority: publicKeyOf(authoritySecretKey) }, parent);
  const [copy] = envelope?.sealedKeys ?? [];
  if (!copy) {
    throw new KeeperRekeyRefusal('evidence-invalid', 'the stored rekey does not open with the epoch before it');
  }
  const [recipient, sealed] = copy;
  const key = conversationKey(authoritySecretKey, recipient);
  const secret = readSecret(openBody(() => decryptNip44(sealed, key))?.secret);
  wipe(key);
  if (!secret) throw new KeeperRekeyRefusal('evidence-invalid', 'the stored rekey has no readable copy');
  return secret;
}
