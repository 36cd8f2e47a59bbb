export type Reading = {
  /** From the question to the whole answer. */
  readonly milliseconds: number;
  /** The longest time in which the page could not have answered a click. */
  readonly longestBusy: number;
};

export async function timeReading(read: () => Promise<unknown>): Promise<Reading> {
  let [beatAt, longestBusy, running] = [performance.now(), 0, true];
  const beat = () => {
    const now = performance.now();
    longestBusy = Math.max(longestBusy, now - beatAt);
    beatAt = now;
    if (running) setTimeout(beat);
  };
  beat();
  const startedAt = performance.now();
  await read();
  const milliseconds = performance.now() - startedAt;
  running = false;
  return { milliseconds, longestBusy };
}
