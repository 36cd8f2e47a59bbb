import { createLife, type Life } from '../../../lib/flow/life.ts';
import type { OpenRoom } from './open-room.ts';

/** Where the person looks: at the rooms, or at settings, people or boards. */
const placeIn = (document: Document) => document.getElementById('shell')?.dataset.destination ?? 'chats';

export const isInSight = (room: OpenRoom): boolean =>
  room.page.stage.shown === room && placeIn(room.page.window.document) === 'chats';

/**
 * Runs `show` each time that the room itself comes into sight: it is on screen, and neither settings, people nor boards stand in
 * front of it. What `show` registers ends as the person turns from the room.
 */
export function whileInSight(room: OpenRoom, show: (inSight: Life) => void): void {
  const { stage, window } = room.page;
  const { document } = window;
  stage.whileShown(room, (shown) => {
    let inSight: Life | null = null;
    function end(): void {
      void inSight?.close();
      inSight = null;
    }
    function follow(destination: string): void {
      if (destination !== 'chats') end();
      else if (!inSight) {
        inSight = createLife();
        show(inSight);
      }
    }
    const onPlace = ({ detail }: DocumentEventMap['shell:destination']) => follow(detail.destination);
    document.addEventListener('shell:destination', onPlace, { signal: shown.signal });
    shown.onClose(end);
    follow(placeIn(document));
  });
}

/** Runs `end` each time that the person turns from the room to another one, or to another place of the program. */
export const whenOutOfSight = (room: OpenRoom, end: () => void): void =>
  whileInSight(room, (inSight) => inSight.onClose(end));
