import type { ContextGrant } from '../../../../lib/agent-context/policy.ts';
import type { ContextView } from '../../../../lib/agent-context/retrieve.ts';
import { formatDayOfYear } from '../../../../lib/ui/dates.ts';
import { Icon } from '../../../../lib/ui/icons.tsx';
import { saveFile } from '../../../../lib/ui/save-file.ts';
import { PersonAvatar } from '../../account/profile/person-avatar.tsx';
import { UPLOADS_OFF_TEXT } from '../../files/storage-plan.ts';
import { type ContextPanel, NOT_AGREED } from './context-panel.ts';

type WhoMayReadProps = { readonly panel: ContextPanel; readonly collection: ContextView; grant(): void };

/** Who has access to a collection, and how the present revision gets to them. */
export function WhoMayRead({ panel, collection, grant }: WhoMayReadProps) {
  const { collections, me, nameOf, now } = panel;
  const { id, head, owner, role } = collection;
  const grants = collections.grants(id);
  const isOwner = owner === me;
  const remove = ({ subject }: ContextGrant) =>
    panel.run(
      () =>
        collections.setGrants(
          id,
          head,
          grants.filter((each) => each.subject !== subject),
        ),
      'Access removed and key rotated. Upload the new revision and send new access files to remaining recipients.',
    );
  const recipients = [owner, ...grants.filter(({ expiresAt }) => expiresAt > now()).map(({ subject }) => subject)];
  return (
    <section class="part" aria-labelledby="contextReaders">
      <h3 id="contextReaders">Who may read it</h3>
      <ul id="contextGrants" class="grants">
        <Reader pubkey={owner} name={nameOf(owner)} line="Owner" />
        {grants.map((each) => (
          <Reader
            key={each.subject}
            pubkey={each.subject}
            name={nameOf(each.subject)}
            line={`${each.role === 'write' ? 'Writes' : 'Reads'} until ${formatDayOfYear(each.expiresAt)}`}
            remove={isOwner ? () => void remove(each) : undefined}
          />
        ))}
      </ul>
      {isOwner && (
        <>
          <button type="button" onClick={grant}>
            Grant access…
          </button>
          <p class="hint">
            Removing access rotates the key for future updates; it cannot erase copies already downloaded.
          </p>
        </>
      )}
      {role === 'write' && <Share panel={panel} id={id} recipients={recipients} />}
    </section>
  );
}

type ReaderProps = {
  readonly pubkey: string;
  readonly name: string;
  readonly line: string;
  readonly remove?: (() => void) | undefined;
};

const Reader = ({ pubkey, name, line, remove }: ReaderProps) => (
  <li class="row">
    <PersonAvatar pubkey={pubkey} name={name} picture={null} />
    <span class="row-title" dir="auto">
      {name}
    </span>
    <span class="row-line">{line}</span>
    {remove && (
      <button
        class="row-end icon-button"
        type="button"
        title="Remove access for future updates"
        aria-label={`Remove access for future updates: ${name}`}
        onClick={remove}
      >
        <Icon name="close" />
      </button>
    )}
  </li>
);

type ShareProps = { readonly panel: ContextPanel; readonly id: string; readonly recipients: readonly string[] };

function Share({ panel, id, recipients }: ShareProps) {
  const { collections, server, nameOf, run } = panel;
  const share = (event: SubmitEvent) => {
    event.preventDefault();
    const form = event.currentTarget as HTMLFormElement;
    const recipient = String(new FormData(form).get('recipient'));
    void run(async () => {
      if (!server) throw new Error(UPLOADS_OFF_TEXT);
      if (!(await server.mayUse())) throw new Error(NOT_AGREED);
      await collections.upload(id, server.origin);
      const access = JSON.stringify(await collections.access(id, recipient));
      saveFile(form.ownerDocument, new Blob([access]), `context-access-${recipient.slice(0, 12)}.json`);
    }, 'Encrypted revision uploaded. Send the downloaded access file to its named recipient; only their identity can open it.');
  };
  return (
    <form id="contextShareArea" class="field" onSubmit={share}>
      <label for="contextShareRecipient">Send the current revision to</label>
      <select id="contextShareRecipient" name="recipient">
        {recipients.map((each) => (
          <option key={each} value={each}>
            {nameOf(each)}
          </option>
        ))}
      </select>
      <button id="contextShare" type="submit">
        Upload and download access file
      </button>
      <p class="hint">
        Send that file to the selected recipient. They import it here or through their agent’s context connector.
        Updates are shared explicitly; this version does not sync in the background.
      </p>
    </form>
  );
}
