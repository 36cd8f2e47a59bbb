/** By which an address is known to carry the answer of the signer web application. One of them is enough. */
export const REDIRECT_ANSWER = ['error', 'pubkey', 'signature', 'eventId'] as const;

/** Whether a signer may have sent the person back with its answer. What reads it is only loaded then. */
export function hasSignerAnswer({ search }: Pick<Location, 'search'>): boolean {
  const query = new URLSearchParams(search);
  return query.has('obrin_amber') || REDIRECT_ANSWER.some((name) => query.has(name));
}
