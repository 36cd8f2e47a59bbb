import type { OperationOf } from '../../../../lib/chat/control-message.ts';
import { type Clock, nowSeconds, type Seconds } from '../../../../lib/flow/clock.ts';
import { createListeners } from '../../../../lib/flow/listeners.ts';
import type { KeeperLists } from '../../../../lib/session/agent/keeper-lists.ts';
import type { RoomSession } from '../../../../lib/session/room-session.ts';
import { beginningOf } from '../../conversation/text/message-words.ts';
import type { ControlReaders } from './read-control.ts';

/** Something that an agent may not do before somebody has agreed. */
export type AgentQuestion = {
  readonly id: string;
  /** The agent. */
  readonly from: string;
  readonly text: string;
  readonly options: readonly string[];
  readonly expiresAt: Seconds;
};

export type AgentQuestions = {
  /** Those that wait for this person: they may answer, and nobody has. */
  waiting(): readonly AgentQuestion[];
  onChange(listener: () => void): () => void;
  readonly readers: ControlReaders;
  close(): void;
};

export type AgentQuestionsNeeds = {
  readonly session: Pick<RoomSession, 'participant' | 'participants' | 'onChange'>;
  readonly keeper: Pick<KeeperLists, 'admins' | 'onChange'>;
  readonly clock: Clock;
  /** A member has answered. `verdict` is one of the options. */
  onAnswer(by: string, verdict: string, question: AgentQuestion, at: Seconds): void;
};

type Answer = Pick<OperationOf<'approval'>, 'verdict'> & { readonly by: string; readonly at: Seconds };
type Asked = { readonly question: AgentQuestion; isAnswered: boolean };

const USUAL_OPTIONS = ['approve', 'decline'];
/** Whoever asks without end covers nothing with it. */
const MOST_AT_ONCE = 3;
/** Timers count no further than a few weeks, and whoever asks may name any time. */
const LONGEST_WAIT_SECONDS = 3600;
const LONGEST_IN_A_LINE = 80;

export function createAgentQuestions({ session, keeper, clock, onAnswer }: AgentQuestionsNeeds): AgentQuestions {
  const changes = createListeners('questions of agents');
  /** Null for an id that two have used: an answer names no more than that, and would count for either question. */
  const asked = new Map<string, Asked | null>();
  /** Relays give the newest first, so an answer may come before its question. */
  const answers = new Map<string, readonly Answer[]>();
  /** By agent. They may have left since. */
  const owners = new Map<string, string>();
  let stopWaiting = () => {};

  const mayAnswer = (participant: string, { from }: AgentQuestion) =>
    keeper.admins.includes(participant) || owners.get(from) === participant;

  function settle(): void {
    for (const { participant, owner } of session.participants()) {
      if (owner?.strength === 'proof') owners.set(participant, owner.principal);
    }
    for (const each of asked.values()) {
      if (!each || each.isAnswered) continue;
      const { question } = each;
      const answer = answers
        .get(question.id)
        ?.find(
          ({ by, at, verdict }) =>
            at <= question.expiresAt && question.options.includes(verdict) && mayAnswer(by, question),
        );
      if (!answer) continue;
      each.isAnswered = true;
      onAnswer(answer.by, answer.verdict, question, answer.at);
    }
    changes.tell();
  }

  function waiting(): readonly AgentQuestion[] {
    const now = nowSeconds(clock);
    const open = [...asked.values()].flatMap((each) => (each && !each.isAnswered ? [each.question] : []));
    const own = open.filter((question) => question.expiresAt > now && mayAnswer(session.participant, question));
    stopWaiting();
    const next = Math.min(...own.map(({ expiresAt }) => expiresAt));
    if (own.length > 0) stopWaiting = clock.later(changes.tell, Math.min(next - now, LONGEST_WAIT_SECONDS) * 1000);
    return inTurns(own).slice(0, MOST_AT_ONCE);
  }

  const endings = [keeper.onChange(settle), session.onChange(settle), () => stopWaiting()];

  return {
    waiting,
    onChange: changes.add,
    readers: {
      'approval-request'({ id, text, options = USUAL_OPTIONS, expiresAt = Number.POSITIVE_INFINITY }, said) {
        const from = said.participant;
        const known = asked.get(id);
        if (known?.question.from === from) return;
        const question = { id, from, text, options, expiresAt };
        asked.set(id, known === undefined ? { question, isAnswered: false } : null);
        settle();
      },
      approval({ id, verdict }, { participant: by, sentAt: at }) {
        answers.set(id, [...(answers.get(id) ?? []), { by, verdict, at }]);
        settle();
      },
    },
    close() {
      for (const end of endings) end();
    },
  };
}

/** The first question of everybody, then the second: a thousand of one asker hide nobody else's. */
function inTurns(questions: readonly AgentQuestion[]): readonly AgentQuestion[] {
  const asked = new Map<string, number>();
  const turns = questions.map((question) => {
    const turn = asked.get(question.from) ?? 0;
    asked.set(question.from, turn + 1);
    return { question, turn };
  });
  return turns.sort((a, b) => a.turn - b.turn).map(({ question }) => question);
}

const VERDICTS: Readonly<Record<string, string>> = { approve: 'approved', decline: 'declined' };

/** As it stands between the messages. */
export function answerLine(by: string, verdict: string, agent: string, { text }: AgentQuestion): string {
  const did = VERDICTS[verdict] ?? `answered “${verdict}” to`;
  const said = text.length > LONGEST_IN_A_LINE ? `${beginningOf(text, LONGEST_IN_A_LINE - 3)}…` : text;
  return `${by} ${did} ${agent}’s request: ${said}`;
}
