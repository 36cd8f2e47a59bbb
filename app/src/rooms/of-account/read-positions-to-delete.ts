import { tidyUpDeletion } from '../../../../lib/deletion/deletion-request.ts';
import { type NostrEvent, tagValue } from '../../../../lib/nostr/event.ts';
import { signAsAccount } from '../../../../lib/nostr/sign-exactly.ts';
import type { RoomKeys } from '../../../../lib/room/room-keys.ts';
import type { Signer } from '../../../../obrin-login/src/signer.ts';
import type { TidyUpAccount } from '../../tidy-up/run-tidy-up.ts';
import {
  decodeReadPositions,
  oldReadPositionId,
  READ_POSITION_KIND,
  READ_POSITION_LABEL,
  readPlace,
} from './read-position-record.ts';

const MOST_FAILURES_IN_A_ROW = 3;
const OTHER_ACCOUNT = 'Your signer signed for another account, or changed the request, so no relay was asked.';

/** Finds what relays hold of how far an account has read in a room that it tidies up. Only its signer can tell which it is. */
export function readPositionsToDelete(
  { roomId, roomKey }: Pick<RoomKeys, 'roomId' | 'roomKey'>,
  pubkey: string,
  askSigner: <T>(ask: (signer: Signer, late: AbortSignal) => Promise<T>) => Promise<T>,
): TidyUpAccount['readPositions'] {
  const oldId = oldReadPositionId(roomKey);

  async function isOfRoom({ content }: NostrEvent): Promise<boolean> {
    const text = await askSigner(async ({ nip44 }) => {
      if (!nip44) throw new Error('Your signer cannot open what your account has kept.');
      return nip44.decrypt(pubkey, content);
    });
    return decodeReadPositions(text)?.roomId === roomId;
  }

  return {
    filter: { kinds: [READ_POSITION_KIND], authors: [pubkey], '#l': [READ_POSITION_LABEL] },
    async ofRoom(events) {
      const found = events.filter((event) => tagValue(event, 'd') === oldId);
      const sealed = events.filter((event) => readPlace(event) !== null);
      let failures = 0;
      for (const event of sealed) {
        try {
          if (await isOfRoom(event)) found.push(event);
          failures = 0;
        } catch (error) {
          failures += 1;
          // a damaged record is passed over, but a signer that opens none may be away
          if (failures === Math.min(MOST_FAILURES_IN_A_ROW, sealed.length)) throw error;
        }
      }
      return found;
    },
    request(events, now) {
      // the old form's address would tell all who know the room's key that the account was there
      const addresses = events.flatMap((event) => {
        const place = readPlace(event);
        return place === null ? [] : [`${READ_POSITION_KIND}:${pubkey}:${place}`];
      });
      const asked = tidyUpDeletion(events, now, addresses);
      return askSigner((signer, late) => signAsAccount(signer, asked, OTHER_ACCOUNT, late));
    },
  };
}
