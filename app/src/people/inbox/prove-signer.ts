import { wipe } from '../../../../lib/crypto/bytes.ts';
import { conversationKey, encryptNip44 } from '../../../../lib/crypto/nip44.ts';
import { newSecretKey, publicKeyOf } from '../../../../lib/crypto/nostr-keys.ts';
import type { InboxSigner } from './inbox-signer.ts';

/** Some signers show it. */
const TEXT = JSON.stringify({ content: 'Can this signer open messages?' });

/** Has the signer open what is sealed for the account just now. Rejects when it cannot: then it proves nothing about other copies. */
export async function proveSigner({ decrypt }: Pick<InboxSigner, 'decrypt'>, account: string): Promise<void> {
  const onceKey = newSecretKey();
  const shared = conversationKey(onceKey, account);
  const [author, payload] = [publicKeyOf(onceKey), encryptNip44(TEXT, shared)];
  wipe(onceKey);
  wipe(shared);
  if ((await decrypt(author, payload)) !== TEXT) throw new Error('The signer opened something else than it was given.');
}
