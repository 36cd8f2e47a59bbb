import {
  createApplicationMessage,
  decodeGroupState,
  encodeGroupState,
  getCiphersuiteFromName,
  getCiphersuiteImpl,
} from 'ts-mls';
import { fromBase64url, utf8 } from '../lib/crypto/bytes.ts';
import { openAdminInvitationSession } from '../lib/mls/engine/engine.ts';
import { decodeSnapshot } from '../lib/mls/engine/snapshot.ts';

export type StoredGroup = { readonly id: string; readonly generation: string; readonly snapshot: string };

type Times = { readonly quendle: number; readonly bare: number };
/** Milliseconds. */
export type PrivateGroupTime = { readonly opening: Times; readonly message: Times };

async function timed<T>(work: () => T | Promise<T>): Promise<{ readonly value: T; readonly time: number }> {
  const begun = performance.now();
  const value = await work();
  return { value, time: performance.now() - begun };
}

/** A stored group is opened and takes a message, after which it could be stored again. */
async function timeGroup({ id, generation, snapshot }: StoredGroup, runs: number): Promise<PrivateGroupTime[]> {
  const stored = fromBase64url(snapshot);
  const suite = await getCiphersuiteImpl(getCiphersuiteFromName('MLS_128_DHKEMX25519_AES128GCM_SHA256_Ed25519'));
  const { group } = decodeSnapshot(stored.slice());
  if (!group) throw new Error('There is no group.');
  const { clientConfig } = group.state;
  const bareState = encodeGroupState(group.state);
  const text = utf8('See you at seven in the garden?');

  const times: PrivateGroupTime[] = [];
  for (let run = 0; run < runs; run++) {
    const own = await timed(() =>
      openAdminInvitationSession(id, stored.slice(), BigInt(generation), 'TrustedLocalRestart'),
    );
    const sent = await timed(() => own.value.send(text));
    if (!sent.value.snapshot) throw new Error('The message was not kept.');
    own.value.free();

    const bare = await timed(() => decodeGroupState(bareState.slice(), 0)?.[0]);
    if (!bare.value) throw new Error('The state could not be read.');
    const state = { ...bare.value, clientConfig };
    const bareSent = await timed(async () =>
      encodeGroupState((await createApplicationMessage(state, text, suite)).newState),
    );
    times.push({
      opening: { quendle: own.time, bare: bare.time },
      message: { quendle: sent.time, bare: bareSent.time },
    });
  }
  return times;
}

Object.assign(globalThis, { timeGroup });
