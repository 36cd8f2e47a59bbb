import { eventId, type NostrEvent } from '../../nostr/event.ts';
import { type EventCheck, verifyEventUncached } from '../../nostr/event-verifier.ts';
import type { RelayBackoff } from '../../nostr/relay-backoff.ts';
import type { RelayNeeds, SharedSockets } from '../../nostr/relay-link.ts';
import { RelayPool } from '../../nostr/relay-pool.ts';
import { BOARD_RECORD_KIND, BOARD_SNAPSHOT_KIND, BOARD_UPDATE_KIND } from '../encoding/kinds.ts';
import type { BoardRelays } from '../ports.ts';
import { type BoardRelay, checkRelayAddresses } from './relay-list.ts';
import { sendEvent } from './send-event.ts';
import { createStoredQuery } from './stored-query.ts';

export type BoardRelaysNeeds = RelayNeeds & {
  readonly sharedSockets: SharedSockets;
  readonly backoff: RelayBackoff;
  /** What this device knows of the board at the moment. Without it, signatures alone decide. */
  readonly board?: KnownBoard;
  readonly timeoutMs?: number;
};

export type KnownBoard = {
  /**
   * Whether a sealed event opens under a key of the board, of any epoch, and brings a certificate for its own author. Signatures are
   * checked afterwards.
   */
  isFromMember(event: NostrEvent): boolean;
  /** The keys with which members are known to sign. */
  signers(): Iterable<string>;
};

const TIMEOUT_MS = 15_000;
const LONGEST_TIMEOUT_MS = 60_000;
const MOST_REMEMBERED = 16_384;

/** The kinds that strangers can also send under a board's tags, which are public. */
const SEALED_KINDS = new Set([BOARD_UPDATE_KIND, BOARD_SNAPSHOT_KIND, BOARD_RECORD_KIND]);

export function createBoardRelays(addresses: readonly string[], needs: BoardRelaysNeeds): BoardRelays {
  const { clock, openSocket, random, backoff, checksAhead, onVerdict, reconnectJitterMs, sharedSockets } = needs;
  const { board, timeoutMs = TIMEOUT_MS } = needs;
  if (!Number.isSafeInteger(timeoutMs) || timeoutMs < 1 || timeoutMs > LONGEST_TIMEOUT_MS) {
    throw new Error('Invalid query deadline');
  }
  const verify = checkOnce(checksAhead?.check ?? verifyEventUncached, board);
  const relays = checkRelayAddresses(addresses).map((address): BoardRelay => {
    const pool = new RelayPool([address], {
      clock,
      openSocket,
      random,
      backoff,
      sharedSockets,
      verify,
      ...(checksAhead && { checksAhead }),
      ...(onVerdict && { onVerdict }),
      ...(reconnectJitterMs !== undefined && { reconnectJitterMs }),
    });
    return { address, url: pool.describe()[0]?.url ?? address, pool };
  });

  const asking = { clock, backoff, timeoutMs, signers: () => board?.signers() ?? [] };
  const storedAt = (asked: readonly BoardRelay[]) => createStoredQuery({ ...asking, relays: asked });

  return {
    stored: storedAt(relays),
    storedSoon: createStoredQuery({ ...asking, relays, leavesUnreached: true }),
    storedAt: (address) => storedAt(relays.filter((relay) => relay.address === address)),
    live(filters, hear) {
      const onlyNew = filters.map((filter) => ({ ...filter, limit: 0 }));
      const endings = relays.map(({ address, pool }) => {
        let isOpen = false;
        const tellLine = (_url: string, isNow: boolean) => {
          if (isNow === isOpen) return;
          isOpen = isNow;
          hear.line(address, isOpen);
        };
        return pool.subscribe(onlyNew, (event) => hear.event(event, address), undefined, { onLine: tellLine });
      });
      return () => {
        for (const end of endings) end();
      };
    },
    async publish(address, event, signal) {
      const relay = relays.find((each) => each.address === address);
      if (!relay) throw new Error('Invalid publication relay');
      return sendEvent(relay, event, { clock, timeoutMs, signal });
    },
    send(event) {
      for (const { url, pool } of relays) {
        // if this one fails, the next one will come through
        if (pool.connected) pool.publishQuietly(url, event).catch(() => {});
      }
    },
    close() {
      for (const { pool } of relays) pool.close();
    },
  };
}

/**
 * Checks an event once, though it comes from each relay. Remembers ids and signatures, not whole events as for rooms: those of a board are
 * large, and there are thousands.
 */
function checkOnce(check: EventCheck, board: KnownBoard | undefined): EventCheck {
  const known = new Set<string>();
  return (event) => {
    const mark = event.id + event.sig;
    if (known.has(mark)) return eventId(event) === event.id;
    if (board && SEALED_KINDS.has(event.kind) && !board.isFromMember(event)) return false;
    if (!check(event)) return false;
    known.add(mark);
    if (known.size > MOST_REMEMBERED) known.delete(known.values().next().value ?? '');
    return true;
  };
}
