import { offer } from '../../../lib/flow/parts.ts';
import type { Page } from '../open/page.ts';

/** Loads the parts of open rooms. The person is in no room before. */
export const loadRoomParts = offer<Page, () => Promise<unknown>>('code of open rooms');
