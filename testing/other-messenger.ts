import { encrypt } from 'nostr-tools/nip04';
import { wrapEvent } from 'nostr-tools/nip17';
import { unwrapEvent } from 'nostr-tools/nip59';
import { finalizeEvent, getPublicKey } from 'nostr-tools/pure';
import { Relay, useWebSocketImplementation } from 'nostr-tools/relay';
import { WebSocket } from 'ws';
import { certificate } from './tls.ts';

/** An application of another maker for private messages (NIP-17), with libraries of its own. */
export async function startOtherMessenger(url: string, secretKey: Uint8Array) {
  useWebSocketImplementation(
    class extends WebSocket {
      constructor(address: string) {
        super(address, { ca: certificate().cert });
      }
    },
  );
  const relay = await Relay.connect(url);
  const pubkey = getPublicKey(secretKey);
  const say = async (kind: number, tags: string[][], content: string) => {
    const created_at = Math.floor(Date.now() / 1000);
    await relay.publish(finalizeEvent({ kind, created_at, tags, content }, secretKey));
  };
  return {
    pubkey,
    /** Says where its person reads private messages. */
    publishInbox: (...relays: readonly string[]) =>
      say(
        10_050,
        relays.map((each) => ['relay', each]),
        '',
      ),
    /** The person's public profile. */
    publishProfile: (profile: { readonly name: string; readonly picture: string }) =>
      say(0, [], JSON.stringify(profile)),
    writeInTheOldWay: (to: string, text: string) => say(4, [['p', to]], encrypt(secretKey, to, text)),
    write: (to: string, text: string) => relay.publish(wrapEvent(secretKey, { publicKey: to }, text)),
    /** Everything that its person has got, in any order. */
    messages: () =>
      new Promise<{ readonly from: string; readonly text: string }[]>((resolve) => {
        const found: { readonly from: string; readonly text: string }[] = [];
        const reading = relay.subscribe([{ kinds: [1059], '#p': [pubkey] }], {
          onevent(event) {
            const message = unwrapEvent(event, secretKey);
            found.push({ from: message.pubkey, text: message.content });
          },
          oneose() {
            reading.close();
            resolve(found);
          },
        });
      }),
    close: () => relay.close(),
  };
}
