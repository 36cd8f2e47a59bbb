import { useRef, useState } from 'preact/hooks';
import { messageOf } from '../../../../lib/message-of.ts';
import { sanitiseDisplayName } from '../../../../lib/room/names.ts';
import { draft } from '../../../../lib/ui/draft.ts';

type RoomNameFormProps = {
  readonly title: string;
  /** For everybody in the room. */
  rename(name: string): Promise<unknown>;
};

/** The page on which anybody in the room can call it something else. */
export function RoomNameForm({ title, rename }: RoomNameFormProps) {
  const field = useRef<HTMLInputElement | null>(null);
  const [answer, setAnswer] = useState({ text: '', isProblem: false });
  const [isBusy, setBusy] = useState(false);

  const save = async (event: SubmitEvent) => {
    event.preventDefault();
    const name = sanitiseDisplayName(field.current?.value);
    if (isBusy || name === title) return;
    if (!name) {
      setAnswer({ text: 'A room name cannot be empty.', isProblem: true });
      return field.current?.focus();
    }
    setBusy(true);
    try {
      await rename(name);
      setAnswer({ text: `Renamed the room to “${name}” for everyone.`, isProblem: false });
    } catch (error) {
      setAnswer({ text: messageOf(error), isProblem: true });
    }
    setBusy(false);
  };

  return (
    <form class="field" noValidate autocomplete="off" onSubmit={save}>
      <label for="roomNewName">Room name</label>
      <div class="with-button">
        <input
          id="roomNewName"
          ref={(element) => {
            field.current = element;
            draft(title)(element);
          }}
          dir="auto"
          aria-invalid={answer.isProblem}
          aria-describedby="roomNewNameStatus"
          onInput={() => setAnswer({ text: '', isProblem: false })}
        />
        <button id="roomRenameSave" type="submit" disabled={isBusy}>
          Save
        </button>
      </div>
      <p id="roomNewNameStatus" class={answer.isProblem ? 'error' : 'hint'} role="status">
        {answer.text}
      </p>
    </form>
  );
}
