/*
 * Loads the calls page on demand, through one import for both components.
 */
import { laterPage } from '../later-page.tsx';

const load = () => import('./calls-page.tsx');

export const CallsPage = laterPage(async () => (await load()).CallsPage);
export const CallsLine = laterPage(async () => (await load()).CallsLine);
