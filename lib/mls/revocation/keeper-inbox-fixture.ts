/*
 * Runs a relay in memory behind an openSocket that ignores the address it is given. Opening a
 * socket sends a challenge, an AUTH event with the right tags unlocks that socket, and EVENT and
 * REQ then write to and read from one shared list. The list and the lost-answer switch outlast a
 * socket, while being known does not.
 */
import type { DeviceLink, LinkListener } from '../../device-link/ports.ts';
import { type Filter, isSameTags, type NostrEvent } from '../../nostr/event.ts';
import { verifyEventUncached } from '../../nostr/event-verifier.ts';
import { matchesAny } from '../../nostr/filter.ts';
import { box, id } from './revocation-fixture.ts';

/** The relay on Kay's home server, which answers only whom it lets in. */
export function createKeeperInbox(letsIn: (pubkey: string) => boolean) {
  const events: NostrEvent[] = [];
  /** Takes the event, and the answer gets lost. */
  const line = { isAnswerLost: false };

  function answer([type, ...rest]: readonly unknown[], isKnown: boolean): readonly unknown[][] {
    const event = rest[0] as NostrEvent;
    if (type === 'AUTH') {
      const tags = [
        ['relay', box.eventUrl],
        ['challenge', id(77)],
      ];
      const isRight = verifyEventUncached(event) && isSameTags(event.tags, tags);
      return [['OK', event.id, isRight && letsIn(event.pubkey), '']];
    }
    if (!isKnown) return [['NOTICE', 'Who is there?']];
    if (type === 'EVENT') {
      events.push(event);
      // The event is in the list by now, so a sender who hears nothing and sends again leaves a
      // second copy.
      return line.isAnswerLost ? [] : [['OK', event.id, true, '']];
    }
    if (type !== 'REQ') return [];
    const [name, filter] = rest as [string, Filter];
    const found = events.filter((each) => matchesAny([filter], each)).slice(0, filter.limit);
    return [...found.map((each) => ['EVENT', name, each]), ['EOSE', name]];
  }

  const link: Pick<DeviceLink, 'openSocket'> = {
    async openSocket(_url, _route, { onText }: LinkListener) {
      let isKnown = false;
      // Queued before the socket is returned, so a caller that awaits openSocket gets the
      // challenge before it holds the socket.
      queueMicrotask(() => onText(JSON.stringify(['AUTH', id(77)])));
      return {
        sendText(text) {
          const frame: unknown[] = JSON.parse(text);
          for (const each of answer(frame, isKnown)) {
            // A refused AUTH sets this back to false, even on a socket that was known.
            if (frame[0] === 'AUTH') isKnown = each[2] === true;
            queueMicrotask(() => onText(JSON.stringify(each)));
          }
        },
        disconnect() {},
      };
    },
  };
  return { link, events, line };
}
