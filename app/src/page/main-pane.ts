import type { RoomContext } from '../open/room-context.ts';
import type { RoomStage } from '../open/room-stage.ts';

export type MainPaneNeeds = {
  readonly stage: RoomStage;
  /** Carries `data-detail` while a room is on screen: narrow windows show the list or the room. */
  readonly shell: HTMLElement;
  /** Shown while no room is on screen. */
  readonly start: HTMLElement;
  /** Shown while the person is in the room on screen, or reads what was said there. */
  readonly roomArea: HTMLElement;
  /** Draws what stands between the click on a room and the room itself. */
  drawDoor(room: RoomContext | null): void;
  /** Draws a room that can only be read. */
  drawKept(room: RoomContext | null): void;
};

/** The main pane shows the start, the door of a room, or the room. Gives what redraws it when the account changes. */
export function connectMainPane({ stage, shell, start, roomArea, drawDoor, drawKept }: MainPaneNeeds): () => void {
  let stopFollowing = () => {};

  function draw(): void {
    const { shown } = stage;
    shell.toggleAttribute('data-detail', shown !== null);
    start.hidden = shown !== null;
    roomArea.hidden = !shown || !['joined', 'over', 'saved'].includes(shown.phase.at);
    drawDoor(shown);
    drawKept(shown);
  }

  stage.onChange((room) => {
    stopFollowing();
    const endings = room ? [room.on('title', draw), room.on('phase', draw)] : [];
    stopFollowing = () => {
      for (const end of endings) end();
    };
    draw();
  });
  draw();
  return draw;
}
