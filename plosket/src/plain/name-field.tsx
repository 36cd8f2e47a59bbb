import { useRef } from 'preact/hooks';

type NameFieldProps = {
  readonly label: string;
  readonly text: string;
  /** Tells whether the new one is kept. */
  keep(text: string): Promise<boolean>;
  close(): void;
};

/** Takes the place of a name while it is written anew. Enter keeps it, and so does leaving the field; Escape does not. */
export function NameField({ label, text, keep, close }: NameFieldProps) {
  const isEnding = useRef(false);
  async function end(written: string): Promise<void> {
    if (isEnding.current) return;
    isEnding.current = true;
    const name = written.trim();
    // the field also loses the focus when it goes
    if (!name || name === text || (await keep(name))) close();
    else isEnding.current = false;
  }
  return (
    <input
      ref={selectOnce}
      aria-label={label}
      defaultValue={text}
      autocomplete="off"
      dir="auto"
      onBlur={({ currentTarget }) => void end(currentTarget.value)}
      onKeyDown={({ key, isComposing, currentTarget }) => {
        if (isComposing) return;
        if (key === 'Enter') void end(currentTarget.value);
        if (key === 'Escape') void end(text);
      }}
    />
  );
}

const selectOnce = (field: HTMLInputElement | null) => field?.select();
