import { hasExactly, hasOnly, isHexKey, isRecord, isWholeNumber } from '../../../../lib/check.ts';
import { fromBase64url, fromUtf8, toHex } from '../../../../lib/crypto/bytes.ts';
import { sha256 } from '../../../../lib/crypto/hash.ts';
import { PROJECT_LABEL } from '../../../../lib/gift-wrap/layers.ts';
import { parseJson } from '../../../../lib/parse-json.ts';
import { parseRoomLink } from '../../../../lib/room/links/room-link.ts';
import { sanitiseDisplayName } from '../../../../lib/room/names.ts';

/** The maker of a project owns it for good. Others could give theirs the same id, so only both together name one. */
export type ProjectReference = { readonly owner: string; readonly project: string };

/** What the owner says of a project. */
export type ProjectDefinition = {
  readonly name: string;
  /** The owner is one of them. */
  readonly members: readonly ProjectMember[];
  readonly rooms: readonly ProjectRoom[];
  readonly archived: boolean;
  /** The revision in which `projectAuthority` last became another one. */
  readonly authorityRevision: number;
};

export type ProjectMember = {
  readonly pubkey: string;
  readonly kind: 'person' | 'agent';
  readonly name?: string;
  /** The revision in which the member was last added. A member who is added anew is asked anew whether they join. */
  readonly epoch: number;
};

export type ProjectRoom = { readonly room: string; readonly name: string; readonly link: string };

const MOST_MEMBERS = 64;
const MOST_ROOMS = 32;
const LONGEST_NAME = 64;
const LONGEST_LINK = 4096;
const LAST_REVISION = 1_000_000;
const REQUEST = /^[\w-]{16,80}$/;

/** Fields of a link that let its finder into the room, or make them one of its members. */
const SECRETS_IN_LINKS = ['k', 'x', 's', 'c'];

export const isProjectRevision = (value: unknown): value is number =>
  isWholeNumber(value) && value >= 1 && value <= LAST_REVISION;

export const isRequestId = (value: unknown): value is string => typeof value === 'string' && REQUEST.test(value);

const isProjectName = (value: unknown): value is string =>
  typeof value === 'string' && value.length <= LONGEST_NAME && value !== '' && sanitiseDisplayName(value) === value;

export function projectKey({ owner, project }: ProjectReference): string {
  if (!isHexKey(owner) || !isHexKey(project)) throw new Error('Invalid project reference');
  return `${owner}:${project}`;
}

export function deriveProjectId(owner: string, request: string): string {
  if (!isHexKey(owner) || !isRequestId(request)) throw new Error('Invalid project creation request');
  return toHex(sha256(`${PROJECT_LABEL}:${owner}:${request}`));
}

export function isProjectDefinition(value: unknown, owner: string): value is ProjectDefinition {
  if (!isRecord(value) || !hasExactly(value, ['name', 'members', 'rooms', 'archived', 'authorityRevision']))
    return false;
  const { name, members, rooms, archived, authorityRevision } = value;
  if (!isProjectName(name) || typeof archived !== 'boolean' || !isProjectRevision(authorityRevision)) return false;
  if (!Array.isArray(members) || members.length > MOST_MEMBERS || !members.every(isMember)) return false;
  if (!Array.isArray(rooms) || rooms.length > MOST_ROOMS || !rooms.every(isRoom)) return false;
  const people = new Set(members.map(({ pubkey }) => pubkey));
  const places = new Set(rooms.map(({ room }) => room));
  return people.has(owner) && people.size === members.length && places.size === rooms.length;
}

function isMember(value: unknown): value is ProjectMember {
  if (!isRecord(value) || !hasOnly(value, ['pubkey', 'kind', 'name', 'epoch'])) return false;
  const { pubkey, kind, name, epoch } = value;
  const isNamed = name === undefined || isProjectName(name);
  return isHexKey(pubkey) && (kind === 'person' || kind === 'agent') && isNamed && isProjectRevision(epoch);
}

function isRoom(value: unknown): value is ProjectRoom {
  if (!isRecord(value) || !hasExactly(value, ['room', 'name', 'link'])) return false;
  return isHexKey(value.room) && isProjectName(value.name) && isLinkForAll(value.link);
}

/** Whether a link lets people in again and again, and tells no secret: all members of a project get it. */
export function isLinkForAll(link: unknown): link is string {
  if (typeof link !== 'string' || link.length > LONGEST_LINK) return false;
  try {
    const { protocol, username, password, hash } = new URL(link);
    const { invitation, pairingCode } = parseRoomLink(link);
    if (protocol !== 'https:' || username || password || !invitation?.persistent || pairingCode) return false;
    const fields = parseJson(fromUtf8(fromBase64url(hash.slice(1))));
    return isRecord(fields) && !SECRETS_IN_LINKS.some((name) => name in fields);
  } catch {
    return false;
  }
}

/** Stands for who belongs to a project and which rooms it has. Names and links may change without it. */
export function projectAuthority(reference: ProjectReference, definition: ProjectDefinition): string {
  projectKey(reference);
  const { owner, project } = reference;
  if (!isProjectDefinition(definition, owner)) throw new Error('Invalid shared project');
  const { archived, authorityRevision } = definition;
  const members = definition.members
    .map(({ pubkey, kind, epoch }) => ({ pubkey, kind, epoch }))
    .sort((a, b) => (a.pubkey < b.pubkey ? -1 : 1));
  const rooms = definition.rooms.map(({ room }) => room).sort();
  // the order of the fields is part of the digest
  const described = { app: PROJECT_LABEL, owner, project, archived, authorityRevision, members, rooms };
  return toHex(sha256(JSON.stringify(described)));
}
