import { isHexKey } from '../../../../lib/check.ts';
import { signContactCard } from '../../../../lib/contact-cards/contact-card.ts';
import { isDisplayName } from '../../../../lib/contact-cards/display-name.ts';
import { fromHex, toHex, wipe } from '../../../../lib/crypto/bytes.ts';
import { newSecretKey, publicKeyOf } from '../../../../lib/crypto/nostr-keys.ts';
import { type Clock, nowSeconds } from '../../../../lib/flow/clock.ts';
import type { NostrEvent, UnsignedEvent } from '../../../../lib/nostr/event.ts';
import type { PersonStore } from '../../records/stores.ts';

export type OwnCardNeeds = {
  readonly account: string;
  readonly records: PersonStore;
  readonly clock: Clock;
  /** What stands before the "#" of a link. */
  readonly linkBase: string;
  readonly name: string | null;
  readonly relays: readonly string[];
  sign(event: UnsignedEvent): Promise<NostrEvent>;
};

const RENDEZVOUS = 'quendle.rendezvous.v1';
const LIFE_SECONDS = 7 * 24 * 60 * 60;
const MOST_RELAYS = 8;

/** A link that makes whoever opens it a contact of this person's. Rejects with the sentence to show. */
export async function writeMyCard({ account, records, clock, linkBase, ...card }: OwnCardNeeds): Promise<string> {
  // what rooms allow in a name, a card may not
  const name = isDisplayName(card.name) ? card.name : null;
  const ephemeralSecret = newSecretKey();
  const rendezvous = rendezvousSecret(records);
  try {
    const text = await signContactCard(
      {
        p: account,
        rz: publicKeyOf(rendezvous),
        ephemeralSecret,
        name,
        relays: card.relays.slice(0, MOST_RELAYS),
        lifeSeconds: LIFE_SECONDS,
        now: nowSeconds(clock),
      },
      card.sign,
    );
    return `${linkBase}#${text}`;
  } finally {
    wipe(ephemeralSecret);
    wipe(rendezvous);
  }
}

/** The same on each card of this device, so that contacts find the person again. */
function rendezvousSecret(records: PersonStore): Uint8Array {
  const kept = records.get(RENDEZVOUS);
  if (isHexKey(kept)) return fromHex(kept);
  const made = newSecretKey();
  records.set(RENDEZVOUS, toHex(made));
  return made;
}
