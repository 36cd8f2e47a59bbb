import { offer } from '../../../lib/flow/parts.ts';
import type { Page } from '../open/page.ts';
import type { LogNeeds } from './log/show-log.ts';

/** What an empty conversation says of the room on screen. */
export const roomOfLog = offer<Page, Pick<LogNeeds, 'invite' | 'joinRule' | 'readers'>>('room of the log');
