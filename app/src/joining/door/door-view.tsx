import { render } from 'preact';
import type { StillImage } from '../../../../lib/room/wire/roster-profile.ts';
import { draft } from '../../../../lib/ui/draft.ts';
import { Icon } from '../../../../lib/ui/icons.tsx';
import { RoomAvatar } from '../../../../lib/ui/room-avatar.tsx';
import type { JoinChoices } from '../../calls/join-choices.ts';
import { mayMoveFocus } from '../../shell/focus-unasked.ts';
import { JoinRequestForm } from '../asking/join-request-form.tsx';
import type { AwaitedPress, DoorForm, DoorModel } from './door-model.ts';

export type DoorRoom = {
  readonly roomId: string | null;
  readonly title: string;
  readonly project: { readonly name: string; readonly projectName: string; readonly image: StillImage | null } | null;
  /** What leads to the person's other personas is called, or null. */
  readonly switchPersona: string | null;
  /** What is on when they are in. */
  readonly call: JoinChoices;
  /** On all calls: there is nothing to choose. */
  readonly hidesAddress: boolean;
};

export type DoorActions = {
  /** With what stands in the name field, or null when there is none. */
  join(name: string | null): void;
  chooseCall(call: JoinChoices): void;
  signIn(): void;
  byNameAlone(): void;
  switchPersona(): void;
  /** Leaves the room for the list. */
  stop(): void;
  /** To the room before. */
  goBack(): void;
  /** Opens the link once more. */
  retry(): void;
};

export function hideDoor(element: HTMLElement): void {
  element.hidden = true;
  render(null, element);
}

export function drawDoor(element: HTMLElement, room: DoorRoom, model: DoorModel, actions: DoorActions): void {
  const { title, lead, problem, form, retry, goBack, stop, request, awaited, isFinal } = model;
  element.hidden = false;
  render(
    <>
      <nav id="roomNav" class="door-nav">
        <button id="doorToRooms" class="icon-button" type="button" aria-label="Back to rooms" onClick={actions.stop}>
          <Icon name="back" />
        </button>
      </nav>
      <div class={form || retry || request || awaited || isFinal ? 'door-card' : 'door-card opening'}>
        <RoomAvatar id="arrivalAvatar" roomId={room.roomId} title={room.title} logo={room.project?.image ?? null} />
        <h1 id="arrivalTitle">{title}</h1>
        {room.project && (
          <p id="arrivalProject" class="hint" dir="auto">
            {room.project.name} · {room.project.projectName}
          </p>
        )}
        {problem && !form && <p class="door-problem">{problem}</p>}
        {lead && <p id="arrivalLead">{lead}</p>}
        {form && <JoinForm {...form} room={room} problem={problem} actions={actions} />}
        {form && !form.busy && room.switchPersona && (
          <button id="doorPersonas" class="door-instead" type="button" onClick={actions.switchPersona}>
            {room.switchPersona}
          </button>
        )}
        {request && <JoinRequestForm {...request} />}
        {awaited && <Awaited {...awaited} stop={awaited.stop ?? actions.stop} />}
        {retry && (
          <button class="primary" type="button" onClick={actions.retry}>
            {retry}
          </button>
        )}
        {goBack && (
          <button id="returnToPreviousRoom" class={isFinal && 'primary'} type="button" onClick={actions.goBack}>
            {goBack}
          </button>
        )}
        {stop && (
          <button
            id="stopOpening"
            class={isFinal && !goBack ? 'primary' : undefined}
            type="button"
            onClick={actions.stop}
          >
            {stop}
          </button>
        )}
      </div>
    </>,
    element,
  );
}

const Awaited = ({ text, hint, digits, stop }: AwaitedPress & { stop(): void }) => (
  <div class="waits" role="status">
    <span class="waits-for">
      <Icon name="devices" />
    </span>
    <p>
      <strong>{text}</strong>
    </p>
    {digits && <p class="waits-digits">{digits}</p>}
    <p class="hint">{hint}</p>
    <button id="stopWaiting" type="button" onClick={stop}>
      Stop
    </button>
  </div>
);

type JoinFormProps = DoorForm & {
  readonly room: DoorRoom;
  readonly problem: string | null;
  readonly actions: DoorActions;
};

function JoinForm({ button, busy, name, instead, room, problem, actions }: JoinFormProps) {
  const submit = (event: SubmitEvent) => {
    event.preventDefault();
    const field = (event.currentTarget as HTMLFormElement).querySelector<HTMLInputElement>('#displayName');
    actions.join(field?.value ?? null);
  };

  return (
    <form id="joinRoomForm" class="door-form" aria-busy={busy} onSubmit={submit} noValidate>
      {name && <NameField {...name} busy={busy} />}
      {problem && <p class="door-problem">{problem}</p>}
      <button id="join" class="primary" type="submit" disabled={busy}>
        {button}
      </button>
      {instead === 'signIn' && (
        <button id="joinNostr" class="door-instead" type="button" onClick={actions.signIn}>
          Sign in with Nostr
        </button>
      )}
      {instead === 'byNameAlone' && (
        <button id="joinVisitor" class="door-instead" type="button" onClick={actions.byNameAlone}>
          Join with just a name instead
        </button>
      )}
      {!busy && <CallChoices {...room} choose={actions.chooseCall} />}
    </form>
  );
}

const CALL_CHOICES: readonly (readonly [choice: keyof JoinChoices, id: string, label: string])[] = [
  ['mic', 'joinMic', 'With my microphone on'],
  ['camera', 'joinCamera', 'With my camera on'],
  ['relayOnly', 'joinRelayOnly', 'Hide my IP address on calls'],
];

type CallChoicesProps = Pick<DoorRoom, 'call' | 'hidesAddress'> & { choose(call: JoinChoices): void };

const CallChoices = ({ call, hidesAddress, choose }: CallChoicesProps) => (
  <details class="door-call">
    <summary>Go straight into the call</summary>
    {CALL_CHOICES.filter(([choice]) => choice !== 'relayOnly' || !hidesAddress).map(([choice, id, label]) => (
      <label key={id} class="choice">
        <input
          id={id}
          type="checkbox"
          checked={call[choice]}
          onChange={({ currentTarget }) => choose({ ...call, [choice]: currentTarget.checked })}
        />
        {label}
      </label>
    ))}
  </details>
);

/** Far more than a name may have: it is shortened where it is read, by what people see as characters. */
const MAX_TYPED = 64;

function NameField({ text, hint, problem, busy }: NonNullable<DoorForm['name']> & { readonly busy: boolean }) {
  return (
    <div id="doorName" class="field">
      <label for="displayName">Your name</label>
      <input
        id="displayName"
        ref={draft(text)}
        maxLength={MAX_TYPED}
        autocomplete="nickname"
        readOnly={busy}
        aria-invalid={problem !== null}
        aria-describedby="displayNameHint"
      />
      <p id="displayNameHint" class={problem ? 'error' : 'hint'} hidden={!problem && !hint}>
        {problem ?? hint}
      </p>
    </div>
  );
}

/** Puts the person where they go on. */
export function focusNext(element: HTMLElement): void {
  element.querySelector<HTMLElement>('.door-form :is(input, .primary)')?.focus({ preventScroll: true });
}

/** The same without being asked. */
export function focusDoor(element: HTMLElement): void {
  if (mayMoveFocus(element.ownerDocument)) focusNext(element);
}
