/*
 * Lets a page use `window.nostr` while the key stays in the test's process. A call on the page
 * queues a question and waits on a promise; the loop in `serve` fetches one question at a time,
 * works out the answer here and settles that promise by its id.
 */
import { decrypt as decryptNip04 } from 'nostr-tools/nip04';
import { decrypt, encrypt, getConversationKey } from 'nostr-tools/nip44';
import { type EventTemplate, finalizeEvent, getPublicKey } from 'nostr-tools/pure';
import type { Program } from './program.ts';

type Question = { readonly id: number; readonly name: string; readonly args: readonly [string, string] };

/** Puts a signer on the page as browser extensions do (NIP-07). Its key stays with the test. */
export async function addBrowserExtension({ evaluate }: Pick<Program, 'evaluate'>, key: Uint8Array): Promise<void> {
  // `push` returns the new length, so the first question gets id 0, its place in `open`. There is
  // room for one waiting reader, which is enough because `serve` asks again only after it has
  // answered.
  await evaluate(`(() => {
    const questions = [];
    const open = [];
    let wake = () => {};
    const ask = (name) => (...args) => new Promise((resolve) => {
      questions.push({ id: open.push(resolve) - 1, name, args });
      wake();
    });
    window.nostr = {
      ...{ getPublicKey: ask('getPublicKey'), signEvent: ask('signEvent') },
      nip04: { decrypt: ask('decryptNip04') },
      nip44: { encrypt: ask('encrypt'), decrypt: ask('decrypt') },
    };
    window.nostrQuestion = async () => {
      if (questions.length === 0) await new Promise((resolve) => { wake = resolve; });
      return questions.shift();
    };
    window.nostrAnswer = (id, answer) => open[id](answer);
  })()`);

  const answers: Readonly<Record<string, (...args: Question['args']) => unknown>> = {
    getPublicKey: () => getPublicKey(key),
    // The arguments are typed as strings, but here the page passes an event template, hence the
    // cast.
    signEvent: (event) => finalizeEvent(event as unknown as EventTemplate, key),
    decryptNip04: (peer, payload) => decryptNip04(key, peer, payload),
    encrypt: (peer, text) => encrypt(text, getConversationKey(key, peer)),
    decrypt: (peer, payload) => decrypt(payload, getConversationKey(key, peer)),
  };
  async function serve(): Promise<void> {
    for (;;) {
      // This promise settles once there is a question, so the loop rests in between and does not
      // poll.
      const { id, name, args } = await evaluate<Question>('nostrQuestion()');
      await evaluate(`void nostrAnswer(${id}, ${JSON.stringify(answers[name]?.(...args))})`);
    }
  }
  // until the page is gone
  serve().catch(() => {});
}
