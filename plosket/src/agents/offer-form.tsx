/*
 * Renders the form that turns a card into an offer to an agent, and takes it through preparing,
 * reviewing and sending. When hosted, submitting prepares and sends in one go. Otherwise
 * submitting only stores a prepared offer, shows its exact record, and a second button sends that
 * same object. An edit drops the review, and each render asks again whether the reviewed offer
 * still matches the room and card.
 */
import { useId, useLayoutEffect, useRef, useState } from 'preact/hooks';
import type { AgentAction } from '../../../lib/chat/agent-actions.ts';
import { messageOf } from '../../../lib/message-of.ts';
import { FieldError } from '../board/field-error.tsx';
import { ExactRecord } from './audience.tsx';
import { cardOf, type Installation, installations } from './desk.ts';
import {
  LONGEST_CRITERIA,
  LONGEST_INPUT,
  LONGEST_OBJECTIVE,
  prepareOffer,
  type ReviewedOffer,
  sendOffer,
  whyNotToSend,
  wordsFor,
} from './offer.ts';
import type { AgentSheetProps, Words } from './sheet-parts.ts';

/**
 * Labels the empty value of the action list, which stands for an offer without an action.
 */
export const OFFER_ONLY = 'Offer only — no execution action';
const NO_AGENT = 'No admitted agent installation is advertised. Plosket cannot offer this card yet.';
const NO_ACTION = 'Choose an advertised action before assigning to an agent';
const EXACTLY = 'Review this exact room-visible content. Comments, checklist, files and other cards are excluded.';

const NO_OBJECTIVE = 'Say what the agent is to do.';
const NO_CRITERIA = 'Say what will count as done.';

/**
 * One pubkey may be present on several devices, so the key needs both parts to tell installations
 * apart.
 */
const keyOf = ({ pubkey, device }: Installation) => `${pubkey}/${device}`;

/** The one that was chosen, or the only one. */
const chosenOf = <Each,>(all: readonly Each[], isChosen: (each: Each) => boolean): Each | undefined =>
  all.find(isChosen) ?? (all.length === 1 ? all[0] : undefined);

