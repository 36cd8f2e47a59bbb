import { offer } from '../../../lib/flow/parts.ts';
import type { TextSizeSetting } from '../../../lib/ui/kept-text-size.ts';
import type { Page } from '../open/page.ts';

/** How large the window's text is. */
export const textSize = offer<Page, TextSizeSetting>('size of text');
