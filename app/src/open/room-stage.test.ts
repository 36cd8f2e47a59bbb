import { expect, test } from 'vitest';
import { createRoomContext, type JoinedRoom } from './room-context.ts';
import { createRoomStage } from './room-stage.ts';

const JOINED = {} as JoinedRoom;

function openRoom(title: string) {
  const room = createRoomContext(title, title);
  return { room, enter: () => room.enter(JOINED) };
}

test('what a room draws is gone before the next one draws, and comes back with it', async () => {
  const stage = createRoomStage();
  const drawn: string[] = [];
  stage.onChange((room) => drawn.push(`pane: ${room?.title ?? 'start'}`));
  stage.onEntered((room) => {
    drawn.push(`entered ${room.title}`);
    stage.whileShown(room, (shown) => {
      drawn.push(room.title);
      shown.onClose(() => drawn.push(`no ${room.title}`));
    });
  });
  const [choir, garden] = [openRoom('Choir'), openRoom('Garden')];
  stage.show(choir.room);
  choir.enter();
  stage.hold(choir.room);
  stage.show(null);
  stage.show(garden.room);
  garden.enter();
  expect([stage.shown, stage.docked, stage.atDoor]).toEqual([garden.room, choir.room, null]);
  expect(stage.bringBack('Choir')).toBe(true);
  await stage.settled();
  expect([stage.shown, stage.docked, garden.room.current()]).toEqual([choir.room, null, false]);
  expect(drawn).toEqual([
    'pane: Choir',
    'entered Choir',
    'Choir',
    'no Choir',
    'pane: start',
    'pane: Garden',
    'entered Garden',
    'Garden',
    'no Garden',
    'pane: Choir',
    'Choir',
  ]);
});

test('a room that is held waits in the dock, and closes there once it is let go', async () => {
  const stage = createRoomStage();
  const [choir, garden, attic] = [openRoom('Choir'), openRoom('Garden'), openRoom('Attic')];
  stage.show(choir.room);
  const release = stage.hold(choir.room);
  stage.show(garden.room);
  stage.show(attic.room);
  expect([stage.shown, stage.docked, garden.room.current()]).toEqual([attic.room, choir.room, false]);
  release();
  expect([stage.docked, choir.room.current()]).toEqual([null, false]);

  stage.hold(attic.room)();
  expect(stage.shown).toBe(attic.room);
});

test('a person who leaves closes the room on screen and the one in the dock', async () => {
  const stage = createRoomStage();
  const [choir, garden] = [openRoom('Choir'), openRoom('Garden')];
  stage.show(choir.room);
  choir.enter();
  stage.hold(choir.room);
  stage.show(garden.room);
  garden.room.show({ at: 'door', problem: null });

  // the person stands at the door of a room, which asks nothing of its members
  expect([stage.closeWhile(['joining', 'joined']), stage.shown, stage.docked]).toEqual([true, garden.room, null]);
  expect([choir.room.current(), stage.closeWhile(['joined'])]).toEqual([false, false]);
  garden.room.show({ at: 'failed', problem: 'No relay answers.', isFinal: false });
  expect(stage.bringBack('Garden')).toBe(false);
  expect([stage.close(garden.room), stage.close(garden.room), stage.shown]).toEqual([true, false, null]);
});
