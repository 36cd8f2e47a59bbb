import { labelsInRoom } from '../../conversation/log/person-label.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import { whileInSight } from '../../open/out-of-sight.ts';
import type { PeoplePhotos } from '../call-people.ts';
import { callOnText } from '../call-words.ts';
import type { RoomCall } from '../room-call.ts';
import { byArrival, type IncomingCalls } from './incoming-calls.ts';
import { type CallNotice, drawCallNotice } from './ring-view.tsx';

type RingNeeds = {
  readonly element: HTMLElement;
  readonly photos: Pick<PeoplePhotos, 'of'>;
  readonly incoming: IncomingCalls;
};

/** Whoever comes because it rings has not heard yet that the call goes on. */
const HEARD_AFTER_MS = 2500;

/** Says over the conversation that somebody calls, and later that a call is on. */
export function showRing(room: OpenRoom, call: RoomCall, { element, photos, incoming }: RingNeeds): void {
  const { session, page } = room;
  const { clock } = page;
  const { roomId } = session;
  const enteredAt = clock.steadyMs();

  function follow(): void {
    const { main } = call;
    if (!main && clock.steadyMs() - enteredAt < HEARD_AFTER_MS) return;
    const isOn = main?.participants.some(({ participant }) => participant === session.participant);
    const news = main && {
      roomId,
      title: room.title,
      call: main,
      seconds: session.calls.secondsOn(main.id),
      isAnswered: isOn || call.isStarting,
      nameOf: labelsInRoom(session),
    };
    incoming.follow(roomId, news);
    // the caller may have given up while the room opened
    if (main && incoming.takeAnswer(roomId)) join();
  }

  function join(): void {
    if (incoming.isRinging(roomId)) call.answer();
    else call.press();
    incoming.dismiss(roomId);
  }

  function notice(): CallNotice | null {
    const { main } = call;
    if (!main || call.action === 'leave' || call.isStarting) return null;
    const labels = labelsInRoom(session);
    const callers = byArrival(main);
    const [caller] = callers;
    if (caller && incoming.isRinging(roomId)) {
      const { participant } = caller;
      return { kind: 'ring', caller: participant, name: labels(participant), photo: photos.of(participant) };
    }
    return { kind: 'on', text: callOnText(callers.map(({ participant }) => labels(participant))) };
  }

  room.onClose(() => incoming.follow(roomId, null));
  room.onClose(call.onChange(follow));
  room.onClose(incoming.onChange(() => call.main && incoming.takeAnswer(roomId) && join()));
  room.onClose(clock.later(follow, HEARD_AFTER_MS));
  follow();
  whileInSight(room, (shown) => {
    const draw = () =>
      drawCallNotice(element, notice(), {
        join: call.isPossible ? join : null,
        dismiss: () => incoming.dismiss(roomId),
      });
    shown.onClose(call.onChange(draw));
    shown.onClose(incoming.onChange(draw));
    shown.onClose(incoming.shownInRoom(roomId));
    shown.onClose(() => drawCallNotice(element, null));
    draw();
  });
}
