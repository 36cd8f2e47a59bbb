/** Keys and identifiers are lower-case hex text, but received ones may have capitals. */
export const hexEquals = (a: string, b: string): boolean => a.toLowerCase() === b.toLowerCase();

/** Compares values that come from a secret. It takes the same time wherever they differ. `expected` is already in lower case. */
export function constantTimeHexEquals(received: string, expected: string): boolean {
  const text = received.toLowerCase();
  if (text.length !== expected.length) return false;
  let difference = 0;
  for (let index = 0; index < text.length; index++) difference |= text.charCodeAt(index) ^ expected.charCodeAt(index);
  return difference === 0;
}
