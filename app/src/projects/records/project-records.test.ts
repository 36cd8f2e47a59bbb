import { expect, it } from 'vitest';
import { conversationKey, decryptNip44 } from '../../../../lib/crypto/nip44.ts';
import { publicKeyOf } from '../../../../lib/crypto/nostr-keys.ts';
import { readGiftWrap } from '../../../../lib/gift-wrap/layers.ts';
import { signEvent } from '../../../../lib/nostr/event.ts';
import { encodeRoomLink } from '../../../../lib/room/links/room-link.ts';
import { deriveProjectId, isProjectDefinition, type ProjectDefinition, projectAuthority } from './definition.ts';
import { type ProjectUpdate, parseProjectUpdate, readProjectUpdate, signProjectUpdate } from './update.ts';
import { isProjectWrap, readUnwrapped, wrapForProject } from './wrap.ts';

const T = 1_767_225_600;
const rep = (byte: number) => new Uint8Array(32).fill(byte);
const P = (byte: number) => publicKeyOf(rep(byte));
const ROOM = 'b0401b230fb4e9b641f8f9b8682508685416425193659602565021fa98cb33bb';
const request = 'request-0000000001';
const invitation = { bearer: Uint8Array.from({ length: 32 }, (_, at) => 64 + at), inviter: P(3), persistent: true };
const relays = ['wss://relay.example/'];
const link = encodeRoomLink('https://quendle.example/j/', { invitation, relays, iceUrls: [] });
const definition: ProjectDefinition = {
  name: 'Garden',
  members: [P(1), P(5)].map((pubkey) => ({ pubkey, kind: 'person', epoch: 1 })),
  rooms: [{ room: ROOM, name: 'Beds', link }],
  archived: false,
  authorityRevision: 1,
};
const reference = { owner: P(1), project: deriveProjectId(P(1), request) };
const common = { project: reference.project, revision: 1, request, parents: [] } as const;
const update: ProjectUpdate = { v: 1, op: 'snapshot', ...common, definition };
const ann = {
  pubkey: P(1),
  signEvent: async (event: Parameters<typeof signEvent>[0]) => signEvent(event, rep(1), new Uint8Array(32)),
};

it('writes what others read', async () => {
  expect(reference.project).toBe('0d692006f1b3c8d2b70ac61159cd873cac7a68c5f6ad2183f2cf09a4917db5de');
  expect(link).toHaveLength(246);
  expect(projectAuthority(reference, definition)).toBe(
    '16f8d03c4c86865f6e1651605f457661e4f94273bd3d7e0bc8f5a57cfd59c76d',
  );
  const { id } = await signProjectUpdate(ann, update, T);
  expect(id).toBe('b508db138d52fdf6171c0f8e6664f519b0a7e846d0e415bfe56528cfe9be2337');
});

it('travels sealed, for its members alone, and is no private message', async () => {
  const event = await signProjectUpdate(ann, update, T);
  const wrap = wrapForProject(event, P(5), 'quendle.projects.v1', { now: T, random: Math.random });
  expect([isProjectWrap(wrap, P(5)), isProjectWrap(wrap, P(6)), readGiftWrap(wrap, P(5), T)]).toEqual([
    true,
    false,
    null,
  ]);
  const text = decryptNip44(wrap.content, conversationKey(rep(5), wrap.pubkey));
  expect(readUnwrapped(text, P(5))).toMatchObject({ kind: 'update', update });
  expect(readUnwrapped(text, P(6))).toEqual({ kind: 'nothing' });
  expect(JSON.stringify(wrap)).not.toContain(P(1));
});

const [member] = definition.members as [ProjectDefinition['members'][number]];
const linkWith = (more: Partial<Parameters<typeof encodeRoomLink>[1]>, base = 'https://quendle.example/j/') =>
  encodeRoomLink(base, { invitation, relays, iceUrls: [], ...more });
const roomWith = (address: string) => ({ rooms: [{ room: ROOM, name: 'Beds', link: address }] });
const many = (count: number) => Array.from({ length: count }, (_, at) => at.toString(16).padStart(64, '0'));

it.each<[string, object]>([
  ['without its owner', { members: definition.members.slice(1) }],
  ['with somebody twice', { members: [...definition.members, member] }],
  ['with too many people', { members: [member, ...many(64).map((pubkey) => ({ ...member, pubkey }))] }],
  ['with too many rooms', { rooms: many(33).map((room) => ({ room, name: 'Beds', link })) }],
  ['named with two blanks', { name: 'Our  garden' }],
  ['with a field of its own', { colour: 'green' }],
  ['with a link that is read on its way', roomWith(linkWith({}, 'http://quendle.example/j/'))],
  ['with a link for one person', roomWith(linkWith({ invitation: { ...invitation, persistent: false } }))],
  ['with a link that adds a device', roomWith(linkWith({ pairingCode: rep(1) }))],
  ['with a link that holds the room’s secret', roomWith(linkWith({ invitation: null, secret: rep(1) }))],
])('takes no project %s', (_name, change) => {
  expect(isProjectDefinition(definition, P(1))).toBe(true);
  expect(isProjectDefinition({ ...definition, ...change }, P(1))).toBe(false);
});

it.each<[string, object]>([
  ['a first one that follows another', { parents: many(1) }],
  ['a later one that follows nothing', { revision: 2 }],
  ['one that follows too many', { revision: 2, parents: many(9) }],
  ['somebody added in a revision to come', { definition: { ...definition, authorityRevision: 2 } }],
  ['an owner who takes themselves out', { op: 'withdraw', definition: undefined, recipient: P(1) }],
])('takes no change with %s', (_name, change) => {
  expect(parseProjectUpdate(JSON.stringify(update), P(1))).toEqual(update);
  expect(parseProjectUpdate(JSON.stringify({ ...update, ...change }), P(1))).toBeNull();
});

it('takes no event with other labels, nor another one than the signer was asked for', async () => {
  const event = await signProjectUpdate(ann, update, T);
  expect(readProjectUpdate(event)).toEqual(update);
  expect(readProjectUpdate(signEvent({ ...event, tags: event.tags.toReversed() }, rep(1)))).toBeNull();
  const other = { ...ann, signEvent: async () => signEvent({ ...event, created_at: T + 1 }, rep(1)) };
  await expect(signProjectUpdate(other, update, T)).rejects.toThrow('The signer changed or refused the project update');
});
