/*
 * Puts a question on the screen before something is signed and resolves to the person's answer.
 * The askers differ in how they word the question and whose persona they name; whatever is shown
 * goes through one `ask`, which refuses what must not be shown, opens the sheet, and looks at the
 * life again afterwards. The askers made by one call share `isOpen`, so a second question is
 * denied, not queued, while the first is up.
 */
import type { Clock } from '../../../lib/flow/clock.ts';
import { openSheet } from '../../../lib/ui/sheet.ts';
import { SheetPage } from '../../../lib/ui/sheet-page.tsx';
import type { RoomConsent } from './ceremonies/ceremony.ts';
import { type ConsentQuestion, invitationQuestion, registrationQuestion, scopeQuestion } from './groups-texts.ts';

type ConsentNeeds = {
  readonly document: Document;
  readonly clock: Clock;
  /** What is asked for ends with it, and so does the question. */
  readonly life: { readonly signal: AbortSignal; current(): boolean };
  /** The party for whom is signed, and the person who signs. */
  readonly principal: string;
  readonly persona: string;
};

type Answer = 'approve' | 'deny';

/** What was asked longer ago is not to be signed any more. */
const LONGEST_MS = 600_000;

/** Asks the person before anything is signed or registered in their name. Whatever is not a press on "Allow" is a no. */
export function createRoomConsent({ document, clock, life, principal, persona }: ConsentNeeds): RoomConsent {
  let isOpen = false;

  async function ask(whose: string, question: ConsentQuestion): Promise<Answer> {
    // Stands before the `try`, so a second question that is denied here does not reach the
    // `finally` and clear the flag of the one still open.
    if (isOpen || whose !== persona || !life.current() || document.hidden) return 'deny';
    isOpen = true;
    try {
      const answer = await askOnScreen(document, clock, life, question);
      // The life can end between the press and this check, and an approval must not outlast it.
      return life.current() ? answer : 'deny';
    } finally {
      isOpen = false;
    }
  }

  return {
    ask: (scope) => ask(scope.persona, scopeQuestion(scope)),

    async askInvitation({ persona: whose, principal, context }) {
      const { adminSetCommitment } = context;
      if (adminSetCommitment === undefined) return 'deny';
      const admins = { ...context, adminSetCommitment };
      return ask(whose, invitationQuestion({ purpose: 'issue', principal, context: admins }));
    },

    // The joiner signs here, so it is their persona that must equal ours; `principal` is the outer
    // one, while `askInvitation` takes it from its argument.
    askInviter: (context) => ask(context.joinerPersona, invitationQuestion({ purpose: 'accept', principal, context })),

    askRegistration: (request) => ask(persona, registrationQuestion(persona, request)),
  };
}

const askOnScreen = (
  document: Document,
  clock: Clock,
  life: ConsentNeeds['life'],
  question: ConsentQuestion,
): Promise<Answer> =>
  new Promise((resolve) => {
    const sheet = openSheet(document, {
      id: 'mlsRoomConsent',
      label: 'mlsRoomConsentTitle',
      alert: 'mlsRoomConsentText',
      focus: '#mlsRoomConsentDeny',
      closedBy: 'closerequest',
      life,
      view({ close }) {
        const answer = (chosen: Answer) => () => {
          // Resolves before closing, because closing calls the `onClose` handler that resolves to
          // 'deny', and a promise keeps its first answer.
          resolve(chosen);
          close();
        };
        return <Question question={question} answer={answer} />;
      },
    });
    sheet.onClose(() => resolve('deny'));
    // `later` returns its own cancel function, which runs on close, so no timer outlives an
    // answered question.
    sheet.onClose(clock.later(() => sheet.close(), LONGEST_MS));
  });

type QuestionProps = { readonly question: ConsentQuestion; readonly answer: (chosen: Answer) => () => void };

const Question = ({ question: { title, facts, note }, answer }: QuestionProps) => (
  <SheetPage
    id="mlsRoomConsentTitle"
    title="Allow this room permission?"
    buttons={
      <>
        <button id="mlsRoomConsentDeny" type="button" onClick={answer('deny')}>
          Deny
        </button>
        <button type="button" onClick={answer('approve')}>
          Allow
        </button>
      </>
    }
  >
    <div id="mlsRoomConsentText" class="room-consent">
      <h3>{title}</h3>
      <dl class="facts">
        {facts.map(([name, value]) => [
          <dt key={name}>{name}</dt>,
          <dd key={`${name} value`} class="key">
            {value}
          </dd>,
        ])}
      </dl>
      <p class="hint">{note}</p>
    </div>
  </SheetPage>
);
