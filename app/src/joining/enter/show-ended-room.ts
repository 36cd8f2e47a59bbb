import type { Clock } from '../../../../lib/flow/clock.ts';
import { loadOlderOnDemand } from '../../conversation/log/older-messages.ts';
import { createReadingPosition } from '../../conversation/log/reading-position.ts';
import { clearLog } from '../../conversation/log/render-log.tsx';
import type { RoomContext, RoomPhase } from '../../open/room-context.ts';
import { drawRoomBar } from '../../room/bar/bar-view.tsx';
import { renderSavedMessages } from './saved-messages-view.tsx';

export type EndedRoomScreenNeeds = {
  readonly bar: HTMLElement;
  /** What scrolls, and the log in it. */
  readonly viewport: HTMLElement;
  readonly log: HTMLElement;
  /** Gives way to the note, which says why nobody can write. */
  readonly messageBox: HTMLElement;
  readonly note: HTMLElement;
  readonly clock: Clock;
  /** Takes the room off the screen. */
  leave(): void;
};

type Over = Extract<RoomPhase, { at: 'over' }>;

/** Gives what draws the room on screen if it is over. To be called whenever that room or its phase changes. */
export function createEndedRoomScreen(needs: EndedRoomScreenNeeds): (room: RoomContext | null) => void {
  let shown: Over | null = null;
  let end = () => {};
  return (room) => {
    const next = room?.phase.at === 'over' ? room.phase : null;
    if (next === shown) return;
    end();
    shown = next;
    end = room && next ? show(needs, room.title, next) : () => {};
  };
}

function show(needs: EndedRoomScreenNeeds, title: string, { note, chat, participant }: Over): () => void {
  const { bar, viewport, log, messageBox, clock, leave } = needs;
  const position = createReadingPosition({ viewport, log, held: () => undefined, onMove() {} });
  const older = loadOlderOnDemand({ viewport, conversation: chat, clock });

  function draw(): void {
    position.keep(() => renderSavedMessages(log, chat.messages(), { participant, nowMs: clock.nowMs() }));
    older.fill();
  }

  function setNote(text: string): void {
    needs.note.textContent = text;
    messageBox.hidden = text !== '';
  }

  drawRoomBar(bar, { title, who: 'Ended', ends: null }, { leave, inRoom: null });
  setNote(note);
  const stopDrawing = chat.onChange(draw);
  draw();
  return () => {
    stopDrawing();
    older.close();
    position.close();
    clearLog(log);
    setNote('');
  };
}
