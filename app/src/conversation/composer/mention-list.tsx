import { shortNpub } from '../../account/short-npub.ts';
import type { MentionList as Listed } from './mention-picker.ts';

export const MENTIONS_ID = 'mentions';
export const choiceId = (index: number) => `composer-choice-${index}`;

type ListProps = { readonly list: Listed; pick(index: number): void };

/** Over the message box, which keeps the focus. */
export const MentionList = ({ list: { choices, at }, pick }: ListProps) => (
  <div id={MENTIONS_ID} class="menu mentions" role="listbox" aria-label="People and agents in this room">
    {choices.map((choice, index) => (
      <button
        key={keyOf(choice)}
        ref={(element) => {
          if (index === at) element?.scrollIntoView({ block: 'nearest' });
        }}
        id={choiceId(index)}
        type="button"
        role="option"
        tabIndex={-1}
        aria-selected={index === at}
        onPointerDown={(event) => event.preventDefault()}
        onClick={() => pick(index)}
      >
        <strong dir="auto">{'label' in choice ? choice.label : choice.name}</strong>
        <span>{noteOf(choice)}</span>
      </button>
    ))}
  </div>
);

type Choice = Listed['choices'][number];

const keyOf = (choice: Choice) =>
  'label' in choice ? `${choice.participant} ${choice.id}` : (choice.participant ?? choice.name);

function noteOf(choice: Choice): string {
  if ('label' in choice) return `^${choice.id} · ${choice.agent}`;
  const { participant, agent, isShared } = choice;
  if (participant === null) return 'Everyone in this room, including agents';
  return [agent ? 'Agent' : '', isShared ? shortNpub(participant) : ''].filter(Boolean).join(' · ');
}
