import { utf8, wipe } from '../../crypto/bytes.ts';
import { conversationKey, decryptNip44 } from '../../crypto/nip44.ts';
import { publicKeyOf } from '../../crypto/nostr-keys.ts';
import type { NostrEvent } from '../../nostr/event.ts';
import type { RekeySource } from '../../room/epochs/rekey-reader.ts';
import { decodeRekeyEventWithSigner, type EpochKey, type StrictRekey } from '../../session/kit.ts';
import { isAhead } from '../encoding/clock-skew.ts';
import { boardSignerKey } from '../keys/signing-keys.ts';
import type { BoardPerson } from '../ports.ts';
import { openRekeyEnvelope } from './winner.ts';

export type OpenRekey = {
  readonly event: NostrEvent;
  readonly boardId: string;
  readonly source: RekeySource;
  /** The epoch that the rekey ends. */
  readonly parent: EpochKey;
  /** This device signs with another key in each, and the rekey may name any of them. */
  readonly heldEpochs: readonly EpochKey[];
  readonly deviceSecretKey: Uint8Array;
  readonly person: Pick<BoardPerson, 'pubkey' | 'signer'>;
  /** Whole seconds. */
  readonly now: number;
  /** Whether the signer may be asked. It may ask the person each time, so it is left alone unless they are at the window. */
  readonly mayAskSigner?: () => boolean;
};

export type OpenedBoardRekey =
  | {
      readonly status: 'opened';
      readonly via: 'device-subkey' | 'person';
      readonly notice: StrictRekey['notice'];
      /** The secret of the next epoch. The caller wipes it. */
      readonly secret: Uint8Array;
    }
  /** The board ends, or it ends for this person, or there is no key in it for them. */
  | { readonly status: 'closed' | 'removed' | 'missing-copy'; readonly notice: StrictRekey['notice'] };

/** The signer may be asked later. */
export class RekeySignerNotAllowedError extends Error {
  override readonly name = 'RekeySignerNotAllowedError';

  constructor() {
    super('The signer may not be asked for the person copy now');
  }
}

const MOST_BYTES = 65_536;

/** Looks what a rekey means for this person, and for the next secret in it. */
export async function openBoardRekey(open: OpenRekey): Promise<OpenedBoardRekey> {
  const { event, boardId, source, parent, heldEpochs, deviceSecretKey, person, now, mayAskSigner } = open;
  if (!isRekeyWithin(event)) throw new Error('Rekey event exceeds its bound');
  const rekey = openRekeyEnvelope(event, source, parent);
  if (!rekey) throw new Error('Invalid rekey envelope');
  if (isAhead(event.created_at, now)) throw new Error('Rekey time is invalid or ahead of the local clock');
  const { notice, sealedKeys } = rekey;
  if (notice.closed) return { status: 'closed', notice };
  if (notice.removed.includes(person.pubkey)) return { status: 'removed', notice };

  for (const epoch of heldEpochs.toSorted((a, b) => b.epoch - a.epoch)) {
    const subKey = boardSignerKey({ boardId, epoch, deviceSecretKey });
    try {
      const pubkey = publicKeyOf(subKey);
      if (!sealedKeys.has(pubkey)) continue;
      const opened = await decodeRekeyEventWithSigner(event, source, parent, { pubkey, nip44: openerOf(subKey) });
      if (!opened?.secret) throw new Error('Malformed addressed device rekey copy');
      return { status: 'opened', via: 'device-subkey', notice, secret: opened.secret };
    } finally {
      wipe(subKey);
    }
  }
  if (!sealedKeys.has(person.pubkey)) return { status: 'missing-copy', notice };
  if (mayAskSigner?.() === false) throw new RekeySignerNotAllowedError();
  const opener = { pubkey: person.pubkey, nip44: person.signer.nip44 };
  const opened = await decodeRekeyEventWithSigner(event, source, parent, opener);
  if (!opened?.secret) throw new Error('Malformed addressed person rekey copy');
  return { status: 'opened', via: 'person', notice, secret: opened.secret };
}

/** Relays need not take more than that. */
export const isRekeyWithin = (event: NostrEvent): boolean => utf8(JSON.stringify(event)).length <= MOST_BYTES;

const openerOf = (secretKey: Uint8Array) => ({
  async decrypt(sender: string, payload: string): Promise<string> {
    const key = conversationKey(secretKey, sender);
    try {
      return decryptNip44(payload, key);
    } catch {
      // damaged, as a text that holds no secret is
      return '';
    } finally {
      wipe(key);
    }
  },
});
