import { useEffect, useRef, useState } from 'preact/hooks';
import { FieldError } from '../field-error.tsx';
import type { CardPartProps } from './part.ts';

/** Keys that open the calendar or finish. All others write in the field. */
const NOT_TYPED = new Set(['Enter', 'Tab', 'Escape', 'F4', ' ', 'Shift', 'Control', 'Alt', 'Meta']);

const SHORT_YEAR = 'Write all four digits of the year.';

/** The engine tells of a change with nearly every digit, so a typed date is sent once it stands. */
export function DueDate({ shown, card, change }: CardPartProps) {
  const { id, dueDate } = card;
  const field = useRef<HTMLInputElement>(null);
  const isTyped = useRef(false);
  const stored = useRef(dueDate);
  stored.current = dueDate;
  const [problem, setProblem] = useState('');

  useEffect(() => {
    if (field.current && !isTyped.current) field.current.value = dueDate ?? '';
  }, [dueDate]);

  async function keep(input: HTMLInputElement): Promise<void> {
    isTyped.current = false;
    setProblem(input.validity.rangeUnderflow ? SHORT_YEAR : '');
    // half a date reads as none
    const next = input.validity.valid ? input.value || null : stored.current;
    // a field that goes away is left in the midst of a drawing
    await null;
    const isKept =
      next === stored.current || (await change({ type: 'updateRecordFields', id, patch: { dueDate: next } }));
    if (!isTyped.current) input.value = (isKept ? next : stored.current) ?? '';
  }

  const keepTyped = ({ currentTarget: input }: { readonly currentTarget: HTMLInputElement }) => {
    if (isTyped.current) void keep(input);
  };
  useEffect(() => {
    const input = field.current as HTMLInputElement;
    return () => keepTyped({ currentTarget: input });
  }, []);

  return (
    <div class="card-fact">
      <label for="card-due">Due date</label>
      <input
        ref={field}
        id="card-due"
        name="card-due"
        type="date"
        autocomplete="off"
        // a person who types "27" means none of the years before 1000
        min="1000-01-01"
        // keeps years at four digits
        max="9999-12-31"
        aria-describedby="card-due-error"
        aria-invalid={problem !== ''}
        disabled={!shown.mayWrite}
        onKeyDown={({ key, altKey, currentTarget }) => {
          if (key === 'Enter') void keep(currentTarget);
          else if (!NOT_TYPED.has(key) && !altKey) isTyped.current = true;
        }}
        onPointerDown={keepTyped}
        onChange={({ currentTarget }) => {
          if (!isTyped.current) void keep(currentTarget);
        }}
        onBlur={keepTyped}
      />
      <FieldError id="card-due-error" text={problem} />
    </div>
  );
}
