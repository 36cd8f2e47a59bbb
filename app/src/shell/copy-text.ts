import { copyField } from '../../../lib/ui/copy-field.ts';
import type { Status } from './status-line.ts';

const COPIED: Status = { kind: 'done', text: 'Message text copied.' };
const NOT_COPIED: Status = {
  kind: 'problem',
  text: 'Could not copy automatically. Expand the message, then select and copy its text.',
};

/** Says how it went, for the text of a message. */
export const copyText = async (page: Document, text: string): Promise<Status> =>
  (await isCopied(page, text)) ? COPIED : NOT_COPIED;

/** Copies a text, unless the engine refuses. */
export async function isCopied(page: Document, text: string): Promise<boolean> {
  const field = page.createElement('textarea');
  field.className = 'for-ears';
  field.value = text;
  page.body.append(field);
  const succeeded = await copyField(field).catch(() => false);
  field.remove();
  return succeeded;
}
