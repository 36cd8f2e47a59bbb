import type { BoardRelays } from '../../../lib/board/ports.ts';
import { createBoardRelays, type KnownBoard } from '../../../lib/board/relays/board-relays.ts';
import { type Clock, every } from '../../../lib/flow/clock.ts';
import { checksOnThreads } from '../../../lib/nostr/checks-ahead.ts';
import { RelayBackoff } from '../../../lib/nostr/relay-backoff.ts';
import { SocketMultiplexer } from '../../../lib/nostr/shared-sockets.ts';

export type OpenBoardRelays = (addresses: readonly string[], board?: KnownBoard) => BoardRelays;

/** The time between two tests of a connection. It can be dead without an error: nothing would come or go any more. */
const PROBE_EACH_MS = 30_000;

/** Opens relays for boards. All boards of the page share its connections. */
export function createBoardNetwork(clock: Clock): OpenBoardRelays {
  const openSocket = (url: string) => new WebSocket(url);
  const backoff = new RelayBackoff(clock);
  const sharedSockets = new SocketMultiplexer({ clock, openSocket, backoff });
  every(clock, PROBE_EACH_MS, () => sharedSockets.probe());
  const checksAhead = checksOnThreads(clock);
  return (addresses, board) =>
    createBoardRelays(addresses, {
      clock,
      random: Math.random,
      openSocket,
      backoff,
      sharedSockets,
      checksAhead,
      ...(board && { board }),
    });
}
