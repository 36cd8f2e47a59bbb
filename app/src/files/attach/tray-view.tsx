import { useRef } from 'preact/hooks';
import { serverHost } from '../../../../lib/files/blossom-address.ts';
import { FileHead } from '../../../../lib/ui/file-head.tsx';
import { Icon } from '../../../../lib/ui/icons.tsx';
import { MenuButton } from '../../../../lib/ui/menu.tsx';
import { isOwnServer } from '../storage-plan.ts';
import type { AttachFlow } from './attach-files.ts';
import type { FileTray, TrayFile } from './file-tray.ts';
import { FILE_NOTICE_ID, type FileNotice, familyOf, fileStateText, removeLabel, trayProblems } from './tray-model.ts';

type TrayProps = {
  readonly tray: FileTray;
  readonly notice: FileNotice | null;
  readonly actions: Pick<AttachFlow, 'remove' | 'retry' | 'sendTo' | 'chooseServer'>;
  /** What was pressed goes away, and the focus must not go with it. */
  done(): void;
};

/** The files of the message that is being written. */
export function TrayView({ tray, notice, actions, done }: TrayProps) {
  const then = (act: () => void) => () => {
    act();
    done();
  };
  const problems = trayProblems(tray);
  const { nextServer } = tray.problem ?? {};
  if (tray.files.length === 0 && problems.length === 0) return null;
  return (
    <section class="file-tray" aria-label="Files in this message">
      {tray.files.length > 0 && (
        <ul>
          {tray.files.map((file) => (
            <TrayRow key={file.source} file={file} remove={then(() => actions.remove(file.source))} />
          ))}
        </ul>
      )}
      <div role="alert">
        {problems.map((text) => (
          <p key={text} class="error">
            {text}
          </p>
        ))}
      </div>
      {tray.problem?.retry && (
        <button type="button" onClick={then(actions.retry)}>
          Try again
        </button>
      )}
      {nextServer && (
        <button type="button" onClick={then(() => void actions.sendTo(nextServer))}>
          Send it to {serverHost(nextServer)}
        </button>
      )}
      {notice && (
        <p class="hint">
          <span id={FILE_NOTICE_ID}>
            {notice.body ? <strong>{notice.title}</strong> : notice.title} {notice.body}
          </span>{' '}
          {notice.action && (
            <button class="link-button" type="button" onClick={() => void actions.chooseServer().then(done)}>
              {notice.action}
            </button>
          )}
        </p>
      )}
    </section>
  );
}

function TrayRow({ file, remove }: { readonly file: TrayFile; remove(): void }) {
  const { name, state } = file;
  return (
    <li class={`file ${state}`}>
      <FileHead name={name} family={familyOf(file)} line={fileStateText(file)} />
      {state === 'uploading' && (
        // without a value it moves by itself
        <progress aria-label={name} value={file.progress.done ?? undefined} />
      )}
      <button class="icon-button" type="button" aria-label={removeLabel(file)} onClick={remove}>
        <Icon name="close" />
      </button>
    </li>
  );
}

type AttachProps = Pick<TrayProps, 'done'> & { readonly attach: AttachFlow };

/** Whoever has a server of their own may have files there already, and gets a menu. */
export function AttachButton({ attach, done }: AttachProps) {
  const input = useRef<HTMLInputElement>(null);
  const choose = () => input.current?.click();
  const { destination } = attach;
  const hasMenu = isOwnServer(destination);
  const look = { class: 'icon-button attach', label: 'Add files' };
  return (
    <>
      {hasMenu ? (
        <MenuButton
          id="attachMenu"
          {...look}
          sections={() => [
            [
              { label: 'Photo or file…', run: choose },
              { label: 'File already on Pellowick…', run: () => void attach.addExisting().then(done) },
            ],
          ]}
        >
          <Icon name="attach" />
        </MenuButton>
      ) : (
        <button class={look.class} type="button" aria-label={look.label} onClick={choose}>
          <Icon name="attach" />
        </button>
      )}
      <input
        ref={input}
        type="file"
        multiple
        hidden
        onChange={({ currentTarget }) => {
          attach.add([...(currentTarget.files ?? [])]);
          // the same file can be chosen again
          currentTarget.value = '';
          done();
        }}
      />
    </>
  );
}
