import { setTimeout as pause } from 'node:timers/promises';
import type { WebSocket } from 'ws';
import { BOARD_UPDATE_KIND } from '../lib/board/encoding/kinds.ts';
import { publicKeyOf } from '../lib/crypto/nostr-keys.ts';
import type { NostrEvent } from '../lib/nostr/event.ts';
import { BARE_STREAM, likeIt, type MessageTime, passOn } from './message.ts';
import { openSocket, untilSilent } from './relay.ts';
import { KEEPER, shareLargeBoard } from './shared-board.ts';

const [CARL, DORA] = [
  [3, 31],
  [4, 41],
] as const;
/** As many as it takes until somebody writes under a new key. */
const ROUND_TRIPS = 6;
/** Nobody removes one after the other, and what a relay is to get is spread over some seconds. */
const PAUSE_MS = 8_000;

/** Somebody is removed from a board of so many edits, and then another one. Beside it, events pass from one plain socket to another. */
export async function timeRemovals(edits: number, runs: number): Promise<readonly MessageTime[]> {
  const listed = Array.from({ length: runs + 1 }, (_, index) => publicKeyOf(new Uint8Array(32).fill(100 + index)));
  const board = await shareLargeBoard(edits, 'removal.browser.ts', listed);
  const { relay, shared } = board;
  try {
    const [ann, carl, dora] = await Promise.all([board.startEngine(), board.startEngine(), board.startEngine()]);
    for (const [engine, who] of [
      [ann, KEEPER],
      [carl, CARL],
      [dora, DORA],
    ] as const) {
      await engine.evaluate(`open(${JSON.stringify(shared)}, ${JSON.stringify(who)}, ${engine === ann})`);
    }
    const sockets: [WebSocket, WebSocket] = await Promise.all([openSocket(relay.url), openSocket(relay.url)]);
    sockets[1].send(JSON.stringify(['REQ', 'bare', { kinds: [BOARD_UPDATE_KIND], '#d': [BARE_STREAM], limit: 0 }]));
    // the keeper takes along whom they have heard of
    await Promise.all([carl.evaluate(`write('From Carl', 0)`), dora.evaluate(`write('From Dora', 0)`)]);
    await ann.evaluate(`Promise.all([sees('From Carl'), sees('From Dora')])`);
    const times: MessageTime[] = [];
    // the first one finds code that has never run
    for (const [index, person] of listed.entries()) {
      await pause(index > 0 ? PAUSE_MS : 0);
      await untilSilent(relay);
      const epoch = index + 1;
      const title = JSON.stringify(`Card ${epoch}.`);
      const written = carl.evaluate(`write(${title}, ${epoch})`);
      const seen = dora.evaluate<number>(`sees(${title})`);
      const pressed = await ann.evaluate<number>(`remove(${JSON.stringify(person)})`);
      await written;
      const program = (await seen) - pressed;
      const event = [...relay.events.values()].findLast(({ kind }) => kind === BOARD_UPDATE_KIND) as NostrEvent;
      let bare = 0;
      for (let trip = 0; trip < ROUND_TRIPS; trip++) {
        bare += await passOn(likeIt({ ...event, content: `${event.content}${trip}` }), ...sockets);
      }
      if (index > 0) times.push({ program, bare });
    }
    for (const socket of sockets) socket.close();
    return times;
  } finally {
    await board.close();
  }
}
