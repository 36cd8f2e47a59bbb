import { render } from 'preact';
import type { Clock } from '../../../../lib/flow/clock.ts';
import { createLife, type Life } from '../../../../lib/flow/life.ts';
import type { RoomSession } from '../../../../lib/session/room-session.ts';
import { loadOlderOnDemand } from '../../conversation/log/older-messages.ts';
import { createReadingPosition } from '../../conversation/log/reading-position.ts';
import { clearLog } from '../../conversation/log/render-log.tsx';
import type { ReceiveFile } from '../../files/received/received-files.ts';
import type { RoomContext, RoomPhase } from '../../open/room-context.ts';
import { drawRoomBar } from '../../room/bar/bar-view.tsx';
import { renderSavedMessages } from './saved-messages-view.tsx';

export type KeptRoomScreenNeeds = {
  readonly bar: HTMLElement;
  /** What scrolls, and the log in it. */
  readonly viewport: HTMLElement;
  readonly log: HTMLElement;
  /** Gives way to the note, which says why the person cannot write. */
  readonly messageBox: HTMLElement;
  readonly note: HTMLElement;
  readonly clock: Clock;
  /** What the person calls others whom they know. */
  readonly known: RoomSession['known'] | undefined;
  /** Opens files until the given life ends. */
  receiveIn(life: Life, roomId: string, isOver: boolean): ReceiveFile;
  /** Takes the room off the screen. */
  leave(): void;
  /** Opens the link once more. */
  retry(room: RoomContext): void;
};

/** It is over, or the person cannot go back in just now. */
type Kept = Extract<RoomPhase, { at: 'over' | 'saved' }>;

/** Gives what draws the room on screen if it can only be read. To be called whenever that room or its phase changes. */
export function createKeptRoomScreen(needs: KeptRoomScreenNeeds): (room: RoomContext | null) => void {
  let shown: Kept | null = null;
  let end = () => {};
  return (room) => {
    const next = room?.phase.at === 'over' || room?.phase.at === 'saved' ? room.phase : null;
    if (next === shown) return;
    end();
    shown = next;
    end = room && next ? show(needs, room, next) : () => {};
  };
}

function show(needs: KeptRoomScreenNeeds, room: RoomContext, kept: Kept): () => void {
  const { at, note, chat, roomId, participant, guest } = kept;
  const { bar, viewport, log, messageBox, clock, known, leave } = needs;
  const position = createReadingPosition({ viewport, log, held: () => undefined, onMove() {} });
  const life = createLife();
  const receive = needs.receiveIn(life, roomId, at === 'over');
  const older = loadOlderOnDemand({ viewport, conversation: chat, clock });

  function draw(): void {
    const reader = { participant, guest, known, receive, nowMs: clock.nowMs() };
    position.keep(() => renderSavedMessages(log, chat.messages(), reader));
    older.fill();
  }

  const goOn = kept.at === 'saved' ? kept.goOn : null;
  drawRoomBar(
    bar,
    {
      title: room.title,
      logo: room.logo,
      roomId: room.access?.roomId ?? null,
      who: at === 'over' ? 'Ended' : 'Offline copy',
      ends: null,
    },
    { leave, inRoom: null },
  );
  messageBox.hidden = true;
  render(
    <>
      {note}{' '}
      {goOn === 'atDoor' && (
        <button class="link-button" type="button" onClick={() => room.show({ at: 'door', problem: null })}>
          Reconnect
        </button>
      )}
      {goOn === 'asking' && (
        <button class="link-button" type="button" onClick={() => needs.retry(room)}>
          Ask to join
        </button>
      )}
    </>,
    needs.note,
  );
  const stopDrawing = chat.onChange(draw);
  draw();
  return () => {
    stopDrawing();
    older.close();
    position.close();
    clearLog(log);
    void life.close();
    render(null, needs.note);
    messageBox.hidden = false;
  };
}
