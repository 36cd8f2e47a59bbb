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
  stage.dock();
  stage.show(garden.room);
  garden.enter();
  expect([stage.shown, stage.docked, stage.atDoor]).toEqual([garden.room, choir.room, null]);
  expect(stage.bringBack('Choir')).toBe(true);
  await stage.settled();
  expect([stage.shown, stage.docked, garden.room.current()]).toEqual([choir.room, null, false]);
  expect(drawn).toEqual([
    ...['pane: Choir', 'entered Choir', 'Choir', 'no Choir', 'pane: start'],
    ...['pane: Garden', 'entered Garden', 'Garden', 'no Garden', 'pane: Choir', 'Choir'],
  ]);
});

test('only a room that the person is in goes into the dock, and whoever leaves closes both', async () => {
  const stage = createRoomStage();
  const [choir, garden] = [openRoom('Choir'), openRoom('Garden')];
  stage.show(choir.room);
  stage.dock();
  expect([stage.shown, stage.docked, stage.atDoor]).toEqual([choir.room, null, choir.room]);
  choir.enter();
  stage.dock();
  stage.show(garden.room);
  garden.room.show({ at: 'door', problem: null });

  // the person stands at its door, which asks nothing of anybody
  expect([stage.closeWhile(['joining', 'joined']), stage.shown, stage.docked]).toEqual([true, garden.room, null]);
  expect([choir.room.current(), stage.closeWhile(['joined'])]).toEqual([false, false]);
  garden.room.show({ at: 'failed', problem: 'No relay answers.', isFinal: false });
  expect(stage.bringBack('Garden')).toBe(false);
  expect([stage.close(garden.room), stage.close(garden.room), stage.shown]).toEqual([true, false, null]);
});
