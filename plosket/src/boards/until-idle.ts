/** Boards with thousands of cards take the page a while. */
export const untilIdle = () => new Promise<void>((resolve) => requestIdleCallback(() => resolve()));
