const MOST = 99;

/** A count as a badge shows it. */
export const shortCount = (count: number): string => (count > MOST ? `${MOST}+` : `${count}`);
