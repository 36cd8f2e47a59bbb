import { offer } from '../../../lib/flow/parts.ts';
import type { Page } from '../open/page.ts';
import type { PrivateFiles } from './private-files.ts';

/** On the person's own home server. */
export const privateFiles = offer<Page, PrivateFiles>('files at home');
