/** The address of a file server as it is kept, or null for a text that is none: an origin on https and nothing behind it. */
export function fileServerOrigin(text: unknown): string | null {
  if (typeof text !== 'string' || !/^\s*https:\/\//i.test(text) || !URL.canParse(text.trim())) return null;
  const { protocol, username, password, pathname, search, hash, origin } = new URL(text.trim());
  return protocol === 'https:' && !username && !password && pathname === '/' && !search && !hash ? `${origin}/` : null;
}
