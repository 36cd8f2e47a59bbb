// Plays the device-link engine in the page: the same operations over one plain WebSocket to `home-server.ts`. The address of
// the home server takes the place of a relay's.

/** Nothing has to be prepared here. */
export default async function init() {}

export class TovrelEngine {
  #line;
  #writer;
  #count = 0;
  /** By number, what a question or a connection hears. */
  #hears = new Map();
  /** The question or connection to which the next frame of bytes belongs. */
  #next = null;

  static async start({ relayUrls: [url], transportSeed }) {
    const engine = new TovrelEngine();
    engine.#writer = await publicKeyOf(transportSeed);
    engine.#line = new WebSocket(url);
    engine.#line.binaryType = 'arraybuffer';
    await new Promise((resolve, reject) => {
      engine.#line.onopen = resolve;
      engine.#line.onerror = () => reject(new Error('The home server does not answer.'));
    });
    engine.#line.onmessage = ({ data }) => engine.#receive(data);
    engine.#line.onclose = () => engine.#end();
    return engine;
  }

  async pairRoute({ routeId, serverCard, pairingSecret }) {
    const secret = [...pairingSecret];
    await this.#ask({ pair: secret });
    const pairedRouteSecret = crypto.getRandomValues(new Uint8Array(32));
    const cardVerifiedAt = BigInt(Math.floor(Date.now() / 1000));
    return { routeId, card: serverCard, pairedRouteSecret, cardSerial: 1n, cardVerifiedAt };
  }

  removeRoute() {}

  async request({ method, path, authorization, body }) {
    const asked = { method, path, authorization, writer: this.#writer };
    const { status, bytes, witnessRefused } = await this.#ask(asked, body);
    return { status, body: bytes, witnessRefused };
  }

  async openSocket(_eventUrl, _routeId, { onText, onClosed }) {
    const number = ++this.#count;
    this.#hears.set(number, ({ text }) => (text === undefined ? onClosed() : onText(text)));
    this.#say({ number, open: true });
    return {
      sendText: (text) => this.#say({ number, text }),
      disconnect: () => {
        if (this.#hears.delete(number)) this.#say({ number, close: true });
      },
    };
  }

  stop() {
    this.#line.close();
  }

  #ask(question, body = new Uint8Array()) {
    return new Promise((resolve, reject) => {
      const number = ++this.#count;
      this.#hears.set(number, (answer) => {
        this.#hears.delete(number);
        if (answer.problem) reject(new Error(answer.problem));
        else resolve(answer);
      });
      this.#say({ number, ...question });
      this.#line.send(body);
    });
  }

  #say(frame) {
    if (this.#line.readyState === WebSocket.OPEN) this.#line.send(JSON.stringify(frame));
  }

  #receive(data) {
    const frame = typeof data === 'string' ? JSON.parse(data) : { ...this.#next, bytes: new Uint8Array(data) };
    this.#next = frame.status && !frame.bytes ? frame : null;
    if (!this.#next) this.#hears.get(frame.number)?.(frame);
  }

  #end() {
    for (const hear of [...this.#hears.values()]) hear({ problem: 'The home server is gone.' });
    this.#hears.clear();
  }
}

/** The key by which a home server knows the device that has opened the link: the Ed25519 key of the seed, as hex. */
async function publicKeyOf(seed) {
  const head = [0x30, 0x2e, 2, 1, 0, 0x30, 5, 6, 3, 0x2b, 0x65, 0x70, 4, 0x22, 4, 0x20];
  const key = await crypto.subtle.importKey('pkcs8', new Uint8Array([...head, ...seed]), 'Ed25519', true, ['sign']);
  const { x } = await crypto.subtle.exportKey('jwk', key);
  const bytes = atob(x.replaceAll('-', '+').replaceAll('_', '/'));
  return [...bytes].map((letter) => letter.charCodeAt(0).toString(16).padStart(2, '0')).join('');
}
