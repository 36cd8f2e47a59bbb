/*
 * Renders a task draft as a form and reports each edit as a partial change, so the draft itself
 * lives with the caller. The chosen owner decides which actions are offered, and the chosen action
 * decides which further inputs appear. A new owner therefore clears the action and its inputs, and
 * a new action clears the inputs. On submit the form looks for the first required field that is
 * empty, marks it, and hands it to `share`, which is called whether or not one was found.
 */
import { draft } from '../../../lib/ui/draft.ts';
import { People } from './card.tsx';
import { criteriaLeft, LONGEST_OBJECTIVE, type TaskDraft, type TaskPerson } from './offers.ts';

/**
 * The form keeps no state of its own. What it shows comes from `task` and `people`, and both may
 * change while the person writes.
 */
export type NewTaskProps = {
  /**
   * Its `owner` and `action` are ids that may no longer match anyone in `people`.
   */
  readonly task: TaskDraft;
  readonly people: readonly TaskPerson[];
  /**
   * Disables the whole fieldset, buttons included, so the draft can't be changed or shared twice
   * while an update is on its way.
   */
  readonly isBusy: boolean;
  /**
   * Carries just the fields that change, but `inputs` comes whole: an edit of one input sends a
   * copy of all of them.
   */
  change(change: Partial<TaskDraft>): void;
  /** Shares the task. `missing` is the first required field that is empty, or null. */
  share(missing: HTMLElement | null): void;
  /**
   * Called straight from the button, without a question in this form.
   */
  discard(): void;
};

/**
 * The kinds of element that can be required here. What the check needs from them is their `value`.
 */
type Field = HTMLInputElement | HTMLTextAreaElement | HTMLSelectElement;

/** The form by which the person gives a task to a member or an agent. */
export function NewTask({ task, people, isBusy, change, share, discard }: NewTaskProps) {
  // With a source, the criteria field allows fewer characters, because lines about the source are
  // later put before the criteria and share their limit.
  const { source, objective, criteria, inputs } = task;
  // Undefined while no owner is chosen, and also when the chosen one is no longer in `people`. The
  // select then falls back to its empty option, so the check on submit finds the owner missing.
  const owner = people.find(({ pubkey }) => pubkey === task.owner);
  // Undefined when the work is described in words or the owner no longer offers the action. The
  // inputs of the action then disappear with it.
  const action = owner?.actions.find(({ id }) => id === task.action);
  // `noValidate` on the form lets this run even when required fields are empty, in place of the
  // browser's own messages.
  const submit = (event: SubmitEvent) => {
    // Without this the browser would submit the form itself and load a page.
    event.preventDefault();
    // Read from the page and not from the draft, so required inputs of the chosen action are
    // included. They come in document order, which makes the first empty one the topmost.
    const fields = [...(event.currentTarget as HTMLFormElement).querySelectorAll<Field>('[required]')];
    // Clears the marks of an earlier try, so that a field filled since then is no longer marked.
    for (const field of fields) field.toggleAttribute('aria-invalid', false);
    // Spaces alone count as empty. With an objective of two spaces and no owner, the objective is
    // the one reported.
    const missing = fields.find(({ value }) => value.trim() === '') ?? null;
    missing?.setAttribute('aria-invalid', 'true');
    // The caller decides what to do about a missing field. Null means that each required field has
    // some text.
    share(missing);
  };
  return (
    <form id="assignmentCreate" noValidate autocomplete="off" onSubmit={submit}>
      {source && (
        <div class="quote">
          <strong dir="auto">{source.author}</strong>
          <span dir="auto">{source.text}</span>
        </div>
      )}
      <fieldset id="assignmentFields" disabled={isBusy}>
        <div class="field">
          <label for="assignmentObjective">What needs doing?</label>
          <textarea
            id="assignmentObjective"
            required
            maxLength={LONGEST_OBJECTIVE}
            rows={2}
            ref={draft(objective)}
            onInput={({ currentTarget }) => change({ objective: currentTarget.value })}
          />
        </div>
        <div class="field">
          <label for="assignmentCriteria">What will count as done?</label>
          <textarea
            id="assignmentCriteria"
            required
            maxLength={criteriaLeft(task)}
            rows={2}
            ref={draft(criteria)}
            onInput={({ currentTarget }) => change({ criteria: currentTarget.value })}
          />
        </div>
        <div class="field">
          <label for="assignmentOwner">Owner</label>
          <select
            id="assignmentOwner"
            required
            value={owner ? task.owner : ''}
            onChange={({ currentTarget }) => change({ owner: currentTarget.value, action: '', inputs: {} })}
          >
            <option value="">Choose an owner</option>
            <People people={people} />
          </select>
        </div>
        {owner && owner.actions.length > 0 && (
          <div class="field">
            <label for="assignmentAction">Action</label>
            <select
              id="assignmentAction"
              value={action?.id ?? ''}
              onChange={({ currentTarget }) => change({ action: currentTarget.value, inputs: {} })}
            >
              <option value="">Describe the work</option>
              {owner.actions.map(({ id, label }) => (
                <option key={id} value={id}>
                  {label}
                </option>
              ))}
            </select>
            {action && <p class="hint">{action.description}</p>}
          </div>
        )}
        {action?.inputs.map(({ id, label, required }) => (
          <div key={`${action.id} ${id}`} class="field">
            <label for={`assignmentInput-${id}`}>{label}</label>
            <input
              id={`assignmentInput-${id}`}
              required={required}
              maxLength={1000}
              ref={draft(inputs[id] ?? '')}
              onInput={({ currentTarget }) =>
                change({ inputs: Object.assign({}, inputs, { [id]: currentTarget.value }) })
              }
            />
          </div>
        ))}
        <p class="hint">
          {owner?.agent && 'The agent must accept before work starts. '}An assignment grants no additional permission to
          spend, publish or deploy.
        </p>
        <button class="primary" type="submit">
          Share assignment with this room
        </button>
        <button id="assignmentDiscard" class="link-button" type="button" onClick={discard}>
          Discard draft
        </button>
      </fieldset>
    </form>
  );
}
