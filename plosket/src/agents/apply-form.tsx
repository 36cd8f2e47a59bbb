/*
 * Lets a person pick which parts of an agent's result are written to the card. The result is read
 * as a set of proposed field changes, or as a plain comment when it has no such form, and shown
 * beside the card's present values. The first click on apply fixes the ticked fields, the card's
 * values and the identity of the result in one binding, and later clicks reuse it. A check that
 * the result is still the accepted one goes along to the function that does the writing.
 */
import { useRef, useState } from 'preact/hooks';
import type { Assignment } from '../../../lib/assignments/transitions.ts';
import { applyReviewedAgentResult } from '../../../lib/board/agents/apply-result.ts';
import type { ApplicationBinding } from '../../../lib/board/agents/binding.ts';
import { isLiveColumn } from '../../../lib/board/agents/board-at-work.ts';
import { recordHash } from '../../../lib/board/agents/checks.ts';
import type { CardDisclosure } from '../../../lib/board/agents/disclosure.ts';
import { LONGEST_COMMENT, type ProposalChange, parseResultEvidence } from '../../../lib/board/agents/proposal.ts';
import type { CardSnapshot } from '../../../lib/board/view.ts';
import { messageOf } from '../../../lib/message-of.ts';
import { type AgentDesk, assignmentOf, cardOf, isAsOffered, isReady } from './desk.ts';
import type { AgentSheetProps } from './sheet-parts.ts';

type Result = NonNullable<Assignment['result']>;

type ApplyFormProps = AgentSheetProps & {
  readonly offer: CardDisclosure;
  readonly assignment: Assignment;
  readonly result: Result;
  /** Leaves it, so that it can be looked at anew. */
  close(): void;
};

type Field = keyof ProposalChange;

const FIELDS: Readonly<Record<Field, string>> = {
  title: 'Title',
  description: 'Description',
  dueDate: 'Due date',
  status: 'List',
  comment: 'Comment',
};

/**
 * Four minutes, counted from the first click on apply, when the binding is made.
 */
const APPROVAL_MS = 240_000;
const NOTHING = 'Select the changes you approve';
const COLUMN_GONE = 'The proposed column is unavailable. Ask the agent for a new result.';

/** Plain words become a comment. */
function proposalOf({ id, summary, evidence }: Result): ProposalChange {
  // The cut applies to the whole comment, so the evidence at the end is what gets lost first.
  const comment = `Agent result ${id.slice(0, 12)}…: ${summary}\n${evidence}`.slice(0, LONGEST_COMMENT);
  // The comment is the fallback for evidence that yields no proposal. Evidence can also make the
  // parser throw, which the form catches and shows in place of the table.
  return parseResultEvidence(evidence) ?? { comment };
}

