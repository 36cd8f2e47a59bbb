import type { CallAccess } from '../../../lib/call-relay-node/call-access.ts';
import { deviceRelayKey } from '../../../lib/call-relay-node/node-keys.ts';
import type { AskNode } from '../../../lib/call-relay-node/node-request.ts';
import { WirrelRequestError } from '../../../lib/call-relay-node/request-error.ts';
import type { TurnLogin } from '../../../lib/calls/ice/turn-settings.ts';
import { toHex } from '../../../lib/crypto/bytes.ts';
import { publicKeyOf } from '../../../lib/crypto/nostr-keys.ts';
import { nowSeconds } from '../../../lib/flow/clock.ts';
import { createLife } from '../../../lib/flow/life.ts';
import { createListeners } from '../../../lib/flow/listeners.ts';
import type { CallDescriptor } from '../../../lib/room/wire/call-descriptor.ts';
import type { RelayDevice } from '../../../lib/session/room-session.ts';
import { createNodeAnswers, nodeEndpoint } from '../../../testing/call-relay-node.ts';
import { createFakeClock } from '../../../testing/fake-clock.ts';
import type { OwnNode } from './known-relays.ts';
import { createRelayNodeShare, type RelayNodeShareNeeds } from './share.ts';

const key = (byte: number) => new Uint8Array(32).fill(byte);
const PAIRING = key(100);

/** A room and the node of one of its members, without a network. */
export function roomWithNode() {
  const clock = createFakeClock();
  const endpoint = nodeEndpoint(publicKeyOf(key(101)), ['wss://relay.example/']);
  const own: OwnNode = { v: 1, endpoint, id: 'p'.repeat(43), secretKey: toHex(PAIRING) };
  const answer = createNodeAnswers({
    secretKey: key(101),
    endpoint,
    pairing: { id: own.id, publicKey: publicKeyOf(PAIRING) },
    turn: { urls: ['turn:198.41.0.4:3478?transport=udp', 'turn:198.41.0.4:3478?transport=tcp'], secret: 'secret' },
    now: () => nowSeconds(clock),
  });
  /** The requests to the node, each with the status of its answer. */
  const asked: { readonly path: string; readonly body: Record<string, unknown>; readonly status: number }[] = [];
  const ask: AskNode = async (_, path, body, secretKey) => {
    const { status, body: given } = answer(path, body as Record<string, unknown>, publicKeyOf(secretKey));
    asked.push({ path, body: body as Record<string, unknown>, status });
    if (status !== 200) throw new WirrelRequestError(status);
    return given as Readonly<Record<string, unknown>>;
  };

  const people = createListeners<[never[]]>('test');
  const offers = createListeners('test');
  const descriptors = new Map<string, CallDescriptor>();
  let devices: readonly RelayDevice[] = [];
  const removed = new Set<string>();

  function say(device: string, participant: string, wirrel: CallAccess | undefined): void {
    const said = { device, participant, wirrel, forwarders: [], iceServers: [], updatedAt: nowSeconds(clock) };
    descriptors.delete(device);
    descriptors.set(device, said as unknown as CallDescriptor);
    offers.tell();
  }

  /** The device with this number enters the room. `person` is the hex digit of which its owner's key is made. */
  function enter(number: number, person: string, more: Partial<RelayNodeShareNeeds> = {}) {
    const life = createLife();
    const device = publicKeyOf(key(number));
    const participant = person.repeat(64);
    devices = [...devices, { device, participant, agent: undefined, wirrelKey: deviceRelayKey(key(number)) }];
    const member = { logins: [] as readonly TurnLogin[], kept: null as CallAccess | null, isOnCall: true };
    const session = {
      roomId: 'f'.repeat(64),
      participant,
      device,
      relayDevices: () => devices,
      isRemoved: (each: string) => removed.has(each),
      onChange: people.add,
      calls: {
        get current() {
          return member.isOnCall ? {} : null;
        },
      },
      descriptors: {
        all: () => [...descriptors.values()].reverse(),
        onChange: offers.add,
        offer: async ({ wirrel }: { wirrel?: CallAccess }) => say(device, participant, wirrel),
      },
    } as unknown as RelayNodeShareNeeds['session'];
    const share = createRelayNodeShare(life, {
      session,
      ask,
      clock,
      random: () => 0,
      deviceSk: key(number),
      pairing: null,
      kept: null,
      retain(access) {
        member.kept = access;
      },
      sharing: true,
      mayUse: () => true,
      ownFailed() {},
      loopbackTurn: false,
      apply(logins) {
        member.logins = logins;
      },
      ...more,
    });
    people.tell([]);
    return Object.assign(member, { share, life, participant });
  }

  return {
    clock,
    own,
    asked,
    enter,
    remove(participant: string) {
      removed.add(participant);
      devices = devices.filter((each) => each.participant !== participant);
      people.tell([]);
    },
    keysAdded: () =>
      asked.filter(({ path }) => path === '/v1/grants/devices').flatMap(({ body }) => body.add as string[]),
  };
}
