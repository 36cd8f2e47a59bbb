import { afterEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { createLife } from '../../../../lib/flow/life.ts';
import { openInvite } from './invite-dialog.tsx';

afterEach(() => {
  vi.restoreAllMocks();
  document.body.replaceChildren();
});

test('the link is copied with one key, and stays selected where the browser refuses', async () => {
  const status = () => document.querySelector('#inviteStatus')?.textContent;
  const write = vi.spyOn(navigator.clipboard, 'writeText').mockResolvedValue();

  openInvite(document, createLife(), { link: 'https://quendle.example/#room', invitation: null });
  await userEvent.keyboard('{Enter}');
  await expect.poll(status).toMatch('Link copied.');
  expect(write).toHaveBeenCalledWith('https://quendle.example/#room');

  write.mockRejectedValue(new DOMException('No permission', 'NotAllowedError'));
  const byHand = vi.spyOn(document, 'execCommand').mockReturnValue(false);
  await userEvent.keyboard('{Enter}');
  await expect.poll(status).toMatch('Automatic copy was unavailable.');
  expect(byHand).toHaveBeenCalledWith('copy');
  expect(getSelection()?.toString()).toBe('https://quendle.example/#room');

  await userEvent.keyboard('{Escape}');
  await expect.poll(() => document.querySelector('dialog')).toBeNull();
});