/** Hands the card to an agent. What was typed stays, whatever changes in the room meanwhile. */
export function OfferForm({ desk, isHosted, kept, audience, see, isBusy, words, say, request }: AgentSheetProps) {
  // Empty until the person picks one, and then chosenOf falls back to a sole installation. With
  // two installations and no pick, no agent is chosen.
  const [agentKey, setAgent] = useState('');
  // Null means nothing was picked, so a sole action is taken by itself. An empty string means the
  // person picked the offer without an action, and that choice has to be kept apart from null.
  const [actionId, setAction] = useState<string | null>(null);
  const [hasDescription, setDescription] = useState(false);
  // Holds the offer as it was prepared, with its ids and hashes, so that what is sent is what was
  // shown and not a fresh one.
  const [reviewed, setReviewed] = useState<ReviewedOffer | null>(null);
  /** The first field that is still to be filled in. */
  const [gap, setGap] = useState<{ readonly id: string; readonly text: string } | null>(null);
  const form = useRef<HTMLFormElement>(null);
  // Runs after the invalid mark is in the page. The fold is opened first, since a field inside
  // closed details cannot take focus. Each failed submit sets a new object as the gap, so focus
  // returns even when the same field is still empty.
  useLayoutEffect(() => {
    const field = form.current?.querySelector<HTMLElement>('[aria-invalid="true"]');
    const folded = field?.closest('details');
    if (folded) folded.open = true;
    field?.focus();
  }, [gap]);
  const card = cardOf(desk);
  // Stays below the hooks above, because they have to run in the same order on each render, with
  // or without a card.
  if (!card) return null;
  const agents = installations(desk);
  const agent = chosenOf(agents, (each) => keyOf(each) === agentKey);
  const actions = agent ? desk.room.actionsOf(agent.pubkey, agent.device) : [];
  // With one advertised action, null gives that action and an empty string gives undefined. With
  // two, null gives undefined until one is picked.
  const action = actionId === '' ? undefined : chosenOf(actions, ({ id }) => id === actionId);
  const first = wordsFor(card, isHosted);
  const objective = words('Task for an agent', first.objective);
  const criteria = words('Acceptance criteria for an agent', first.criteria);
  // The text is looked up by the input's label, so it is still there when the action changes and
  // comes back with the same label.
  const inputs = (action?.inputs ?? []).map((input) => ({ input, told: words(`${input.label} for an agent`) }));
  // The order here is the order on screen, which lets submit find the topmost field that lacks
  // text.
  const fields: readonly OfferField[] = [
    ...inputs.map(({ input: { id, label, required }, told }) => ({
      id: `input ${id}`,
      label: `Action input shared with the room: ${label}${required ? ' (required)' : ''}`,
      most: LONGEST_INPUT,
      words: told,
      missing: required ? `Enter the required action input: ${label}` : null,
    })),
    {
      id: 'objective',
      label: 'Objective shared with the room',
      most: LONGEST_OBJECTIVE,
      words: objective,
      missing: NO_OBJECTIVE,
    },
    {
      id: 'criteria',
      label: 'Acceptance criteria shared with the room',
      most: LONGEST_CRITERIA,
      words: criteria,
      missing: NO_CRITERIA,
    },
  ];

  // Throws sentences meant for the person. Its callers run it where a throw is caught or handed to
  // request, so none of them has to test the choices first.
  function prepare(): ReviewedOffer {
    if (!agent) throw new Error('Choose a current admitted agent installation');
    if (isHosted && !action) throw new Error(NO_ACTION);
    // The description is added here only when the box is ticked, and that box is shown only when
    // not hosted. A hosted form starts with the description already in the objective. The card was
    // tested above, but that narrowing does not reach into a hoisted function, hence the optional
    // access.
    const draft = {
      agent,
      action: action ?? null,
      objective: hasDescription ? `${objective.text}\n\n${card?.description}` : objective.text,
      criteria: criteria.text,
      inputs: Object.fromEntries(inputs.map(({ input, told }) => [input.id, told.text])),
    };
    // Offers made earlier are passed on only when hosted, so only then can a running assignment to
    // the same agent stop this one.
    return { offer: prepareOffer(desk, draft, isHosted ? kept.offers : []), action: draft.action, audience };
  }
  // Takes a function so that preparing happens inside the work given to request. When that reports
  // no success, the review and the typed words stay for another try.
  async function send(offered: () => ReviewedOffer): Promise<void> {
    if (!(await request(async () => sendOffer(desk, offered())))) return;
    setReviewed(null);
    // Forgets the text only after success, and for the inputs of the current action only.
    for (const { forget } of [objective, criteria, ...inputs.map(({ told }) => told)]) forget();
  }
  function review(): void {
    try {
      // the members in the room are part of what is reviewed
      const seen = desk.room.people();
      // The people read just now replace the audience from the props, so the preview, the parent
      // and the later check before sending speak of the same list.
      setReviewed(Object.assign(prepare(), { audience: seen }));
      see(seen);
      say(EXACTLY);
    } catch (error) {
      say(messageOf(error));
    }
  }
  const submit = (event: SubmitEvent) => {
    event.preventDefault();
    // Text made only of spaces counts as empty. An optional input has null as its missing sentence
    // and is passed over.
    const empty = fields.find((each) => each.missing !== null && !each.words.text.trim());
    setGap(empty?.missing ? { id: empty.id, text: empty.missing } : null);
    if (empty) return;
    // Hands over the function itself, not its result, so the offer is made at the moment of
    // sending.
    if (isHosted) void send(prepare);
    else review();
  };
  // Input events from the text fields, lists and checkbox bubble up to the form and end here.
  // Without it, a preview could stay on screen beside words that no longer match it.
  function change(): void {
    if (reviewed) setReviewed(null);
    if (gap) setGap(null);
  }
  /** Agents answer within seconds what they do. */
  const hasOffer = agents.length > 0 && !(isHosted && agent && actions.length === 0);
  /** Something has changed since the review, such as who is there. */
  const outdated = reviewed && whyNotToSend(desk, reviewed);
  // Unfolds the details when there is something to decide: more than one action, or an input that
  // has to be filled in.
  const isForWords = actions.length > 1 || inputs.some(({ input }) => input.required);

  return (
    <form ref={form} noValidate autocomplete="off" onInput={change} onSubmit={submit}>
      <div class="field">
        <label for="agent-installation">{isHosted ? 'Assign to' : 'Agent installation'}</label>
        <select
          id="agent-installation"
          value={agent ? keyOf(agent) : ''}
          onChange={({ currentTarget }) => {
            setAgent(currentTarget.value);
            // Back to null and not to an empty string, so that a sole action of the new agent is
            // chosen by itself and an earlier choice does not carry over.
            setAction(null);
          }}
        >
          <option value="">Choose an admitted agent installation</option>
          {agents.map((each) => (
            <option key={keyOf(each)} value={keyOf(each)}>
              {each.name}
            </option>
          ))}
        </select>
        {!hasOffer && <p class="hint">{agents.length === 0 ? NO_AGENT : NO_ACTION}</p>}
      </div>
      <details open={!isHosted || isForWords}>
        <summary>Task details</summary>
        {!isHosted && (
          <label class="check">
            <input
              type="checkbox"
              checked={hasDescription}
              onChange={({ currentTarget }) => setDescription(currentTarget.checked)}
            />
            Include this card’s description in the objective
          </label>
        )}
        <ActionChoice actions={actions} action={action} choose={setAction} />
        {fields.map(({ id, label, most, words: written }) => (
          <Field key={id} label={label} most={most} words={written} problem={gap?.id === id ? gap.text : ''} />
        ))}
      </details>
      {reviewed && (
        <>
          <ExactRecord label="Exact disclosure preview" record={reviewed.offer.operation} />
          {outdated ? (
            <p class="hint">{outdated}</p>
          ) : (
            <button class="primary" type="button" disabled={isBusy} onClick={() => void send(() => reviewed)}>
              Send exactly this disclosure
            </button>
          )}
        </>
      )}
      {(!reviewed || outdated) && (
        <button class="primary" type="submit" disabled={isBusy || !hasOffer}>
          {isHosted ? 'Assign to agent' : 'Review disclosure'}
        </button>
      )}
    </form>
  );
}

