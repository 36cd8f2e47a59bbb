import { isRecord } from '../../../../lib/check.ts';
import { fromUtf8, toHex } from '../../../../lib/crypto/bytes.ts';
import { sha256 } from '../../../../lib/crypto/hash.ts';
import { nodeOfEventUrl } from '../../../../lib/device-link/card.ts';
import type { Box, DeviceLink, LinkAnswer, LinkRequest } from '../../../../lib/device-link/ports.ts';
import { BLOSSOM_AUTH_KIND, blossomAuthorizationHeader } from '../../../../lib/files/blossom-request.ts';
import { type Clock, nowSeconds } from '../../../../lib/flow/clock.ts';
import type { Lock } from '../../../../lib/flow/lock.ts';
import { signExactly } from '../../../../lib/nostr/sign-exactly.ts';
import { parseJson } from '../../../../lib/parse-json.ts';
import { sealFile } from '../../files/attach/upload-file.ts';
import type { PrivateFiles } from '../../files/private-files.ts';
import { activationLock } from '../activation.ts';
import type { RoomPermission } from '../permission.ts';
import type { RoomRoutes } from '../room-routes.ts';
import { type FileJournal, MOST_FILE_BYTES, type PrivateUpload } from './journal.ts';

export type HomeFiles = PrivateFiles & {
  /** Of whoever acts here, in whatever room, also one that has ended. */
  uploads(): Promise<readonly PrivateUpload[]>;
  /** Gives what to say then. */
  remove(upload: PrivateUpload): Promise<string>;
};

export type HomeFilesNeeds = {
  readonly journal: FileJournal;
  readonly routes: Pick<RoomRoutes, 'selected' | 'signer'>;
  readonly link: Pick<DeviceLink, 'boxes' | 'request'>;
  readonly lock: Lock;
  readonly clock: Clock;
};

/** A large file takes longer: the server looks at the approval when the request begins. */
const APPROVAL_SECONDS = 90;
const MOST_ANSWER_BYTES = 65_536;
const NOTHING = new Uint8Array();

const TOO_LARGE = 'Choose a non-empty file that fits within 64 MiB after encryption.';
const GREW = 'This file is larger than 64 MiB after encryption. Nothing was uploaded.';
const NOT_CONNECTED = 'Connect this room’s selected Yarnel. No other route was used.';
const NOT_ALLOWED = 'Allow encrypted files on this room’s selected Yarnel first.';

const QUESTION = {
  title: 'Allow encrypted files on this room’s Yarnel?',
  message: 'Encrypted files use this room’s selected Yarnel connection. Recipients need access to the same box.',
  confirmLabel: 'Allow',
};

