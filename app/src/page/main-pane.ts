import type { RoomContext } from '../open/room-context.ts';
import type { RoomStage } from '../open/room-stage.ts';

export type MainPaneNeeds = {
  readonly stage: RoomStage;
  /** Carries `data-detail` while a room is on screen: narrow windows show the list or the room. */
  readonly shell: HTMLElement;
  /** Shown while no room is on screen. */
  readonly start: HTMLElement;
  /** Shown while the person is in the room on screen. */
  readonly roomArea: HTMLElement;
  /** Draws what stands between the click on a room and the room itself. */
  drawDoor(room: RoomContext | null): void;
  /** The person is in. */
  entered(room: RoomContext): void;
};

/** The main pane shows the start, the door of a room, or the room. Gives what redraws it when the account changes. */
export function connectMainPane({ stage, shell, start, roomArea, drawDoor, entered }: MainPaneNeeds): () => void {
  let followed: RoomContext | null = null;

  function draw(): void {
    const { shown } = stage;
    shell.toggleAttribute('data-detail', shown !== null);
    start.hidden = shown !== null;
    roomArea.hidden = shown?.phase.at !== 'joined';
    drawDoor(shown);
  }

  function follow(room: RoomContext): void {
    followed = room;
    room.on('title', draw);
    room.on('phase', () => {
      draw();
      if (room.phase.at === 'joined') entered(room);
    });
  }

  stage.onChange(() => {
    if (stage.shown && stage.shown !== followed) follow(stage.shown);
    draw();
  });
  draw();
  return draw;
}
