import { BUILT_IN_ENDPOINTS, type Endpoints } from './endpoints.ts';
import { readEndpoints } from './read-endpoints.ts';

/**
 * The servers of this run: those that the file beside the page names, or the built-in ones where there is no such file.
 * Null when the file cannot be read: what was meant to stay among local servers must not end up on public ones.
 */
export async function loadEndpoints(file: string, load: typeof fetch): Promise<Endpoints | null> {
  try {
    const answer = await load(file, { cache: 'no-store' });
    if (answer.status === 404) return BUILT_IN_ENDPOINTS;
    return answer.ok ? readEndpoints(await answer.json()) : null;
  } catch {
    return null;
  }
}
