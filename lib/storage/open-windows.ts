/** Each page holds these locks. A window that gets one exclusively knows that no page is open, or that none uses storage. */
export const HELD_WHILE_OPEN = ['quendle.page.v1', 'quendle.storage.v1'] as const;

/** The number of windows that have their page open. Undefined in a browser that does not tell. */
export async function countWindows({ locks }: Navigator): Promise<number | undefined> {
  const held = (await locks?.query())?.held;
  return held?.filter(({ name }) => name === HELD_WHILE_OPEN[0]).length;
}
