import { useRef, useState } from 'preact/hooks';
import { type AccessPreview, CONTEXT_CACHE_LIMIT } from '../../../../lib/agent-context/collections.ts';
import { CONTEXT_TEXT_LIMIT } from '../../../../lib/agent-context/context-event.ts';
import { parseJson } from '../../../../lib/parse-json.ts';
import { saveFile } from '../../../../lib/ui/save-file.ts';
import { type ContextPanel, NOT_AGREED } from './context-panel.ts';

type Previewed = { readonly event: unknown; readonly about: AccessPreview };
type CopiesProps = { readonly panel: ContextPanel; done(id?: string): void };

/** What others have sent the person, and copies of all that they keep. */
export function ContextCopies({ panel, done }: CopiesProps) {
  const { collections, server, roomId, run } = panel;
  const field = useRef<HTMLInputElement>(null);
  const [previewed, setPreviewed] = useState<Previewed | null>(null);

  async function chosenText(limit: number, tooLarge: string): Promise<string> {
    const file = field.current?.files?.[0];
    if (!file) throw new Error('Choose an access file or encrypted backup.');
    if (file.size > limit) throw new Error(tooLarge);
    return file.text();
  }

  const preview = () =>
    run(
      async () => {
        setPreviewed(null);
        const event = parseJson(await chosenText(CONTEXT_TEXT_LIMIT, 'Access file is too large.'));
        if (event === undefined) throw new Error('Invalid access file JSON.');
        const about = await collections.previewAccess(event);
        if (about.scope !== 'personal' && about.room !== roomId)
          throw new Error('Open this collection in its own room.');
        setPreviewed({ event, about });
      },
      'Access verified locally. Review the collection and server before downloading.',
      false,
    );

  async function take({ event, about }: Previewed): Promise<void> {
    const work = async () => {
      if (server?.origin === about.server && !(await server.mayUse())) throw new Error(NOT_AGREED);
      return collections.importAccess(event);
    };
    const isDone = await run(work, 'Encrypted context imported. Its signed records are available below.');
    if (isDone) done(about.collection);
  }

  async function restore(): Promise<void> {
    const work = async () => collections.restore(await chosenText(CONTEXT_CACHE_LIMIT, 'Backup is too large.'));
    if (await run(work, 'Encrypted backup restored for this identity.')) done();
  }

  const backup = () =>
    run(
      async () => {
        const copy = new Blob([await panel.backup()]);
        if (field.current) saveFile(field.current.ownerDocument, copy, 'quendle-context-backup.json');
      },
      'Encrypted backup downloaded. Keep it with access to this signing identity.',
      false,
    );

  return (
    <>
      <div class="field">
        <label for="contextFile">Access file or encrypted backup</label>
        <input
          id="contextFile"
          ref={field}
          type="file"
          accept="application/json,.json"
          onChange={() => setPreviewed(null)}
        />
      </div>
      <div class="button-pair">
        <button id="contextPreview" type="button" onClick={preview}>
          Preview access file
        </button>
        <button id="contextRestore" type="button" onClick={restore}>
          Restore encrypted backup
        </button>
      </div>
      {previewed && (
        <>
          <p id="contextImportPreview" dir="auto">
            {previewed.about.title} · {previewed.about.scope} · owner {panel.nameOf(previewed.about.owner)} · downloads
            from {previewed.about.server}
          </p>
          <button id="contextImport" class="primary" type="button" onClick={() => take(previewed)}>
            Download and import this context
          </button>
        </>
      )}
      <button id="contextBackup" type="button" onClick={backup}>
        Download encrypted backup
      </button>
      <p class="hint">
        Keep a backup and access to your signing identity. Signing in alone cannot recover a collection if every backup
        and access file is lost.
      </p>
      <p id="contextStorage" class="hint">
        {server
          ? `Uploads use ${server.origin} (shared storage; encrypted bytes may be publicly downloadable). Downloads use the server shown when you preview an access file. Change upload consent under Add a file.`
          : 'New uploads are off. Private Yarnel storage is not connected yet. Local collections and backups still work. Remote imports also require their displayed server to be enabled under Add a file.'}
      </p>
    </>
  );
}
