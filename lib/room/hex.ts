/** Keys and identifiers are lower-case hex, but received ones may be written in capitals. */
export const hexEquals = (a: string, b: string): boolean => a.toLowerCase() === b.toLowerCase();

/** For values that come from a secret: takes as long for a near miss as for none. `expected` is lower-case already. */
export function constantTimeHexEquals(received: string, expected: string): boolean {
  const text = received.toLowerCase();
  if (text.length !== expected.length) return false;
  let difference = 0;
  for (let index = 0; index < text.length; index++) difference |= text.charCodeAt(index) ^ expected.charCodeAt(index);
  return difference === 0;
}
