/*
 * Lists what became of each saved offer of the card in this room, and lets the person decide on
 * it. Each offer is matched with the room's assignment, and that match picks what is drawn: a
 * retry, a notice that they differ, or the progress with the decisions its status allows. Sending
 * goes through the sheet's request function, which blocks the buttons meanwhile and reloads the
 * kept work. Only small choices, such as which saved request is being looked at, live in the
 * components.
 */
import { useState } from 'preact/hooks';
import type { Assignment } from '../../../lib/assignments/transitions.ts';
import type { CardDisclosure } from '../../../lib/board/agents/disclosure.ts';
import { LONGEST_ANSWER, LONGEST_REASON, type RoomDecision } from '../../../lib/board/agents/room-action.ts';
import { formatFullTime } from '../../../lib/ui/dates.ts';
import { ApplyForm } from './apply-form.tsx';
import { Exactly, ExactRecord } from './audience.tsx';
import { decisionOn, sendDecision } from './decision.ts';
import { actionOf, assignmentOf, isAsOffered, isReady } from './desk.ts';
import { sendOffer } from './offer.ts';
import { Field, OFFER_ONLY } from './offer-form.tsx';
import type { AgentSheetProps } from './sheet-parts.ts';

/** What has become of the card in this room, an offer each. */
export function AgentWork(props: AgentSheetProps) {
  const { desk, kept } = props;
  const { isReady: isLoaded, incomplete, unsent, error } = desk.room.log.snapshot();
  // Loading comes first: until the log is ready, nothing is said about gaps in its history.
  const state = !isLoaded
    ? 'Assignment history is loading. Decisions are unavailable.'
    : incomplete.length > 0
      ? 'Current authenticated history is loaded; older history may be incomplete.'
      : null;
  return (
    <section aria-labelledby="agent-work">
      <h3 id="agent-work">This card’s room assignments</h3>
      {state && <p class="hint">{state}</p>}
      {error && <p class="hint">{error}</p>}
      {unsent.length > 0 && (
        <p class="hint">{unsent.length} room send(s) awaiting confirmation. Keep the saved request when retrying.</p>
      )}
      {kept.offers.length === 0 && (
        <p class="hint">No card disclosure has been saved for this room and installation.</p>
      )}
      {kept.offers.map((offer) => (
        <article key={offer.id}>
          <h4 dir="auto">{offer.operation.objective}</h4>
          <Offered {...props} offer={offer} />
        </article>
      ))}
    </section>
  );
}

type OfferProps = AgentSheetProps & { readonly offer: CardDisclosure };

function Offered(props: OfferProps) {
  const { desk, offer } = props;
  // The order of the two checks matters. No assignment leads to the saved request and a retry; one
  // that differs from the offer, for instance because it has another owner, gets only a notice and
  // no buttons. Everything further down can rely on a matching assignment.
  const assignment = assignmentOf(desk, offer);
  if (!assignment) return <Unconfirmed {...props} />;
  if (!isAsOffered(assignment, offer)) {
    return <p>Assignment no longer matches this disclosure. Review it in the origin room.</p>;
  }
  // Decisions need an open desk with a loaded log, and the person must be the assignment's
  // creator. An accepted result does not wait for that check, so what was applied stays readable
  // while the room is closed.
  const { status, attempt, progress, next, question, result, stop } = assignment;
  return (
    <>
      <p>
        Room status: {status}. Attempt {attempt}.
      </p>
      {progress && <p dir="auto">{progress}</p>}
      {next && <p dir="auto">Next: {next}</p>}
      {question && <p dir="auto">Question: {question}</p>}
      {result && (
        <>
          <p dir="auto">{result.summary}</p>
          <Exactly label="Signed result evidence" text={result.evidence} />
        </>
      )}
      {stop && (
        <p dir="auto">
          Stop requested: {stop.reason}. Termination is confirmed only when the room status records release.
        </p>
      )}
      {isReady(desk) && assignment.creator === desk.person && <Decisions {...props} assignment={assignment} />}
      {status === 'accepted' && <Applied {...props} assignment={assignment} />}
      <SavedDecisions {...props} assignment={assignment} />
    </>
  );
}

type AssignmentProps = OfferProps & { readonly assignment: Assignment };

/**
 * The status picks the controls: blocked takes an answer, review takes a verdict on the result,
 * and both of them, like offered and running, can be stopped. In any other status nothing is
 * drawn.
 */
