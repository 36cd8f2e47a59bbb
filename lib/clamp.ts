/** Where there is no room between the two, `least` wins. */
export const clamp = (value: number, least: number, most: number): number => Math.max(least, Math.min(most, value));
