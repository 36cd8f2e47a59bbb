import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test } from 'vitest';
import { WebSocketServer } from 'ws';
import { allowedPermissions, FRAME_PERMISSIONS_POLICY } from '../../desktop/src/origin-policy.ts';
import { startTestShell, TEST_ORIGIN } from '../../testing/test-shell.ts';

const HOME = `${TEST_ORIGIN}/j/`;

test('the page has its permissions without a question, and its frames only those that do no harm', async () => {
  const shell = await startTestShell({
    pages: { '/j/': '<title>Page</title><iframe src="/j/boards/" allow="clipboard-write"></iframe>', '/j/boards/': '' },
    headers: { '/j/boards/': { 'Permissions-Policy': FRAME_PERMISSIONS_POLICY } },
    rules: { permissions: allowedPermissions },
  });
  await shell.main.load(HOME);
  const tries = `(async () => {
    const outcome = (promise) => promise.then(() => 'yes', (error) => error.name);
    const { navigator: inFrame } = document.querySelector('iframe').contentWindow;
    return {
      camera: await outcome(navigator.mediaDevices.getUserMedia({ video: true, audio: true })),
      notices: Notification.permission,
      storage: await navigator.storage.persist(),
      writing: await outcome(navigator.clipboard.writeText('copied')),
      reading: await outcome(navigator.clipboard.readText()),
      place: (await navigator.permissions.query({ name: 'geolocation' })).state,
      frameCamera: await outcome(inFrame.mediaDevices.getUserMedia({ video: true })),
    };
  })()`;
  expect(await shell.evaluate(tries)).toEqual({
    camera: 'yes',
    notices: 'granted',
    storage: true,
    writing: 'yes',
    reading: 'NotAllowedError',
    place: 'denied',
    frameCamera: 'NotAllowedError',
  });
  const frameWrites = `(() => {
    const { window: frame, document } = window.frames[0];
    frame.focus();
    return frame.navigator.clipboard.writeText('from a board').then(() => 'yes', (error) => error.message);
  })()`;
  expect(await shell.evaluate(frameWrites)).toBe('yes');
  await shell.close();
});

test('the person is asked once about relays on this computer, however many are dialled, and again after a refusal', async () => {
  const relay = new WebSocketServer({ host: '127.0.0.1', port: 0 });
  await new Promise((resolve) => relay.once('listening', resolve));
  onTestFinished(() => relay.close());
  const answers = [false, true];
  let questions = 0;
  let answer = () => {};
  const allDialled = new Promise<void>((resolve) => {
    answer = resolve;
  });
  const shell = await startTestShell({
    rules: {
      async localNetwork() {
        questions++;
        await allDialled;
        return answers.shift() ?? false;
      },
    },
  });
  await shell.main.load(HOME);
  const dial = () =>
    shell.evaluate(`new Promise((resolve) => {
      const socket = new WebSocket('ws://127.0.0.1:${(relay.address() as AddressInfo).port}');
      socket.onopen = () => resolve('open');
      socket.onerror = () => resolve('blocked');
    })`);

  expect(await Promise.all([dial(), dial(), dial()])).toEqual(['blocked', 'blocked', 'blocked']);
  answer();
  await expect.poll(() => answers).toEqual([true]);
  expect(questions).toBe(1);
  expect(await dial()).toBe('blocked');
  await expect.poll(dial).toBe('open');
  expect(questions).toBe(2);
  await shell.close();
});

test('the person is asked in the same way about a node at home', async () => {
  const node = createServer((_request, response) =>
    response.writeHead(200, { 'Access-Control-Allow-Origin': '*' }).end(),
  );
  await new Promise<void>((resolve) => node.listen(0, '127.0.0.1', resolve));
  onTestFinished(() => void node.close());
  let questions = 0;
  const localNetwork = async () => {
    questions++;
    return true;
  };
  const shell = await startTestShell({ rules: { localNetwork } });
  await shell.main.load(HOME);
  const { port } = node.address() as AddressInfo;
  const ask = () => shell.evaluate(`fetch('http://127.0.0.1:${port}/').then(({ status }) => status, () => 'blocked')`);
  expect(await ask()).toBe('blocked');
  await expect.poll(ask).toBe(200);
  expect(questions).toBe(1);
  await shell.close();
});

test('a share begins only when the program agrees to what the person chose', async () => {
  const judged: string[] = [];
  const shell = await startTestShell({
    extraFlags: ['--use-fake-ui-for-media-stream'],
    rules: {
      permissions: allowedPermissions,
      async capture({ id }, from) {
        judged.push(`${from} ${id.split(':')[0]}`);
        return judged.length > 1;
      },
    },
  });
  await shell.main.load(HOME);
  const share = `navigator.mediaDevices.getDisplayMedia({ video: true })
    .then((stream) => stream.getVideoTracks()[0].readyState, (error) => error.name)`;
  expect(await shell.evaluate(share)).toBe('NotAllowedError');
  expect(await shell.evaluate(share)).toBe('live');
  expect(judged).toEqual(['main screen', 'main screen']);
  await shell.close();
});
