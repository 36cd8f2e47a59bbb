import { ORIGIN } from '../lib/config/endpoints.ts';

/**
 * Switches with which the engine finds local servers under the names of public ones, and no other server. `places` has the host
 * and port of each name.
 */
export function findsHere(places: ReadonlyMap<string, string>): readonly string[] {
  const rules = [
    // the program says so itself, and the engine heeds only the last switch
    `MAP ${new URL(ORIGIN).hostname} ~NOTFOUND`,
    ...[...places].map(([name, place]) => `MAP ${name} ${place}`),
    'MAP * ~NOTFOUND',
    'EXCLUDE 127.0.0.1',
  ];
  const isPublic = [...new Set(places.values())].map((place) => `${place}=public`);
  return [
    `--host-resolver-rules=${rules.join(', ')}`,
    // a page from elsewhere would have to ask before it may reach this computer
    `--ip-address-space-overrides=${isPublic.join(',')}`,
  ];
}
