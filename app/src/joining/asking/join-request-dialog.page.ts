import { afterEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { openJoinRequest } from './join-request-dialog.tsx';

afterEach(() => {
  vi.restoreAllMocks();
  document.body.replaceChildren();
});

function open(name: string | null = null) {
  const attempt = new AbortController();
  const cancel = () => attempt.abort();
  return openJoinRequest(document, {
    title: 'Choir',
    lead: 'A member decides.',
    name,
    cancel,
    signal: attempt.signal,
  });
}
const button = (name: string) => page.getByRole('button', { name });

test('nothing is asked without a name, and the wait for an answer can be given up', async () => {
  const { ready, phase } = open();
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByText('Type the name people here will see.')).toBeVisible();
  await userEvent.keyboard('Ann{Enter}');
  expect(await ready).toBe('Ann');
  phase('waiting');
  await expect.element(page.getByText('Your request reached a relay.')).toBeVisible();
  await expect.element(button('Requesting…')).toBeDisabled();
  await userEvent.keyboard('{Escape}');
  expect(document.querySelector('dialog')).toBeNull();

  const closed = open('Ann');
  const givenUp = expect(closed.ready).rejects.toMatchObject({ name: 'AbortError', requested: false });
  await button('Close invitation').click();
  await givenUp;
});

test('camera and microphone are off from the moment in which the person asks', async () => {
  const { ready } = open('Ann');
  const devices = vi.spyOn(navigator.mediaDevices, 'getUserMedia');
  await button('Preview camera').click();
  await expect.element(button('Stop camera preview')).toBeVisible();
  const camera: MediaStream = await devices.mock.results[0]?.value;
  const late = camera.clone();
  const areOn = () =>
    [camera, late].map((stream) => stream.getTracks().some(({ readyState }) => readyState === 'live'));
  expect(areOn()).toEqual([true, true]);

  // the browser asks for permission, and the answer comes too late
  const permission = Promise.withResolvers<MediaStream>();
  devices.mockReturnValueOnce(permission.promise);
  await button('Test microphone').click();
  await button('Request to join').click();
  await ready;
  permission.resolve(late);
  await expect.poll(areOn).toEqual([false, false]);
});
