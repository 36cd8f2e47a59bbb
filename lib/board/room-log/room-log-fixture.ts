import { type BoardBlob, splitBoardBlob } from '../../chat/board-chunks.ts';
import { randomBytes, toHex } from '../../crypto/bytes.ts';
import { createPerson } from '../../session/person-fixture.ts';
import type { SessionChanges, World } from '../../session/session-fixture.ts';
import type { LargeRecords } from '../../storage/large-records.ts';
import { type HostedBoard, openHostedBoard } from '../hosted/hosted-board.ts';
import { openRoomBoardLog, type RoomBoardLog } from './room-board-log.ts';

/** What a device keeps, also when the program is killed. */
export function createKeptRecords(): Pick<LargeRecords, 'all' | 'write'> {
  const kept = new Map<string, string>();
  return {
    all: async () => new Map(kept),
    async write(changes) {
      for (const [name, text] of changes)
        if (text === null) kept.delete(name);
        else kept.set(name, text);
    },
  };
}

/** A member of the room with its board on screen. */
export function createWriter(world: World, name: string, changes: SessionChanges = {}, records = createKeptRecords()) {
  const person = createPerson(world, name, changes);
  const random = changes.device?.random ?? (() => 0);
  let log: RoomBoardLog | null = null;
  let board: HostedBoard | null = null;

  return Object.assign(person, {
    /** Opens the board in the room. */
    async looks() {
      const session = person.here();
      const opened = await openRoomBoardLog({
        channel: session.dataChannel('board'),
        self: person.pubkey,
        keepsRoom: session.keepsRoom,
        records,
        random,
      });
      const shown = openHostedBoard({
        self: person.pubkey,
        clock: world.clock,
        state: opened.state,
        push: (update) => opened.apply(update, person),
      });
      opened.onUpdate((update, origin) => origin !== person && shown.applyRemote(update));
      [log, board] = [opened, shown];
    },
    async writes(title: string) {
      await board?.dispatch({ type: 'createRecord', input: { title, status: 'todo' } });
    },
    /** Writes below the title of a card that is there. */
    async describes(title: string, description: string) {
      const id = board?.snapshot().records.find((card) => card.title === title)?.id ?? '';
      await board?.dispatch({ type: 'updateRecordFields', id, patch: { description } });
      await board?.dispatch({ type: 'checklistAdd', recordId: id, text: description });
    },
    details: () =>
      (board?.snapshot().records ?? []).map(({ title, description, checklist }) =>
        [title, description, ...checklist.map(({ text }) => text)].join(' / '),
      ),
    cards: () => (board?.snapshot().records ?? []).map(({ title }) => title).sort(),
    status: () => log?.status(),
    log: () => log as RoomBoardLog,
    /** Sends what a program of the person's own making would. */
    async forges(update: Uint8Array, kind: BoardBlob['kind'] = 'update') {
      const { voice } = person.here().dataChannel('board');
      if (!voice) throw new Error(`${name} cannot write`);
      for (const board of splitBoardBlob(kind, update, toHex(randomBytes(16)))) {
        await voice.publish(voice.seal({ text: 'Board update', board }));
      }
    },
    /** Closes the board and leaves the room. */
    async ends() {
      await log?.close();
      [log, board] = [null, null];
      await person.goes();
    },
  });
}
