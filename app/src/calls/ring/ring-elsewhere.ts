import type { Life } from '../../../../lib/flow/life.ts';
import type { CallNews } from '../../notifications/call-news.ts';
import { byArrival, type IncomingCalls } from './incoming-calls.ts';
import { type CallNotice, drawCallNotice } from './ring-view.tsx';

export type RingElsewhereNeeds = {
  /** Lies over whatever the person looks at. */
  readonly element: HTMLElement;
  readonly incoming: Pick<IncomingCalls, 'elsewhere' | 'answer' | 'dismiss' | 'onChange'>;
  /** False in a browser that has no calls. */
  readonly isPossible: boolean;
  /** Puts the room on screen, whatever else was there. */
  open(roomId: string): void;
};

/** Lets the person answer a call that rings while its room is not in sight. Several show one after the other. */
export function showRingElsewhere(person: Pick<Life, 'onClose'>, needs: RingElsewhereNeeds): void {
  const { element, incoming, isPossible, open } = needs;

  function answer(roomId: string): void {
    incoming.answer(roomId);
    open(roomId);
  }

  function notice({ title, call, nameOf }: CallNews): CallNotice | null {
    const [caller] = byArrival(call);
    if (!caller) return null;
    const { participant } = caller;
    const name = nameOf(participant);
    // a private chat bears the name of the caller
    const room = title === name ? undefined : title;
    return { kind: 'ring', caller: participant, name, photo: null, room };
  }

  function draw(): void {
    const [news] = incoming.elsewhere;
    drawCallNotice(element, news ? notice(news) : null, {
      join: news && isPossible ? () => answer(news.roomId) : null,
      dismiss: () => news && incoming.dismiss(news.roomId),
    });
  }

  person.onClose(incoming.onChange(draw));
  person.onClose(() => drawCallNotice(element, null));
}
