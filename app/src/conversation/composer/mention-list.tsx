import { shortNpub } from '../../account/short-npub.ts';
import type { MentionList as Listed } from './mention-picker.ts';

export const MENTIONS_ID = 'mentions';
export const choiceId = (index: number) => `composer-choice-${index}`;

type ListProps = { readonly list: Listed; pick(index: number): void };

/** Over the message box, which keeps the focus. */
export const MentionList = ({ list: { choices, at }, pick }: ListProps) => (
  <div id={MENTIONS_ID} class="menu mentions" role="listbox" aria-label="People and agents in this room">
    {choices.map(({ name, participant, agent, isShared }, index) => (
      <button
        key={participant ?? name}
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
        <strong dir="auto">{name}</strong>
        <span>{noteOf(participant, agent, isShared)}</span>
      </button>
    ))}
  </div>
);

function noteOf(participant: string | null, agent: boolean, isShared: boolean): string {
  if (participant === null) return 'Everyone in this room, including agents';
  return [agent ? 'Agent' : '', isShared ? shortNpub(participant) : ''].filter(Boolean).join(' · ');
}
