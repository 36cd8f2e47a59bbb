import { render } from 'preact';
import { afterEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import type { JoinRequest } from '../../open/join-request.ts';
import { JoinRequestForm } from './join-request-form.tsx';

afterEach(() => {
  vi.restoreAllMocks();
  document.body.replaceChildren();
});

function open(name: string | null = null) {
  const element = document.body.appendChild(document.createElement('div'));
  const [ask, cancel] = [vi.fn<JoinRequest['ask']>(), vi.fn()];
  const show = (step: JoinRequest['step']) =>
    render(<JoinRequestForm step={step} lead="" name={name} ask={ask} cancel={cancel} />, element);
  show('preview');
  return { ask, cancel, show };
}
const button = (name: string) => page.getByRole('button', { name });

test('nothing is asked without a name, nor twice, and the wait for an answer can be given up', async () => {
  const { ask, cancel, show } = open();
  await userEvent.click(page.getByLabelText('Your name'));
  await userEvent.keyboard('{Enter}');
  await expect.element(page.getByText('Type the name people here will see.')).toBeVisible();
  await userEvent.keyboard('Ann{Enter}');
  show('waiting');
  await userEvent.keyboard('{Enter}');
  expect(ask).toHaveBeenCalledExactlyOnceWith('Ann');
  await expect.element(page.getByText('Your request reached a relay.')).toBeVisible();
  await expect.element(button('Requesting…')).toBeDisabled();
  await button('Cancel request').click();
  expect(cancel).toHaveBeenCalledOnce();
});

test('camera and microphone are off from the moment in which the person asks', async () => {
  const { ask, show } = open('Ann');
  ask.mockImplementation(() => show('preparing'));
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
  expect(ask).toHaveBeenCalledOnce();
  permission.resolve(late);
  await expect.poll(areOn).toEqual([false, false]);
});
