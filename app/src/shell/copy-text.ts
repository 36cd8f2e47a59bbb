import { copyField } from '../../../lib/ui/copy-field.ts';
import type { Status } from './status-line.ts';

const COPIED: Status = { kind: 'done', text: 'Message text copied.' };
const NOT_COPIED: Status = {
  kind: 'problem',
  text: 'Could not copy automatically. Expand the message, then select and copy its text.',
};

/** Says how it went. */
export async function copyText(page: Document, text: string): Promise<Status> {
  const field = page.createElement('textarea');
  field.className = 'for-ears';
  field.value = text;
  page.body.append(field);
  const isCopied = await copyField(field).catch(() => false);
  field.remove();
  return isCopied ? COPIED : NOT_COPIED;
}
