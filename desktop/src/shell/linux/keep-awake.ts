import type { Off } from '../shell.ts';
import { inhibit } from './inhibit.ts';

/** Keeps the computer from falling asleep by itself. A person who closes the lid or asks for sleep still gets it. */
export const keepAwake = (): Off => inhibit('idle', 'A call is on');
