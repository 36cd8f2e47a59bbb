/**
 * Whether a link to the page asks for a sign-in, as `?signin=nostr` does. That leaves the address, or a reload would ask again.
 * An invitation in the same address comes first.
 */
export function takeSignInRequest({ location, history }: Pick<Window, 'location' | 'history'>): boolean {
  const query = new URLSearchParams(location.search);
  if (location.hash || query.get('signin') !== 'nostr') return false;
  query.delete('signin');
  history.replaceState(null, '', `${location.pathname}${query.size > 0 ? `?${query}` : ''}`);
  return true;
}
