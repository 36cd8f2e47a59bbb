/** Addresses built into the program. Storage belongs to the origin: whoever changes it leaves everybody's rooms behind. */

/** The web origin on which the pages run, in the desktop window too. Served from the shipped files, never dialled there. */
export const ORIGIN = 'https://app.quendle.invalid';

/** The public web host: invitation links and meeting codes are written with it. */
export const PUBLIC_WEB_HOST = 'quendle.invalid';

/** The servers that a fresh profile uses. A file served beside the page can name others for one run. */
export type Endpoints = {
  readonly relays: readonly string[];
  readonly fileServers: readonly string[];
};

export const BUILT_IN_ENDPOINTS: Endpoints = {
  relays: [
    'wss://relay-one.quendle.invalid/',
    'wss://relay-two.quendle.invalid/',
    'wss://relay-three.quendle.invalid/',
  ],
  fileServers: ['https://files.quendle.invalid'],
};
