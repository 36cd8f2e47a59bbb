import { render } from 'preact';
import { PersonAvatar } from '../../account/profile/person-avatar.tsx';
import { MetLine } from '../../people/met-line.tsx';
import type { Knock, KnockAnswer } from './knocks.ts';

const LABELS: Readonly<Record<KnockAnswer, string>> = {
  letIn: 'Let in',
  decline: 'Decline',
  retryDecline: 'Retry decline',
  dismiss: 'Dismiss',
};

/** The room at whose door the guests stand, where it is not in sight. */
export type RoomElsewhere = { readonly title: string; open(): void };

export function drawKnocks(
  element: HTMLElement,
  knocks: readonly Knock[],
  answer: (id: string, answer: KnockAnswer) => void,
  room: RoomElsewhere | null = null,
): void {
  render(
    knocks.map((knock) => (
      <Card key={knock.guest.id} {...knock} room={room} answer={(by) => answer(knock.guest.id, by)} />
    )),
    element,
  );
}

const Card = ({
  guest,
  name,
  evidence,
  status,
  answers,
  busy,
  room,
  answer,
}: Knock & { readonly room: RoomElsewhere | null; answer(by: KnockAnswer): void }) => (
  // biome-ignore lint/a11y/useSemanticElements: a fieldset would bring a frame and a legend along
  <div class="knock" role="group" aria-label={`${name}’s join request`}>
    <PersonAvatar pubkey={guest.account ?? guest.device} name={name} picture={null} />
    <div class="knock-words">
      <p>
        <strong dir="auto">{name}</strong> wants to join
        {room && (
          <>
            {' '}
            <strong dir="auto">{room.title}</strong>
          </>
        )}
        .
      </p>
      <MetLine met={guest.met} />
      {guest.warning && (
        <p class="error" dir="auto">
          {guest.warning}
        </p>
      )}
      <p class="hint">{evidence}</p>
      {status && (
        <p class={busy ? 'hint' : 'error'} role="status">
          {status}
        </p>
      )}
    </div>
    <div class="knock-buttons">
      {room && (
        <button type="button" onClick={room.open}>
          Open room
        </button>
      )}
      {answers.map((each) => (
        <button
          key={each}
          class={each === 'letIn' && !guest.warning ? 'primary' : undefined}
          type="button"
          disabled={busy}
          onClick={() => answer(each)}
        >
          {LABELS[each]}
        </button>
      ))}
    </div>
  </div>
);
