import * as Y from 'yjs';
import { inPieces } from '../lib/board/room-log/in-pieces.ts';
import { BOARD_CHANNEL, splitBoardBlob } from '../lib/chat/board-chunks.ts';
import { sealChatMessage } from '../lib/chat/envelope.ts';
import { randomBytes, toHex } from '../lib/crypto/bytes.ts';
import { nowSeconds, systemClock } from '../lib/flow/clock.ts';
import type { NostrEvent } from '../lib/nostr/event.ts';
import { KINDS } from '../lib/room/kinds.ts';
import { deriveChannel } from '../lib/room/room-keys.ts';
import { atBoards } from '../testing/boards-frame.ts';
import { createLivedInRoom, type LivedInRoom } from '../testing/lived-in-room.ts';
import { startPerson } from '../testing/person.ts';
import { startRelay } from '../testing/relay.ts';
import { addCard } from './card.ts';
import { createLargeBoard } from './large-board.ts';
import { BARE_STREAM, likeIt, type MessageTime, passOn } from './message.ts';
import { openSocket, publish, untilSilent } from './relay.ts';

/** Two people with a program each, at the board of their room, which has seen so many edits. One of them adds cards. */
export async function timeRoomCards(edits: number, count: number): Promise<readonly MessageTime[]> {
  const relay = await startRelay();
  const people = await Promise.all([startPerson({ relay: relay.url }), startPerson({ relay: relay.url })]);
  const sockets = await Promise.all([openSocket(relay.url), openSocket(relay.url)]);
  const room = createLivedInRoom(relay.url);
  const [ann, ben] = people.map((person) => atBoards(person, '#roomBoard')) as [
    ReturnType<typeof atBoards>,
    ReturnType<typeof atBoards>,
  ];
  try {
    await publish(sockets[0], await sealBoard(room, edits));
    sockets[1].send(JSON.stringify(['REQ', 'bare', { kinds: [KINDS.CHAT], '#d': [BARE_STREAM], limit: 0 }]));
    for (const [index, person] of people.entries()) {
      await person.joins(room.link, `Person ${index}`);
      await person.clicks('Board');
    }
    for (const board of [ann, ben]) await board.sees('Shared with everyone in this room.');
    const times: MessageTime[] = [];
    // the first one finds code that has never run
    for (let number = 0; number <= count; number++) {
      await untilSilent(relay);
      const program = await addCard(ann, ben, `New card ${number}.`);
      const written = [...relay.events.values()].findLast(({ kind }) => kind === KINDS.CHAT) as NostrEvent;
      const bare = await passOn(likeIt(written), ...sockets);
      if (number > 0) times.push({ program, bare });
    }
    return times;
  } finally {
    for (const socket of sockets) socket.close();
    await Promise.all(people.map((person) => person.close()));
    await relay.close();
  }
}

/** The whole board, as one of the room's people has written it out. */
async function sealBoard({ keys, people: [member] }: LivedInRoom, edits: number): Promise<readonly NostrEvent[]> {
  if (!member) throw new Error('Nobody is in the room');
  const { passOf, deviceSk, device, participant } = member;
  const sentAt = nowSeconds(systemClock);
  const who = { participant, device, credential: await passOf(sentAt), sentAt };
  const stream = deriveChannel(keys, BOARD_CHANNEL);
  return inPieces(Y.encodeStateAsUpdate(createLargeBoard(edits)))
    .flatMap((piece) => splitBoardBlob('snapshot', piece, toHex(randomBytes(16))))
    .map((board) => {
      const message = { ...who, id: toHex(randomBytes(16)), text: 'Board update', board };
      return sealChatMessage(message, { stream, channel: BOARD_CHANNEL, deviceSk });
    });
}
