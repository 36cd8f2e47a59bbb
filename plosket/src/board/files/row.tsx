import { FileHead } from '../../../../lib/ui/file-head.tsx';
import { Icon } from '../../../../lib/ui/icons.tsx';
import { MenuButton } from '../../../../lib/ui/menu.tsx';
import type { BoardAction, CardFile } from '../options.ts';
import { FILE_ACTIONS, formatFileSize } from './row-words.ts';

type FileRowProps = { readonly file: CardFile; readonly mayWrite: boolean };

/** Nothing on the board changes by these. */
const READING: ReadonlySet<string> = new Set([FILE_ACTIONS.open, FILE_ACTIONS.download]);

/** A file of a card. What is most likely wanted has a button, and the rest a menu. */
export function FileRow({ file, mayWrite }: FileRowProps) {
  const { id, name, type, size, text, hasFailed, progress, actions } = file;
  const isAllowed = ({ label }: BoardAction) => mayWrite || READING.has(label);
  const [first, ...more] = actions;
  const nameOf = (action: BoardAction) => action.name ?? `${action.label} ${name}`;
  return (
    <li class={hasFailed ? 'file refused' : 'file'}>
      <FileHead name={name} family={familyOf(type)} line={text ?? formatFileSize(size)} />
      {first && (
        <div class="file-actions">
          <button type="button" aria-label={nameOf(first)} disabled={!isAllowed(first)} onClick={first.run}>
            {first.label}
          </button>
          {more.length > 0 && (
            <MenuButton
              id={`file-more-${id}`}
              class="icon-button"
              label={`More for ${name}`}
              sections={() => [
                more.map((action) => ({ label: action.label, disabled: !isAllowed(action), run: action.run })),
              ]}
            >
              <Icon name="more" />
            </MenuButton>
          )}
        </div>
      )}
      {progress && <progress aria-label={name} max={Math.max(1, progress.total)} value={progress.done} />}
    </li>
  );
}

function familyOf(type: string): 'Image' | 'Video' | 'Audio' | 'File' {
  if (type.startsWith('image/')) return 'Image';
  if (type.startsWith('video/')) return 'Video';
  return type.startsWith('audio/') ? 'Audio' : 'File';
}