function Decisions({ desk, offer, assignment, audience, isBusy, words, request }: AssignmentProps) {
  const { status, result } = assignment;
  // The start of the offer's id is part of the draft's name, so that two offers of the same card
  // do not share a text: one writes to "Answer (1a2b3c4d)", the other to "Answer (5e6f7a8b)".
  const written = (what: string) => words(`${what} (${offer.id.slice(0, 8)})`);
  const [answer, rejection, reason] = [written('Answer'), written('Reason to reject'), written('Reason to stop')];

  async function decide(operation: RoomDecision, note?: typeof answer): Promise<void> {
    // Made once per click, with a fresh id and the head that was on screen. If the assignment has
    // moved on before it is sent, sending refuses it.
    const action = decisionOn(offer, assignment, operation);
    // The text is forgotten only after success. After a failure, or when another request was still
    // running, it stays in the field.
    if (await request(() => sendDecision(desk, { offer, action, audience }))) note?.forget();
  }
  const button = (label: string, run: () => Promise<void>, look?: string) => (
    <button class={look} type="button" disabled={isBusy} onClick={() => void run()}>
      {label}
    </button>
  );

  return (
    <>
      {status === 'blocked' && (
        <>
          <Field label="Your answer (shared with this room)" most={LONGEST_ANSWER} words={answer} />
          {button('Send answer', () => decide({ op: 'answer', text: answer.text }, answer), 'primary')}
        </>
      )}
      {status === 'review' && result && (
        <>
          {button('Accept this result in the room', () => decide({ op: 'accept', result: result.id }), 'primary')}
          <Field
            label="Reason for rejecting this result (shared with this room)"
            most={LONGEST_REASON}
            words={rejection}
          />
          {button('Reject this result', () =>
            decide({ op: 'reject', result: result.id, reason: rejection.text }, rejection),
          )}
        </>
      )}
      {['offered', 'running', 'blocked', 'review'].includes(status) && (
        <details>
          <summary>Stop this work</summary>
          <Field label="Reason for stopping (shared with this room)" most={LONGEST_REASON} words={reason} />
          {button('Request cancellation', () => decide({ op: 'stop', purpose: 'cancel', reason: reason.text }, reason))}
        </details>
      )}
    </>
  );
}

function Applied(props: AssignmentProps) {
  const { kept, offer, assignment } = props;
  // Stays above the early returns, since hooks have to run in the same order on each drawing.
  const [isReviewing, setReviewing] = useState(false);
  const { result } = assignment;
  // Both the offer and the result have to match, so a receipt for an earlier result of the same
  // offer does not pass for this one.
  const receipt = kept.receipts.find(({ source }) => source.associationId === offer.id && source.result === result?.id);
  if (!result) return null;
  // A receipt takes the place of the button, so a result that was applied is not offered for
  // applying again. Its time is divided by 1000 before formatting: 1800000000000 becomes
  // 1800000000.
  if (receipt) {
    return (
      <p>
        Approved card application saved locally at {formatFullTime(receipt.savedAt / 1000)}. Shared board delivery
        follows normal sync.
      </p>
    );
  }
  if (isReviewing) return <ApplyForm {...props} result={result} close={() => setReviewing(false)} />;
  return (
    <button class="primary" type="button" onClick={() => setReviewing(true)}>
      Review changes to this card
    </button>
  );
}

/** Decisions that the room has not heard of, and that still fit. */
function SavedDecisions({ desk, kept, offer, assignment, audience, isBusy, request }: AssignmentProps) {
  // Holds the id of one decision, so opening another folds the one before.
  const [reviewed, review] = useState<string | null>(null);
  // A saved decision fits only while the head is the one it was made for. Kept at head A, it drops
  // out of the list as soon as the assignment reaches head B, which includes the case that the
  // room took this very decision.
  const waiting = kept.actions.filter(
    ({ associationId, expectedHead }) => associationId === offer.id && expectedHead === assignment.head,
  );
  return waiting.map((action) => {
    const { op } = action.operation;
    // The first click only shows the exact record; the button that sends it appears after that.
    if (reviewed !== action.id) {
      return (
        <button key={action.id} type="button" onClick={() => review(action.id)}>
          Review saved {op}
        </button>
      );
    }
    // Sends the kept action itself, with its old id, where the buttons above would make a new
    // request. The audience is the one last looked at, and sending stops if the members differ
    // from it by then.
    return (
      <div key={action.id}>
        <ExactRecord label="Exact saved room decision preview" record={action.operation} />
        <button
          class="primary"
          type="button"
          disabled={isBusy}
          onClick={() => void request(() => sendDecision(desk, { offer, action, audience }))}
        >
          Send reviewed saved {op}
        </button>
      </div>
    );
  });
}

/** An offer that the room does not show, or not yet. */
function Unconfirmed({ desk, offer, audience, isBusy, request }: OfferProps) {
  // Until this is set, the saved request can be read but not sent.
  const [isReviewing, setReviewing] = useState(false);
  const { operation } = offer;
  // Looked up anew in what the agent's device offers now, as its actions may have changed since
  // the request was saved.
  const action = actionOf(desk, operation) ?? null;
  // An offer that names no action can be sent as it is. One that names an action needs that action
  // to be found: if the device no longer lists it, the person is told to make a new disclosure and
  // gets no button to send.
  const isUsable = !operation.action || action !== null;
  return (
    <>
      <p>Disclosure saved; receipt in the room is unconfirmed.</p>
      <ExactRecord
        label={isReviewing ? 'Exact saved disclosure preview' : 'Saved room disclosure'}
        record={operation}
      />
      {!isReviewing && (
        <button type="button" onClick={() => setReviewing(true)}>
          Review saved disclosure again
        </button>
      )}
      {isReviewing && !isUsable && <p>The saved action is unavailable or incompatible. Review a new disclosure.</p>}
      {isReviewing && isUsable && (
        <>
          <Exactly label="Current action definition" text={action ? JSON.stringify(action, null, 2) : OFFER_ONLY} />
          <p class="hint">Review the current audience and action before retrying this unchanged saved request.</p>
          <button
            class="primary"
            type="button"
            disabled={isBusy}
            onClick={() => void request(() => sendOffer(desk, { offer, action, audience }))}
          >
            Send this reviewed saved disclosure
          </button>
        </>
      )}
    </>
  );
}
