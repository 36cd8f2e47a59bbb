import type { Rumor } from '../../../../lib/gift-wrap/layers.ts';
import { type Sealing, SignerAnswerError, sealCopy } from '../../../../lib/gift-wrap/seal-copy.ts';
import type { NostrEvent } from '../../../../lib/nostr/event.ts';
import { type SignerStep, signerFailure, signerMistake, signerWait } from './signer-step.ts';

/** A message as it travels: a copy for each side. */
export type SealedMessage = {
  readonly rumor: Rumor;
  readonly theirs: NostrEvent;
  /** For the writer's other devices. */
  readonly mine: NostrEvent;
};

/** Its message is what the person reads. */
export class NotSentError extends Error {
  override readonly name = 'NotSentError';
  /** They have not said where they read private messages. */
  readonly isUnreachable: boolean;

  constructor(message: string, isUnreachable = false) {
    super(message);
    this.isUnreachable = isUnreachable;
  }
}

/**
 * Has the signer seal a message, and tells what it is asked for. What it has done stays done: after a failure, the next call goes
 * on from there.
 */
export function createSealing(rumor: Rumor, peer: string) {
  const encrypted = new Map<string, string>();
  const finished = new Map<string, NostrEvent>();

  async function copyFor(reader: string, copy: string, sealing: Sealing, onStep: (text: string) => void) {
    const { signer } = sealing;
    async function ask<T>(verb: SignerStep['verb'], work: () => Promise<T>): Promise<T> {
      onStep(signerWait({ verb, copy }));
      try {
        return await work();
      } catch (error) {
        throw new NotSentError(signerFailure(error, { verb, copy }));
      }
    }
    const asked: Sealing['signer'] = {
      pubkey: signer.pubkey,
      async encrypt(to, text) {
        const payload = encrypted.get(reader) ?? (await ask('encrypt', () => signer.encrypt(to, text)));
        encrypted.set(reader, payload);
        return payload;
      },
      signEvent: (event) => ask('sign', () => signer.signEvent(event)),
    };
    try {
      const wrap = finished.get(reader) ?? (await sealCopy(rumor, reader, { ...sealing, signer: asked }));
      finished.set(reader, wrap);
      return wrap;
    } catch (error) {
      if (!(error instanceof SignerAnswerError)) throw error;
      encrypted.delete(reader);
      throw new NotSentError(signerMistake({ verb: error.step, copy }));
    }
  }

  return async (sealing: Sealing, onStep: (text: string) => void): Promise<SealedMessage> => ({
    rumor,
    theirs: await copyFor(peer, 'the recipient’s copy', sealing, onStep),
    mine: await copyFor(rumor.pubkey, 'your inbox copy', sealing, onStep),
  });
}
