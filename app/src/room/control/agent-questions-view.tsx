import { render } from 'preact';
import { useState } from 'preact/hooks';
import { messageOf } from '../../../../lib/message-of.ts';
import { PersonAvatar } from '../../account/profile/person-avatar.tsx';
import { worksFor } from '../../conversation/log/works-for.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import type { AgentQuestion, AgentQuestions } from './agent-questions.ts';
import type { RoomControl } from './room-control.ts';

/** Shows above the conversation what agents ask this person. */
export function showQuestions(
  room: OpenRoom,
  element: HTMLElement,
  questions: AgentQuestions,
  { sayToRoom, labels }: Pick<RoomControl, 'sayToRoom' | 'labels'>,
): void {
  const { session, page, say } = room;

  async function answer({ id }: AgentQuestion, verdict: string): Promise<void> {
    try {
      await sayToRoom({ op: 'approval', id, verdict });
      say({ kind: 'done', text: `Answered ${verdict}.` });
    } catch (error) {
      say({ kind: 'problem', text: messageOf(error) });
    }
  }

  page.stage.whileShown(room, (shown) => {
    function draw(): void {
      const waiting = questions.waiting();
      const label = waiting.length > 0 ? labels() : String;
      render(
        waiting.map((question) => {
          const { owner } = session.participants().find(({ participant }) => participant === question.from) ?? {};
          return (
            <Question
              key={question.id}
              question={question}
              name={label(question.from)}
              owner={owner ? worksFor(owner, label) : null}
              answer={(verdict) => answer(question, verdict)}
            />
          );
        }),
        element,
      );
    }
    shown.onClose(questions.onChange(draw));
    shown.onClose(() => render(null, element));
    draw();
  });
}

type QuestionProps = {
  readonly question: AgentQuestion;
  readonly name: string;
  readonly owner: ReturnType<typeof worksFor> | null;
  answer(verdict: string): Promise<void>;
};

function Question({ question: { from, text, options }, name, owner, answer }: QuestionProps) {
  const [isBusy, setBusy] = useState(false);
  return (
    // biome-ignore lint/a11y/useSemanticElements: a fieldset would bring a frame and a legend along
    <div class="knock" role="group" aria-label={`${name} asks`}>
      <PersonAvatar pubkey={from} name={name} picture={null} />
      <div class="knock-words">
        <p class="hint">
          <strong dir="auto">{name}</strong> {owner && <span title={owner.title}>{owner.text} </span>}asks:
        </p>
        <p dir="auto">{text}</p>
      </div>
      <div class="knock-buttons">
        {options.map((verdict) => (
          <button
            key={verdict}
            type="button"
            disabled={isBusy}
            onClick={async () => {
              setBusy(true);
              await answer(verdict);
              setBusy(false);
            }}
          >
            {verdict}
          </button>
        ))}
      </div>
    </div>
  );
}
