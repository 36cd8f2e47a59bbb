import { follow } from '../stage/by-hand.ts';
import { type CallRoom, chatFraction, chatWidth } from './chat-width.ts';

const STEP = 0.02;
const LARGE_STEP = 0.08;

export type ChatDividerProps = {
  readonly room: CallRoom;
  readonly fraction: number | null;
  /** Null goes back to what it was before anybody chose. */
  resize(fraction: number | null): void;
  /** That is how it stays. */
  keep(): void;
};

/** Between the call and the chat: a line that one can pull. */
export function ChatDivider({ room, fraction, resize, keep }: ChatDividerProps) {
  const width = chatWidth(room, fraction);
  const percent = (pixels: number) => Math.round((pixels / room.width) * 100);
  const set = (next: number | null) => {
    resize(next);
    keep();
  };

  function byKey(event: KeyboardEvent): void {
    const step = (event.shiftKey ? LARGE_STEP : STEP) * room.width;
    const widths: Readonly<Record<string, number>> = {
      ArrowLeft: width + step,
      ArrowRight: width - step,
      Home: 0,
      End: room.width,
    };
    const next = widths[event.key];
    if (next === undefined && event.key !== 'Enter') return;
    event.preventDefault();
    set(next === undefined ? null : chatFraction(room, next));
  }

  return (
    // biome-ignore lint/a11y/useSemanticElements: a line that is pulled is no <hr>
    <div
      id="callChatDivider"
      role="separator"
      aria-orientation="vertical"
      aria-label="Resize chat"
      aria-valuemin={percent(chatWidth(room, 0))}
      aria-valuemax={percent(chatWidth(room, 1))}
      aria-valuenow={percent(width)}
      aria-valuetext={`Chat ${percent(width)}% of the room`}
      tabIndex={0}
      onKeyDown={byKey}
      onDblClick={() => set(null)}
      onPointerDown={(event) =>
        event.button === 0 &&
        follow(
          event,
          (x) => resize(chatFraction(room, width - x)),
          () => {},
          keep,
        )
      }
    />
  );
}
