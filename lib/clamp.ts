/** Keeps a value between two limits. `least` wins when it is larger than `most`. */
export const clamp = (value: number, least: number, most: number): number => Math.max(least, Math.min(most, value));
