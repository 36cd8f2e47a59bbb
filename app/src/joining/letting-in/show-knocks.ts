import type { OpenRoom } from '../../open/open-room.ts';
import { whileInSight } from '../../open/out-of-sight.ts';
import { createKnocks, type Knocks } from './knocks.ts';
import { drawKnocks } from './knocks-view.tsx';

export type ShowKnocksNeeds = {
  /** `knocks` of the page's own markup. */
  readonly element: HTMLElement;
  /** Lies over whatever the person looks at. All open rooms share it. */
  readonly elsewhere: HTMLElement;
  /** Leads from the settings, people or boards to the rooms. */
  showChats(): void;
};

/** Shows the guests who ask to come into the room, also while the person looks at something else. */
export function showKnocks(room: OpenRoom, { element, elsewhere, showChats }: ShowKnocksNeeds): Knocks {
  const { clock, stage } = room.page;
  const knocks = createKnocks({ clock, onChange: draw });
  const place = elsewhere.appendChild(elsewhere.ownerDocument.createElement('div'));
  let isInSight = false;

  function draw(): void {
    if (isInSight) drawKnocks(element, knocks.cards, knocks.answer);
    drawKnocks(place, isInSight ? [] : knocks.cards, knocks.answer, { title: room.title, open });
  }
  function open(): void {
    stage.show(room);
    showChats();
  }

  whileInSight(room, (inSight) => {
    isInSight = true;
    draw();
    inSight.onClose(() => {
      isInSight = false;
      drawKnocks(element, [], knocks.answer);
      draw();
    });
  });
  room.onClose(() => place.remove());
  room.onClose(knocks.close);
  return knocks;
}
