import { commandKey } from '../../../lib/menu-commands.ts';
import { labelPeople } from '../conversation/log/person-label.ts';
import type { OpenRoom } from '../open/open-room.ts';
import { CallBarSettler, callBarMode } from './call-bar-mode.ts';
import { callTiles } from './call-tiles.ts';
import { drawCall } from './call-view.tsx';
import { elsewhereText, NO_RELAY_HERE, onCallWithText } from './call-words.ts';
import type { RoomCall } from './room-call.ts';
import { openMicrophones } from './speaking/microphones-sheet.tsx';

/** Shows who is on the call, while this device is on it and its room on screen. */
export function showCall(room: OpenRoom, call: RoomCall, pane: HTMLElement): void {
  const { session, page } = room;
  const { clock, stage } = page;
  const root = pane.ownerDocument.documentElement;

  stage.whileShown(room, (shown) => {
    const settler = new CallBarSettler();
    let stopWaiting = () => {};

    function draw(): void {
      stopWaiting();
      const { own, media } = call;
      const callId = session.calls.current?.id;
      const participants = session.participants();
      const tiles =
        own && callId
          ? callTiles({
              ...{ callId, participants, labels: labelPeople(participants) },
              ...{ own: own.tracks.all, received: own.mesh.received(), stateOf: own.mesh.stateOf },
              hasRelay: call.hasRelay,
            })
          : [];
      const wanted = callBarMode({ mineOn: own !== null, pictures: tiles.some(({ pictures }) => pictures.length > 0) });
      root.dataset.callPane = settler.settle(wanted, clock.steadyMs());
      if (settler.due !== null) stopWaiting = clock.later(draw, settler.due - clock.steadyMs());
      drawCall(
        pane,
        own &&
          media && {
            tiles,
            commandKey: commandKey(page.window.quendleDesktop?.platform),
            menu: { ...media, own, showMicrophones: () => openMicrophones(room, media.speaking) },
            who: onCallWithText(tiles.filter(({ isSelf }) => !isSelf).map(({ name }) => name)),
            micOn: own.tracks.isOn('mic'),
            cameraOn: own.tracks.isOn('camera'),
            elsewhere: elsewhereText(own.elsewhere),
            soundIsHere: !own.elsewhere.sound,
            problem: call.problem,
            missing: !call.hasRelay && tiles.some(({ isUnreached }) => isUnreached) ? NO_RELAY_HERE : null,
            toggleMic: call.toggleMic,
            toggleCamera: call.toggleCamera,
            leave: call.leave,
            takeSound: call.takeSound,
          },
      );
    }

    shown.onClose(call.onChange(draw));
    shown.onClose(() => {
      stopWaiting();
      delete root.dataset.callPane;
      drawCall(pane, null);
    });
    draw();
  });
}
