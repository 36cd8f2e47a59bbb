import { render } from 'preact';
import { PersonAvatar } from '../../account/profile/person-avatar.tsx';
import { labelsToDecide } from '../../conversation/log/person-label.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import type { KeyChecks } from './key-checks.ts';

/** A card for each person who waits for this one to compare words, while the room is on screen. */
export function showCheckCards(
  room: OpenRoom,
  element: HTMLElement,
  checks: Pick<KeyChecks, 'asking' | 'compare' | 'onChange'>,
): void {
  const { session, page } = room;

  function draw(): void {
    const label = labelsToDecide(session);
    const cards = checks
      .asking()
      .map((participant) => (
        <Card
          key={participant}
          participant={participant}
          name={label(participant)}
          compare={() => checks.compare(participant, '')}
        />
      ));
    render(cards, element);
  }

  page.stage.whileShown(room, (shown) => {
    shown.onClose(checks.onChange(draw));
    shown.onClose(() => render(null, element));
    draw();
  });
}

type CardProps = { readonly participant: string; readonly name: string; compare(): void };

const Card = ({ participant, name, compare }: CardProps) => (
  // biome-ignore lint/a11y/useSemanticElements: a fieldset would bring a frame and a legend along
  <div class="knock" role="group" aria-label={`${name}’s word check`}>
    <PersonAvatar pubkey={participant} name={name} picture={null} />
    <div class="knock-words">
      <p>
        <strong dir="auto">{name}</strong> asks to compare words.
      </p>
      <p class="hint">It shows whether you really see each other.</p>
    </div>
    <div class="knock-buttons">
      <button class="primary" type="button" onClick={compare}>
        Compare words
      </button>
    </div>
  </div>
);
