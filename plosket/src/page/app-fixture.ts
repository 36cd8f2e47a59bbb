import { onTestFinished } from 'vitest';
import { page } from 'vitest/browser';
import '../../../testing/page-styles.ts';
import '../../../web/plosket/embedded/boards.css';
import '../../../web/styles/board.css';
import '../../../web/styles/board-card.css';
import '../../../web/styles/details.css';
import '../../../web/styles/door.css';
import '../../../web/styles/settings.css';
import type { BoardsStart } from '../../../lib/board/frame.ts';
import type { BoardPerson } from '../../../lib/board/ports.ts';
import { createBoardRelays } from '../../../lib/board/relays/board-relays.ts';
import { conversationKey, decryptNip44, encryptNip44 } from '../../../lib/crypto/nip44.ts';
import { publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import { systemClock } from '../../../lib/flow/clock.ts';
import { createLife } from '../../../lib/flow/life.ts';
import { signEvent } from '../../../lib/nostr/event.ts';
import { RelayBackoff } from '../../../lib/nostr/relay-backoff.ts';
import { SocketMultiplexer } from '../../../lib/nostr/shared-sockets.ts';
import { createKeyValueStore } from '../../../lib/storage/key-value-store.ts';
import { createRelayOnClock } from '../../../testing/relay-on-clock.ts';
import { createTextSize } from '../appearance/text-size.ts';
import { createTheme } from '../appearance/theme.ts';
import type { OpenBoardRelays } from '../boards/network.ts';
import { startBoardsApp } from './boards-app.tsx';

const RELAY = 'wss://relay.example/';

/** A person with a signer that answers at once. Each name is another person: tests share one database. */
function createTestPerson(name: string) {
  const life = createLife();
  const secretKey = new TextEncoder().encode(name.padEnd(32)).slice(0, 32);
  const pubkey = publicKeyOf(secretKey);
  const key = (peer: string) => conversationKey(secretKey, peer);
  const person: BoardPerson = {
    current: life.current,
    signal: life.signal,
    pubkey,
    signer: {
      pubkey,
      signEvent: async (event) => signEvent(event, secretKey),
      nip44: {
        encrypt: async (peer, text) => encryptNip44(text, key(peer)),
        decrypt: async (peer, text) => decryptNip44(text, key(peer)),
      },
    },
  };
  return { person, signOut: life.close };
}

/** One relay for all who get this network. */
export function createTestNetwork(): OpenBoardRelays {
  const relay = createRelayOnClock(systemClock);
  const openSocket = (url: string) => relay.openSocket(url) as unknown as WebSocket;
  const backoff = new RelayBackoff(systemClock);
  const sharedSockets = new SocketMultiplexer({ clock: systemClock, openSocket, backoff });
  return (addresses, board) =>
    createBoardRelays(addresses, {
      clock: systemClock,
      random: () => 0.5,
      openSocket,
      backoff,
      sharedSockets,
      ...(board && { board }),
    });
}

/** A person's boards page, as the chat page starts it. */
export async function startTestBoards(
  name: string,
  { fileServers = [], ...options }: Omit<BoardsStart, 'person'> & { readonly fileServers?: readonly string[] } = {},
  network = createTestNetwork(),
  address = '',
) {
  const { person, signOut } = createTestPerson(name);
  const root = document.body.appendChild(document.createElement('main'));
  root.id = 'app';
  root.style.height = '100dvh';
  const store = createKeyValueStore(() => localStorage);
  window.location.hash = address;
  onTestFinished(async () => {
    await signOut();
    root.remove();
    window.location.hash = '';
  });
  const holds = await startBoardsApp(
    root,
    { ...options, person },
    {
      clock: systemClock,
      locks: navigator.locks,
      relays: [RELAY],
      fileServers,
      textSize: createTextSize(document.documentElement, store),
      theme: createTheme(document.documentElement, store),
      linkBase: 'https://boards.example/j/plosket/',
      webOrigin: null,
      openRelays: network,
      storage: { iosTab: false, installable: false, isInstalled: false, persist: async () => true },
    },
  );
  return { root, person, signOut, holds, inside: page.elementLocator(root) };
}
