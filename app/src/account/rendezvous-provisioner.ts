import { isHexKey } from '../../../lib/check.ts';
import { utf8 } from '../../../lib/crypto/bytes.ts';
import type { Seconds } from '../../../lib/flow/clock.ts';
import type { Signer } from '../../../obrin-login/src/signer.ts';

/** What a browser extension is asked for: a key of its own for meetings, sealed to `targetDevice`. */
export type ProvisionRequest = {
  readonly v: 1;
  readonly expectedPersona: string;
  readonly targetDevice: string;
  readonly index: number;
  /** 16 bytes as base64url. */
  readonly nonce: string;
  readonly expiresAt: Seconds;
};

/** The extension as it was when the account became current. Whatever takes its place later is never asked. */
export type RendezvousProvisioner = {
  /** The extension's own object, by which a caller tells one extension from another. */
  readonly owner: object;
  current(): boolean;
  /** Gives the extension's reply, unchecked but for its length. */
  provision(request: ProvisionRequest): Promise<string>;
};

/** The page's window, whose `nostr` any extension may replace at any time. */
export type ExtensionPage = { readonly nostr?: unknown };

const MOST_REPLY_BYTES = 8192;

/** Each goes with its signer. */
const captured = new WeakMap<Signer, RendezvousProvisioner>();

export const capturedRendezvousProvisioner = (signer: Signer): RendezvousProvisioner | null =>
  captured.get(signer) ?? null;

/** Does nothing for a signer that is no extension, or an extension that hands out no such keys. */
export function captureRendezvousProvisioner(signer: Signer, pubkey: string, page: ExtensionPage): void {
  if (captured.has(signer) || signer.method !== 'nip07' || !isHexKey(pubkey)) return;
  const provider = page.nostr;
  const owner = memberOf(provider, 'brindlecot');
  const operation = memberOf(owner, 'provisionRendezvousV1');
  if (!isObject(owner) || typeof operation !== 'function') return;

  const current = () =>
    page.nostr === provider &&
    memberOf(provider, 'brindlecot') === owner &&
    memberOf(owner, 'provisionRendezvousV1') === operation &&
    signer.pubkey === pubkey;

  const provisioner: RendezvousProvisioner = {
    owner,
    current,
    async provision(request) {
      if (!current() || request.expectedPersona !== pubkey) {
        throw new Error('The captured Skorl account changed. Reconnect before provisioning.');
      }
      const reply: unknown = await Reflect.apply(operation, owner, [Object.freeze({ ...request })]);
      if (!current()) throw new Error('Skorl changed while provisioning. No child may be installed.');
      if (typeof reply !== 'string' || utf8(reply).length > MOST_REPLY_BYTES) {
        throw new Error('Skorl returned an unsupported provision envelope.');
      }
      return reply;
    },
  };
  captured.set(signer, Object.freeze(provisioner));
}

const isObject = (value: unknown): value is object =>
  (typeof value === 'object' && value !== null) || typeof value === 'function';

const memberOf = (value: unknown, name: string): unknown => (isObject(value) ? Reflect.get(value, name) : undefined);