export function createHomeFiles({ journal, routes, link, lock, clock }: HomeFilesNeeds): HomeFiles {
  const now = () => nowSeconds(clock);

  /** Where files of the room go now. */
  function placeOf(room: string): { readonly permission: RoomPermission; readonly node: string } {
    const permission = routes.selected(room);
    const node = nodeOfEventUrl(permission?.box.eventUrl ?? '');
    if (!permission || !node) throw new Error('The selected Yarnel is not a canonical paired node.');
    const isOpen = permission.phase === 'active' && permission.expires > now();
    if (!isOpen || permission.account !== routes.signer?.pubkey || !isReachable(permission.box.routeId, node)) {
      throw new Error(NOT_CONNECTED);
    }
    return { permission, node };
  }

  const isReachable = (routeId: string, node: string) =>
    link.boxes().some((box: Box) => box.routeId === routeId && nodeOfEventUrl(box.eventUrl) === node);

  async function approve(verb: 'Upload' | 'Delete', hash: string, node: string, latest = Number.POSITIVE_INFINITY) {
    const { signer } = routes;
    if (!signer) throw new Error('Sign in as the uploading account to review its private uploads.');
    const expiration = Math.min(now() + APPROVAL_SECONDS, latest);
    const tags = [
      ['t', verb.toLowerCase()],
      ['expiration', String(expiration)],
      ['server', node],
      ['x', hash],
    ];
    const wanted = { kind: BLOSSOM_AUTH_KIND, created_at: now() - 1, tags, content: `${verb} blob ${hash}` };
    const refusal = 'The signer did not approve this exact private file operation.';
    const event = await signExactly(signer, wanted, refusal);
    if (expiration <= now()) throw new Error('File approval expired. Review the operation again.');
    return blossomAuthorizationHeader(event);
  }

  const ask = (routeId: string, request: Partial<LinkRequest> & Pick<LinkRequest, 'method' | 'path'>) =>
    link.request({ routeId, authorization: '', body: NOTHING, ...request });

  const setStatus = (id: string, status: PrivateUpload['status'] | 'gone') =>
    journal.change(({ permissions, uploads }) => ({
      permissions,
      uploads: uploads.flatMap((each) => (each.id !== id ? each : status === 'gone' ? [] : { ...each, status })),
    }));

  async function isAllowed({ account, room, box }: RoomPermission): Promise<boolean> {
    const { permissions } = await journal.read();
    return permissions.some(
      (each) => each.account === account && each.room === room && each.routeId === box.routeId && each.until > now(),
    );
  }

  async function allow({ account, room, box, expires }: RoomPermission, node: string): Promise<void> {
    const own = { account, room, node, routeId: box.routeId, id: crypto.randomUUID(), until: expires };
    await journal.change(({ permissions, uploads }) => ({
      uploads,
      permissions: [
        ...permissions.filter((each) => (each.account !== account || each.room !== room) && each.until > now()),
        own,
      ],
    }));
  }

  async function store(room: string, envelope: Blob, hash: string): Promise<string> {
    const { permission, node } = placeOf(room);
    if (!(await isAllowed(permission))) throw new Error(NOT_ALLOWED);
    const { account, box, expires } = permission;
    const { routeId } = box;
    const body = new Uint8Array(await envelope.arrayBuffer());
    const authorization = await approve('Upload', hash, node, expires);
    const id = crypto.randomUUID();
    const intent = { account, room, node, routeId, id, hash, size: body.length, created: now() };
    // before it leaves: the server may have it, whatever comes back
    await journal.change(({ permissions, uploads }) => ({
      permissions,
      uploads: [...uploads, { ...intent, status: 'uncertain' }],
    }));
    const answer = await ask(routeId, { method: 'PUT', path: '/upload', authorization, body });
    if (answer.status !== 200 && answer.status !== 201) {
      throw new Error(`The selected Yarnel refused the upload (${answer.status}). The upload record was retained.`);
    }
    const said = readAnswer(answer);
    if (said?.sha256 !== hash || said.size !== body.length) {
      throw new Error('The Yarnel upload result did not match this file; its uncertain record was retained.');
    }
    await setStatus(id, 'stored');
    return `tvt://${node}/${hash}`;
  }

  return {
    async upload(room, file, order, needs) {
      const { roomId } = room.session;
      if (file.size === 0 || file.size > MOST_FILE_BYTES) throw new Error(TOO_LARGE);
      const { permission, node } = placeOf(roomId);
      if (!(await isAllowed(permission))) {
        if (!(await room.page.dialogs.confirmInRoom(room, QUESTION))) throw new Error(NOT_ALLOWED);
        await allow(permission, node);
      }
      const { envelope, sha256: hash, key, name, type, dispose } = await sealFile(needs, file, order);
      try {
        if (envelope.size > MOST_FILE_BYTES) throw new Error(GREW);
        order.signal.throwIfAborted();
        order.onProgress({ step: 'Encrypting and uploading through Yarnel', done: null });
        const url = await lock(activationLock(roomId), () => store(roomId, envelope, hash));
        return { url, sha256: hash, key, name, type, size: envelope.size };
      } finally {
        await dispose();
      }
    },

    async download(room, { url, sha256: hash }) {
      const { permission, node } = placeOf(room);
      if (url !== `tvt://${node}/${hash}`) {
        throw new Error('This file belongs to a different Yarnel. No other destination was contacted.');
      }
      const { status, body } = await ask(permission.box.routeId, { method: 'GET', path: `/${hash}` });
      if (status !== 200) throw new Error(`The selected Yarnel refused the download (${status}).`);
      if (body.length > MOST_FILE_BYTES || toHex(sha256(body)) !== hash) {
        throw new Error('The download is not the encrypted file this message named.');
      }
      return new Blob([body as Uint8Array<ArrayBuffer>]);
    },

    async uploads() {
      const { uploads } = await journal.read();
      return uploads.filter(({ account }) => account === routes.signer?.pubkey);
    },

    async remove({ id, hash, node, routeId, account }) {
      if (routes.signer?.pubkey !== account) {
        throw new Error('Sign in as the uploading account to review its private uploads.');
      }
      if (!isReachable(routeId, node)) throw new Error('Connect the recorded Yarnel first.');
      const authorization = await approve('Delete', hash, node);
      const answer = await ask(routeId, { method: 'DELETE', path: `/${hash}`, authorization });
      if (answer.status === 404) {
        const { status } = await ask(routeId, { method: 'GET', path: `/${hash}` });
        if (status !== 404) {
          throw new Error('The recorded Yarnel did not confirm this file’s absence. Its upload record stays.');
        }
        await setStatus(id, 'gone');
        return 'The recorded box reports this file absent. This does not establish erasure of other copies.';
      }
      if (answer.status !== 200) {
        throw new Error(`The selected Yarnel refused file deletion (${answer.status}). Its record was retained.`);
      }
      const said = readAnswer(answer);
      if (said?.sha256 !== hash || typeof said.blobDeleted !== 'boolean') {
        throw new Error('The Yarnel deletion result could not be verified; its record was retained.');
      }
      await setStatus(id, 'gone');
      return said.blobDeleted
        ? 'The box confirmed deletion of your upload.'
        : 'Your storage claim was removed. Other owners retain the encrypted file.';
    },
  };
}

function readAnswer({ body }: LinkAnswer): Readonly<Record<string, unknown>> | null {
  if (body.length > MOST_ANSWER_BYTES) return null;
  try {
    const value = parseJson(fromUtf8(body));
    return isRecord(value) ? value : null;
  } catch {
    return null;
  }
}
