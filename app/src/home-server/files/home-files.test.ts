import { expect, test } from 'vitest';
import { toHex, utf8 } from '../../../../lib/crypto/bytes.ts';
import { sha256 } from '../../../../lib/crypto/hash.ts';
import type { LinkRequest } from '../../../../lib/device-link/ports.ts';
import { createFakeClock } from '../../../../testing/fake-clock.ts';
import type { OpenRoom } from '../../open/open-room.ts';
import type { RoomPermission } from '../permission.ts';
import { ROOM, signer } from '../windows-fixture.ts';
import { createHomeFiles } from './home-files.ts';
import { createFileJournal } from './journal.ts';

const NODE = 'aoqqpp7tzyil4hlq3umoos6atft6jvrqtosq2xy53sdgiesvgg4a';
const box = { routeId: 'home', eventUrl: `ws://${NODE}/events` };

test('a file goes to the room’s home server once the person allows it, and can be deleted when the room is gone', async () => {
  const clock = createFakeClock();
  const blobs = new Map<string, Uint8Array>();
  const world = { agrees: false, status: 201, asked: 0, isWithdrawn: false };
  const expires = clock.nowMs() / 1000 + 1000;
  const permission = { account: signer.pubkey, room: ROOM, box, phase: 'active', expires } as RoomPermission;
  const answer = (status: number, said: object | Uint8Array = {}) => ({
    status,
    body: said instanceof Uint8Array ? said : utf8(JSON.stringify(said)),
  });
  const journal = createFileJournal((_name, work) => work());
  const past = Array.from({ length: 100 }, (_, index) => {
    const room = index.toString(16).padStart(64, '0');
    return { account: signer.pubkey, room, node: NODE, routeId: box.routeId, id: `${index}`, until: 1 };
  });
  await journal.change(() => ({ permissions: past, uploads: [] }));
  const files = createHomeFiles({
    journal,
    routes: { signer, selected: () => (world.isWithdrawn ? null : permission) },
    link: {
      boxes: () => [box],
      async request({ method, path, body, authorization }: LinkRequest) {
        const hash = method === 'PUT' ? toHex(sha256(body)) : path.slice(1);
        expect(authorization.startsWith('Nostr ')).toBe(method !== 'GET');
        if (method === 'PUT') {
          blobs.set(hash, body);
          return answer(world.status, { sha256: hash, size: body.length });
        }
        const blob = blobs.get(hash);
        if (!blob) return answer(404);
        if (method === 'GET') return answer(200, blob);
        blobs.delete(hash);
        return answer(200, { sha256: hash, blobDeleted: true });
      },
    },
    lock: (_name, work) => work(),
    clock,
  });
  const confirmInRoom = async () => {
    world.asked += 1;
    return world.agrees;
  };
  const room = { session: { roomId: ROOM }, page: { dialogs: { confirmInRoom } } } as unknown as OpenRoom;
  const order = { signal: new AbortController().signal, onProgress() {} };
  const needs = { clean: async (file: File) => file, createSpool: async () => null, fetchWithProgress: () => fetch };
  const upload = () => files.upload(room, new File(['a recipe'], 'recipe.txt'), order, needs);

  await expect(upload()).rejects.toThrow('Allow encrypted files on this room’s selected Yarnel first.');
  expect(blobs.size).toBe(0);
  world.agrees = true;
  const attachment = await upload();
  expect(attachment.url).toBe(`tvt://${NODE}/${attachment.sha256}`);
  expect((await files.download(ROOM, attachment)).size).toBe(attachment.size);
  const elsewhere = { ...attachment, url: attachment.url.replace('aoqq', 'boqq') };
  await expect(files.download(ROOM, elsewhere)).rejects.toThrow('belongs to a different Yarnel');

  world.status = 500;
  await expect(upload()).rejects.toThrow('refused the upload (500). The upload record was retained.');
  expect(world.asked).toBe(2);
  expect((await files.uploads()).map(({ status }) => status)).toEqual(['stored', 'uncertain']);

  world.isWithdrawn = true;
  await expect(files.download(ROOM, attachment)).rejects.toThrow('not a canonical paired node');
  for (const each of await files.uploads()) {
    expect(await files.remove(each)).toBe('The box confirmed deletion of your upload.');
  }
  expect([await files.uploads(), blobs.size]).toEqual([[], 0]);
});
