import type { Transport } from '../../nostr/transport.ts';
import { peekRekeyEvent } from '../epochs/rekey-reader.ts';
import { KINDS } from '../kinds.ts';
import type { SessionContext } from './session-context.ts';

/** Relays that have not answered by then hold nobody up any longer. */
const STORED_REKEYS_WAIT_MS = 1500;

export type EpochNews = {
  /** The relays know of no newer key, or have not said so in time. May be told again. */
  readonly onSettled: () => void;
  /** The room has moved to a newer key. Told once, before or after the other. */
  readonly onMoved: () => void;
};

/** Watches for the room's authority moving it to a newer key. Gives the end of the watch. */
export function watchEpochs(
  { roomId, clock }: SessionContext,
  transport: Transport,
  authority: string,
  { onSettled, onMoved }: EpochNews,
): () => void {
  let moved = false;
  const stopWaiting = clock.later(onSettled, STORED_REKEYS_WAIT_MS);
  // the newest alone tells that the room has moved, and a rekey can be as large as a relay takes
  const filter = { kinds: [KINDS.ROOM_REKEY], '#d': [roomId], authors: [authority], limit: 1 };
  const unsubscribe = transport.subscribe(
    [filter],
    (event) => {
      if (moved || peekRekeyEvent(event, { roomId, authority }) === null) return;
      moved = true;
      onMoved();
    },
    onSettled,
  );
  return () => {
    stopWaiting();
    unsubscribe();
  };
}
