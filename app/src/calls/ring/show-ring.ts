import { labelsInRoom, type PersonLabel } from '../../conversation/log/person-label.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import type { PeoplePhotos } from '../call-people.ts';
import { callOnText } from '../call-words.ts';
import type { RoomCall } from '../room-call.ts';
import { createRingDecider, RING_SECONDS } from './ring-decider.ts';
import { type CallNotice, drawCallNotice } from './ring-view.tsx';

type RingNeeds = { readonly element: HTMLElement; readonly photos: Pick<PeoplePhotos, 'of'> };

/** Says over the conversation that somebody calls, and later that a call is on. Only the room on screen rings. */
export function showRing(room: OpenRoom, call: RoomCall, { element, photos }: RingNeeds): void {
  const { session, page } = room;
  const { clock, stage } = page;
  const decider = createRingDecider();
  let isRinging = false;
  let stopWaiting = () => {};

  function hush(): void {
    stopWaiting();
    isRinging = false;
  }

  stage.whileShown(room, (shown) => {
    function draw(): void {
      const { main } = call;
      // answered on the person's other device
      const isAnswered = main?.participants.some(({ participant }) => participant === session.participant) === true;
      const decision = decider.update(main?.id ?? null, call.action === 'leave' || isAnswered, clock.steadyMs());
      if (decision === 'stop') hush();
      const left = RING_SECONDS - session.calls.secondsOn(main?.id ?? '');
      if (decision === 'ring' && left > 0) {
        hush();
        isRinging = true;
        stopWaiting = clock.later(dismiss, left * 1000);
      }
      drawCallNotice(element, noticeOf(labelsInRoom(session)), { join: call.press, dismiss });
    }

    function dismiss(): void {
      hush();
      draw();
    }

    function noticeOf(labels: PersonLabel): CallNotice | null {
      const { main } = call;
      if (!main || call.action === 'leave' || call.isStarting) return null;
      const callers = main.participants.toSorted(
        (a, b) => (a.call?.since ?? 0) - (b.call?.since ?? 0) || (a.participant < b.participant ? -1 : 1),
      );
      const [caller] = callers;
      if (isRinging && caller) {
        const { participant } = caller;
        return { kind: 'ring', caller: participant, name: labels(participant), photo: photos.of(participant) };
      }
      return { kind: 'on', text: callOnText(callers.map(({ participant }) => labels(participant))) };
    }

    shown.onClose(call.onChange(draw));
    shown.onClose(() => {
      hush();
      drawCallNotice(element, null, { join() {}, dismiss() {} });
    });
    draw();
  });
}
