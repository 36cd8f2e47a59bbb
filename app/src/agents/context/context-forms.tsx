import type { ComponentChildren } from 'preact';
import {
  type ContextRole,
  type ContextScope,
  LONGEST_RECORD,
  LONGEST_SOURCE,
  LONGEST_TITLE,
  RECORD_KINDS,
  type RecordKind,
} from '../../../../lib/agent-context/policy.ts';
import type { ContextView } from '../../../../lib/agent-context/retrieve.ts';
import { type ContextPanel, grantFor } from './context-panel.ts';

type FormProps = {
  readonly panel: ContextPanel;
  /** Leads back, to a collection that is new. */
  done(id?: string): void;
};
type InCollection = FormProps & { readonly collection: ContextView };

/** What was typed stays until it is saved. */
const onSubmit = (save: (field: (name: string) => string) => Promise<void>) => (event: SubmitEvent) => {
  event.preventDefault();
  const fields = new FormData(event.currentTarget as HTMLFormElement);
  void save((name) => String(fields.get(name) ?? '').trim());
};

const Field = ({ id, label, children }: { id: string; label: string; children: ComponentChildren }) => (
  <div class="field">
    <label for={id}>{label}</label>
    {children}
  </div>
);

export function CreateForm({ panel, done }: FormProps) {
  const create = onSubmit(async (field) => {
    let id: string | undefined;
    const scope = field('scope') as ContextScope;
    const place = scope === 'personal' ? {} : { room: panel.roomId };
    const isDone = await panel.run(async () => {
      ({ id } = await panel.collections.create({ title: field('title'), scope, ...place }));
    }, 'Collection created on this device.');
    if (isDone) done(id);
  });
  return (
    <form id="contextCreate" onSubmit={create}>
      <p class="hint">
        Keep facts, decisions and open questions with their sources. Personal context belongs to you and your chosen
        agents. Kin and Kith collections are shared with named recipients in this room.
      </p>
      <Field id="contextTitle" label="Collection name">
        <input id="contextTitle" name="title" maxLength={LONGEST_TITLE} required pattern=".*\S.*" dir="auto" />
      </Field>
      <Field id="contextScope" label="Who is it for?">
        <select id="contextScope" name="scope">
          <option value="kith">Kith — collaborators in this room</option>
          <option value="kin">Kin — a chosen circle in this room</option>
          <option value="personal">Personal — me and my chosen agents</option>
        </select>
      </Field>
      <button class="primary" type="submit">
        Create collection
      </button>
    </form>
  );
}

export function RecordForm({ panel, collection: { id, head }, done }: InCollection) {
  const save = onSubmit(async (field) => {
    const record = { kind: field('kind') as RecordKind, text: field('text'), source: field('source') };
    const isDone = await panel.run(
      () => panel.collections.append(id, head, { ...record, observedAt: panel.now() }),
      'Record saved locally. Upload and share the new revision when ready.',
    );
    if (isDone) done();
  });
  return (
    <form id="contextRecordForm" onSubmit={save}>
      <Field id="contextKind" label="Record type">
        <select id="contextKind" name="kind">
          {RECORD_KINDS.map((kind) => (
            <option key={kind}>{kind}</option>
          ))}
        </select>
      </Field>
      <Field id="contextText" label="Record">
        <textarea id="contextText" name="text" rows={4} maxLength={LONGEST_RECORD} required dir="auto" />
      </Field>
      <Field id="contextSource" label="Source or evidence reference">
        <input id="contextSource" name="source" maxLength={LONGEST_SOURCE} required dir="auto" />
      </Field>
      <button class="primary" type="submit">
        Save record
      </button>
    </form>
  );
}

export function GrantForm({ panel, collection, done }: InCollection) {
  const { collections, people, nameOf, now } = panel;
  const { id, head } = collection;
  const save = onSubmit(async (field) => {
    const form = {
      recipient: field('recipient'),
      role: field('role') as ContextRole,
      days: Number(field('days')),
      proof: field('proof'),
    };
    const isDone = await panel.run(async () => {
      const grant = grantFor(form, collection, people(), now());
      const others = collections.grants(id).filter(({ subject }) => subject !== grant.subject);
      await collections.setGrants(id, head, [...others, grant]);
    }, 'Grant saved and key rotated. Upload and send new access files to the remaining recipients.');
    if (isDone) done();
  });
  return (
    <form id="contextGrantForm" onSubmit={save}>
      <p class="hint">
        A grant covers this collection’s history and future updates until it expires or you remove it. Removing access
        rotates the key for future updates; it cannot erase copies already downloaded. Kin and Kith never grant access
        automatically.
      </p>
      <Field id="contextRecipient" label="Recipient public key (choose a room member or enter 64 hex characters)">
        <input id="contextRecipient" name="recipient" list="contextMembers" pattern="[0-9a-f]{64}" required />
        <datalist id="contextMembers">
          {people().map(({ participant, agent }) => (
            <option key={participant} value={participant}>
              {nameOf(participant) + (agent ? ' (agent)' : '')}
            </option>
          ))}
        </datalist>
      </Field>
      <Field id="contextRole" label="Permission">
        <select id="contextRole" name="role">
          <option value="read">Read</option>
          <option value="write">Read and write</option>
        </select>
      </Field>
      <Field id="contextDays" label="Expires after">
        <select id="contextDays" name="days">
          <option value="1">1 day</option>
          <option value="7" selected>
            7 days
          </option>
          <option value="30">30 days</option>
        </select>
      </Field>
      <details>
        <summary>Agent ownership proof</summary>
        <p class="hint">
          Filled from the room for a verified agent. For an offline agent, paste the public proof signed by its
          principal.
        </p>
        <Field id="contextProof" label="Public ownership proof JSON">
          <textarea id="contextProof" name="proof" rows={3} maxLength={4000} />
        </Field>
      </details>
      <button class="primary" type="submit">
        Grant access and rotate key
      </button>
    </form>
  );
}