type ActionChoiceProps = {
  readonly actions: readonly AgentAction[];
  readonly action: AgentAction | undefined;
  choose(id: string): void;
};

/**
 * Shows the action that is in effect, which may be one the form chose by itself, and reports an
 * empty string for the first entry.
 */
const ActionChoice = ({ actions, action, choose }: ActionChoiceProps) => (
  <div class="field">
    <label for="agent-action">Agent action</label>
    <select id="agent-action" value={action?.id ?? ''} onChange={({ currentTarget }) => choose(currentTarget.value)}>
      <option value="">{OFFER_ONLY}</option>
      {actions.map(({ id, label }) => (
        <option key={id} value={id}>
          {label}
        </option>
      ))}
    </select>
    <p class="hint">{action?.description ?? 'This offer names no execution action.'}</p>
  </div>
);

type FieldProps = {
  readonly label: string;
  readonly most: number;
  readonly words: Words;
  /** What is wrong with the text. */
  readonly problem?: string;
};

/** `missing` is the sentence to show while the field is empty. Null for one that may stay empty. */
type OfferField = Omit<FieldProps, 'problem'> & { readonly id: string; readonly missing: string | null };

/**
 * The generated id ties the label, text area and error together, so several of these can stand on
 * one page. An empty problem marks the field as valid.
 */
export function Field({ label, most, words, problem = '' }: FieldProps) {
  const id = useId();
  return (
    <div class="field">
      <label for={id}>{label}</label>
      <textarea
        id={id}
        rows={2}
        maxLength={most}
        aria-invalid={problem !== ''}
        aria-describedby={`${id}-error`}
        {...words.field}
      />
      <FieldError id={`${id}-error`} text={problem} />
    </div>
  );
}
