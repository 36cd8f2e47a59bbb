/*
 * Preact building blocks for forms that keep what is typed in the DOM until it is sent. GroupForm
 * collects its fields by name at submit time and gives the sender two functions, one that looks up
 * a value and one that blanks a field. Input and Choice draw labelled fields that take part in
 * this through their name, and RouteChoice and RoomChoice fill a Choice from the model's routes
 * and rooms.
 */
import type { ComponentChildren } from 'preact';
import { Icon } from '../../../lib/ui/icons.tsx';
import type { GroupsModel } from './groups-model.ts';

/** What the pages about private groups have in common. */

type FormValues = (name: string) => string;

type FormProps = {
  readonly isBusy: boolean;
  /** On the button that sends it. */
  readonly label: string;
  readonly isPrimary?: boolean;
  /** `empty` takes a secret off the screen. */
  readonly send: (values: FormValues, empty: (name: string) => void) => void;
  readonly children?: ComponentChildren;
  /** Other buttons beside it. */
  readonly others?: ComponentChildren;
};

export const GroupForm = ({ isBusy, label, isPrimary = false, send, children, others }: FormProps) => {
  function submit(event: SubmitEvent): void {
    event.preventDefault();
    // Taken out at once, because currentTarget is set only while the event is being dispatched.
    // The functions below hold on to the form itself.
    const form = event.currentTarget as HTMLFormElement;
    const values = new FormData(form);
    // The values are a snapshot of this submit, so blanking a field afterwards does not change
    // what `values` gives. A name without an enabled field reads as ''.
    send(
      (name) => String(values.get(name) ?? ''),
      (name) => {
        // The name has to belong to a field inside this form, since the lookup gives null for any
        // other.
        (form.elements.namedItem(name) as HTMLInputElement).value = '';
      },
    );
  }
  return (
    <form class="folded-body" autocomplete="off" noValidate onSubmit={submit}>
      {children}
      <div class="server-buttons">
        <button class={isPrimary ? 'primary' : undefined} type="submit" disabled={isBusy}>
          {label}
        </button>
        {others}
      </div>
    </form>
  );
};

type InputProps = {
  readonly name: string;
  readonly label: string;
  readonly value?: string | number;
  readonly maxLength?: number;
  readonly isNumber?: boolean;
  readonly placeholder?: string;
};

/**
 * `name` is also the id that the label points to, so it must be unique in the whole page, folded
 * forms included. `value` is only the starting text.
 */
export const Input = ({ name, label, value, isNumber = false, ...attributes }: InputProps) => (
  <div class="field">
    <label for={name}>{label}</label>
    <input
      id={name}
      name={name}
      {...(isNumber ? { type: 'number' } : { type: 'text' })}
      defaultValue={value}
      autocomplete="off"
      spellcheck={false}
      {...attributes}
    />
  </div>
);

type ChoiceProps = {
  readonly name: string;
  readonly label: string;
  readonly options: readonly (readonly [value: string, label: string])[];
  /** Stands there when there is nothing to choose. */
  readonly none: string;
  readonly choose?: ((value: string) => void) | undefined;
};

/**
 * Without options the select is disabled, which keeps it out of FormData. With options the browser
 * preselects the first without a change event, so `choose` hears only of later changes.
 */
export const Choice = ({ name, label, options, none, choose }: ChoiceProps) => (
  <div class="field">
    <label for={name}>{label}</label>
    <select
      id={name}
      name={name}
      disabled={options.length === 0}
      onChange={({ currentTarget }) => choose?.(currentTarget.value)}
    >
      {options.length === 0 && <option value="">{none}</option>}
      {options.map(([value, text]) => (
        <option key={value} value={value}>
          {text}
        </option>
      ))}
    </select>
  </div>
);

export const RouteChoice = ({ name, model }: { readonly name: string; readonly model: GroupsModel }) => (
  <Choice
    name={name}
    label="Saved room route"
    options={model.routes.map(({ routeId }) => [routeId, routeId])}
    none="Read saved routes first"
  />
);

type RoomChoiceProps = Pick<ChoiceProps, 'name' | 'label' | 'choose'> & { readonly model: GroupsModel };

/**
 * Rooms that were not checked yet (null) and an empty list look the same here.
 */
export const RoomChoice = ({ model, ...choice }: RoomChoiceProps) => (
  <Choice {...choice} options={(model.rooms ?? []).map(roomOption)} none="Check saved rooms first" />
);

type Room = NonNullable<GroupsModel['rooms']>[number];
const roomOption = ({ session, name }: Room) => [session, roomLabel({ session, name })] as const;
/**
 * Only the label is shortened; the option's value keeps the whole session. 'Garden' with session
 * '0123456789abcdef' reads 'Garden (0123456789ab…)'.
 */
export const roomLabel = ({ session, name }: Pick<Room, 'session' | 'name'>): string =>
  `${name} (${session.slice(0, 12)}…)`;

type FoldedProps = {
  readonly title: string;
  readonly isOpen?: boolean;
  readonly children: ComponentChildren;
};

/** One of them is open at a time. */
export const Folded = ({ title, isOpen = false, children }: FoldedProps) => (
  <details class="folded" name="privateGroups" open={isOpen}>
    <summary>
      {title}
      <Icon name="chevron" />
    </summary>
    {children}
  </details>
);
