import type { FileLabel } from '../files/file-labels.ts';
import type { IconName } from './icon-drawings.ts';
import { Icon } from './icons.tsx';

const PICTURES: { readonly [Label in FileLabel]?: IconName } = { Image: 'picture', Video: 'video', Audio: 'sound' };

/** The end of a file name, which shows the kind of file. It begins at a whole letter with its accents. */
const NAME_END = /\P{M}\.[^.]{1,8}$/u;

type FileHeadProps = {
  readonly name: string;
  readonly family: FileLabel;
  /** Further facts about the file. */
  readonly line: string;
};

/** A file on one line: a picture of its kind, its name, and its state. */
export function FileHead({ name, family, line }: FileHeadProps) {
  const [end = ''] = NAME_END.exec(name) ?? [];
  return (
    <div class="file-head">
      <span class="file-picture">
        <Icon name={PICTURES[family] ?? 'file'} />
      </span>
      <p class="file-name" dir="auto" title={name} style={{ '--end': `${end.length}ch` }}>
        <span>{name.slice(0, name.length - end.length)}</span>
        <span>{end}</span>
      </p>
      <p class="file-line">{line}</p>
    </div>
  );
}
