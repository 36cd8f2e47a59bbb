import { isHexKey } from '../../lib/check.ts';
import { nowSeconds } from '../../lib/flow/clock.ts';
import type { NostrEvent, UnsignedEvent } from '../../lib/nostr/event.ts';
import { runInBoundary, type SignerEffectBoundary } from './effect-boundary.ts';
import {
  checkAppName,
  isHex,
  type ProofRequest,
  proofTemplate,
  readChallenge,
  requireValidAuthEvent,
} from './login-proof.ts';
import type { SignerSession } from './login-types.ts';
import type { Signer } from './signer.ts';

const LONGEST_ORIGIN = 1024;

/** A login proof for a caller who wants to know of each use of the key, and that the signer stays the same throughout. */
export async function signAuthInBoundary(
  signer: Signer,
  { appName, origin, clock, challenge: given }: ProofRequest,
  boundary: SignerEffectBoundary,
): Promise<NostrEvent> {
  if (typeof boundary.start !== 'function') throw new Error('invalid-signer-effect-boundary');
  const { pubkey, signEvent } = signer;
  if (signer.providerEffectBoundary !== 1 || typeof signEvent !== 'function') {
    throw new Error('signer-effect-boundary-unsupported');
  }
  if (!isHexKey(pubkey)) throw new Error('invalid-pubkey-from-signer');
  checkAppName(appName);
  if (!origin || origin.length > LONGEST_ORIGIN) throw new Error('origin-required-or-too-long');
  if (given !== undefined) readChallenge(given);

  const checkUnchanged = whileUnchanged(signer);
  const checked: SignerEffectBoundary = {
    async start(run) {
      checkUnchanged();
      const result = await boundary.start(() => {
        checkUnchanged();
        return run();
      });
      checkUnchanged();
      return result;
    },
  };
  let uses = 0;
  const counted: SignerEffectBoundary = {
    start(run) {
      uses++;
      return checked.start(run);
    },
  };

  const challenge =
    given === undefined ? await runInBoundary(checked, async () => readChallenge()) : readChallenge(given);
  const template = proofTemplate({ challenge, origin, appName }, nowSeconds(clock));
  const copy = { ...template, tags: template.tags.map((tag) => [...tag]) };
  const answer = await signEvent.call(signer, copy, undefined, counted);
  const proof = checkGuardedProof(answer, template, pubkey);
  if (uses === 0) throw new Error('signer-effect-boundary-not-used');
  checkUnchanged();
  requireValidAuthEvent(proof, { challenge, origin, appName, pubkey, nowMs: clock.nowMs() });
  return runInBoundary(checked, async () => proof);
}

/** The session of such a proof. Nothing of it can be changed afterwards. */
export async function createGuardedSession(
  signer: Signer,
  request: ProofRequest,
  boundary: SignerEffectBoundary,
): Promise<SignerSession> {
  const { pubkey, method } = signer;
  const checkUnchanged = whileUnchanged(signer);
  const authEvent = await signAuthInBoundary(signer, request, boundary);
  checkUnchanged();
  return Object.freeze({ pubkey, method, signer, authEvent });
}

/** Gives a check that throws once the signer is not what it is now. */
function whileUnchanged(signer: Signer): () => void {
  const { pubkey, method, signEvent } = signer;
  return () => {
    const isSame = signer.pubkey === pubkey && signer.method === method && signer.signEvent === signEvent;
    if (!isSame || signer.providerEffectBoundary !== 1) throw new Error('login-signer-changed');
  };
}

/**
 * Takes the signature out of what a signer answered, and the rest from what it was asked to sign. The answer is another
 * program's object: it could say something else each time it is read.
 */
export function checkGuardedProof(answer: unknown, template: UnsignedEvent, pubkey: string): NostrEvent {
  const event = plainRecord(answer);
  const id = ownValue(event, 'id');
  const sig = ownValue(event, 'sig');
  must(isHex(id, 64) && isHex(sig, 128) && ownValue(event, 'pubkey') === pubkey);
  for (const name of ['kind', 'content', 'created_at'] as const) must(ownValue(event, name) === template[name]);
  const tags = ownList(event, 'tags', template.tags.length);
  for (const [index, tag] of template.tags.entries()) {
    const given = ownList(tags, index, tag.length);
    must(tag.every((text, place) => ownValue(given, place) === text));
  }
  return Object.freeze({
    id,
    pubkey,
    created_at: template.created_at,
    kind: template.kind,
    tags: Object.freeze(template.tags.map((tag) => Object.freeze([...tag]))),
    content: template.content,
    sig,
  });
}

function must(holds: boolean): asserts holds {
  if (!holds) throw new Error('auth-event-invalid: guarded-proof-template');
}

/** Not by its class: the answer may come from another window. */
function plainRecord(value: unknown): object {
  must(typeof value === 'object' && value !== null && !Array.isArray(value));
  const parent: unknown = Object.getPrototypeOf(value);
  must(parent === null || Object.getPrototypeOf(parent) === null);
  return value;
}

/** A value that lies there, and is not computed when somebody reads it. */
function ownValue(holder: object, name: string | number): unknown {
  const field = Object.getOwnPropertyDescriptor(holder, name);
  must(field !== undefined && 'value' in field);
  return field.value;
}

function ownList(holder: object, name: string | number, length: number): readonly unknown[] {
  const list = ownValue(holder, name);
  must(Array.isArray(list) && ownValue(list, 'length') === length);
  return list;
}