/** Shows what an agent would change on the card. Only what the person ticks is written there. */
export function ApplyForm({ desk, offer, assignment, result, isBusy, request, close }: ApplyFormProps) {
  // Starts empty, so no proposed change is approved beforehand.
  const [ticked, setTicked] = useState<readonly Field[]>([]);
  const card = cardOf(desk);
  // Survives redraws without causing one, so that trying again after a failure sends the same
  // request id.
  const approved = useRef<ApplicationBinding | null>(null);
  const { columns, status } = desk.session.snapshot();
  // The early returns stand below the hooks, which must run in the same order on each render.
  if (!card) return null;
  let proposal: ProposalChange;
  try {
    proposal = proposalOf(result);
  } catch (error) {
    return <p role="alert">{messageOf(error)}</p>;
  }
  // A proposal without a status moves nothing and passes. One that names a column no longer live
  // stops the whole form, its other fields included.
  if (proposal.status !== undefined && !isLiveColumn(columns, proposal.status))
    return <p role="alert">{COLUMN_GONE}</p>;
  const fields = Object.keys(proposal) as Field[];
  // Falls back to the bare id for a column that is not in the snapshot.
  const nameOf = (columnId: string) => columns.find(({ id }) => id === columnId)?.name ?? columnId;
  // An empty value reads "None", except that an empty description stays blank. A status is shown
  // by the name of its column.
  const shown = (field: Field, value: string | null | undefined) =>
    field === 'status' && value ? nameOf(value) : value || (field === 'description' ? '' : 'None');

  async function apply(): Promise<void> {
    // Goes through the fields in the order of the proposal, not of the ticking. Ticking the due
    // date and then the title still gives title first, and the text comparison below depends on
    // that.
    const change: ProposalChange = Object.fromEntries(
      fields.flatMap((field) => (ticked.includes(field) ? [[field, proposal[field]]] : [])),
    );
    if (ticked.length === 0 || !card) throw new Error(NOTHING);
    // Made once and then kept, so a repeated click has the same request id, time limit and
    // expected card values.
    approved.current ??= bindingFor(desk, { offer, assignment, result, card, change });
    const binding = approved.current;
    // If only the title was ticked at the first click and the due date is added before the second,
    // this throws. Ticking the same fields as before lets it through again.
    if (JSON.stringify(binding.change) !== JSON.stringify(change)) {
      throw new Error('This saved request has different selections. Review again.');
    }
    // The check is handed over as a function, so it looks at the desk when it is called, not at
    // the moment of the click.
    await applyReviewedAgentResult(desk, binding, () => isStillSo(desk, offer, binding));
  }

  return (
    <>
      <h4>Review exact card changes</h4>
      <p class="hint">
        Only selected fields change. Acceptance in the room is already recorded; applying to the board has its own
        permission and receipt.
      </p>
      <table>
        <caption>Select each change you approve</caption>
        <thead>
          <tr>
            {['Approve', 'Field', 'Before', 'After'].map((heading) => (
              <th key={heading} scope="col">
                {heading}
              </th>
            ))}
          </tr>
        </thead>
        <tbody>
          {fields.map((field) => (
            <tr key={field}>
              <td>
                <input
                  type="checkbox"
                  aria-label={`Approve ${FIELDS[field].toLowerCase()}`}
                  checked={ticked.includes(field)}
                  onChange={({ currentTarget: { checked } }) =>
                    setTicked(checked ? [...ticked, field] : ticked.filter((each) => each !== field))
                  }
                />
              </td>
              <td>{FIELDS[field]}</td>
              <td dir="auto">{field === 'comment' ? 'New comment' : shown(field, card[field])}</td>
              <td dir="auto">{shown(field, proposal[field])}</td>
            </tr>
          ))}
        </tbody>
      </table>
      <button class="primary" type="button" disabled={isBusy || status !== 'saved'} onClick={() => void request(apply)}>
        Apply selected changes to this card
      </button>
      <button class="link-button" type="button" disabled={isBusy} onClick={close}>
        Review again
      </button>
    </>
  );
}

type Approved = Pick<ApplyFormProps, 'offer' | 'assignment' | 'result'> & {
  /**
   * The card as it was drawn, which is what the person compared the proposal with.
   */
  readonly card: CardSnapshot;
  readonly change: ProposalChange;
};

/**
 * Ties the approval to one result and one state of the card. `expected` records the four card
 * fields as the person saw them, ticked or not, and `source` names the assignment, attempt, head
 * and content hash from which the change comes.
 */
function bindingFor(desk: AgentDesk, { offer, assignment, result, card, change }: Approved): ApplicationBinding {
  const { id: associationId, person, device, boardId, cardId, room, disclosureHash, operation } = offer;
  const { title, description, dueDate, status } = card;
  return {
    requestId: crypto.randomUUID(),
    person,
    device,
    boardId,
    cardId,
    approvedUntil: desk.clock.nowMs() + APPROVAL_MS,
    source: {
      room,
      assignment: assignment.id,
      attempt: assignment.attempt,
      head: assignment.head,
      result: result.id,
      resultHash: recordHash(result),
      owner: operation.owner,
      ownerDevice: `${operation.ownerDevice}`,
      disclosureHash,
      associationId,
    },
    expected: { title, description, dueDate, status },
    change,
  };
}

/** The result is the one that was accepted. */
function isStillSo(desk: AgentDesk, offer: CardDisclosure, { source }: ApplicationBinding): boolean {
  // A desk that is not ready counts as a no, as does an assignment that cannot be found.
  const assignment = isReady(desk) ? assignmentOf(desk, offer) : null;
  if (assignment?.status !== 'accepted' || !assignment.result || !isAsOffered(assignment, offer)) return false;
  const { head, attempt, result } = assignment;
  // Head and attempt show that the assignment has not moved on, and the hash that the result's
  // content is the one recorded in the binding. One difference is enough to refuse.
  return head === source.head && attempt === source.attempt && recordHash(result) === source.resultHash;
}
