const MOST = 99;

/** How many, for a badge. */
export const shortCount = (count: number): string => (count > MOST ? `${MOST}+` : `${count}`);
