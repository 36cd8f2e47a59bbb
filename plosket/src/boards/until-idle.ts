import { whenIdle } from '../../../lib/flow/when-idle.ts';

/** Boards with thousands of cards take the page a while. */
export const untilIdle = () => new Promise<void>((resolve) => whenIdle(resolve));
