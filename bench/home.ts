import { ORIGIN } from '../lib/config/endpoints.ts';
import { startHomeNode } from '../testing/home-node.ts';
import { startPerson } from '../testing/person.ts';
import { startPublicRelay, startRelay } from '../testing/relay.ts';
import { startTestShell, TEST_ORIGIN } from '../testing/test-shell.ts';
import { certificate, publicKeyHash } from '../testing/tls.ts';
import { buildPage } from './build-page.ts';
import { enter } from './join.ts';
import type { Reading } from './timed-reading.ts';

/** All in milliseconds. */
export type HomeTimes = {
  /** A room's history, to its node. */
  readonly moved: { readonly first: number; readonly second: number; readonly bare: number };
  /** Saved rooms, any of which might go over the person's own relay, and the same where none can. */
  readonly connected: { readonly routed: number; readonly plain: number };
  readonly quiet: Reading;
};

export type HomeSizes = { readonly events: number; readonly rooms: number; readonly people: number };

/** What it costs to have rooms at home, and quiet ones. */
export async function timeHome({ events, rooms, people }: HomeSizes, runs: number): Promise<readonly HomeTimes[]> {
  const [node, relay] = await Promise.all([startRelay(), startRelay()]);
  const program = await startTestShell({
    pages: await buildPage('home.browser.ts'),
    trustedCertificate: publicKeyHash(certificate().cert),
    grantLocalNetwork: true,
  });
  const run = <T>(name: string, ...given: readonly unknown[]) =>
    program.evaluate<T>(`${name}(${given.map((each) => JSON.stringify(each)).join()})`);
  try {
    await program.main.load(`${TEST_ORIGIN}/j/`);
    const times: HomeTimes[] = [];
    // the first ones find code that has never run
    for (let time = 0; time <= runs; time++) {
      const moved = await run<HomeTimes['moved']>('moveHistory', node.url, relay.url, events);
      const routed = await run<number>('connectRooms', relay.url, rooms, true);
      const plain = await run<number>('connectRooms', relay.url, rooms, false);
      const quiet = await run<Reading>('openQuietRoom', relay.url, people);
      if (time > 0) times.push({ moved, connected: { routed, plain }, quiet });
    }
    return times;
  } finally {
    await program.close();
    await Promise.all([node.close(), relay.close()]);
  }
}

/** Milliseconds from the press on a room to its message on screen. */
export type NodeRoomTime = { readonly onNode: number; readonly onRelay: number };

const ANN = '02'.repeat(32);

/** Somebody goes by turns into a room on their node and into one on a relay. */
export async function timeNodeRooms(runs: number): Promise<readonly NodeRoomTime[]> {
  const [node, relay] = await Promise.all([startHomeNode(), startPublicRelay()]);
  const link = `${ORIGIN}/j/${new URL(node.link()).hash}`;
  const ann = await startPerson({ relay: relay.url, extraFlags: [node.flag], link });
  const begin = async (name: string, isOnNode: boolean) => {
    await ann.fills('Room name (optional)', name);
    await ann.evaluate(`document.getElementById('roomOnNode').checked === ${isOnNode} || roomOnNode.click()`);
    await ann.clicks('Start a room');
    await ann.write(`Welcome to ${name}`);
    await ann.clicks('Close this room');
  };
  try {
    await ann.signsIn(ANN);
    await ann.clicks('Pair');
    await ann.clicks('Pair node');
    await ann.sees('Node paired.');
    await ann.clicks('Chats');
    await ann.clicks('Start a room');
    await ann.fills('Your name', 'Ann');
    await begin('Choir', true);
    await ann.clicks('New room');
    await begin('Garden', false);
    const visit = async (name: string) => {
      const time = await enter(ann, name, `Welcome to ${name}`);
      await ann.clicks('Close this room');
      return time;
    };
    const times: NodeRoomTime[] = [];
    for (let run = 0; run < runs; run++) times.push({ onNode: await visit('Choir'), onRelay: await visit('Garden') });
    return times;
  } finally {
    await ann.close();
    await Promise.all([node.close(), relay.close()]);
  }
}
