/*
 * Runs the relay panel in a real browser page on top of the real `createHostedRelay`, with only
 * the desktop process replaced. `open` keeps the listener that the relay registers, and `tell`
 * uses it to play the desktop's part and push states. Each push goes through the relay to its
 * listeners, which draw the panel again. The tests then click as a person would and look at the
 * words on the page and at the calls that reached the desktop.
 */
import { render } from 'preact';
import { expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import '../../../../web/styles/tokens.css';
import '../../../../web/styles/base.css';
import '../../../../web/styles/components.css';
import '../../../../web/styles/settings.css';
import '../../../../web/styles/hosting.css';
import type { QuendleDesktop, RelayHostState, RelayView } from '../../../../lib/desktop-bridge.ts';
import { systemClock } from '../../../../lib/flow/clock.ts';
import { createDialogQueue } from '../../../../lib/ui/dialog-queue.ts';
import { deviceInMemory } from '../../records/records-fixture.ts';
import { createHostedRelay, HAS_LEFT } from './hosted-relay.ts';
import { HostedRelayPanel } from './panel.tsx';

const OFF: RelayHostState = {
  available: true,
  blocked: false,
  wanted: false,
  startOnOpen: false,
  today: 0,
  dailyLimit: 5_000_000_000,
  status: 'off',
};

/** A computer that could host a relay. */
async function open() {
  let listener: (view: RelayView) => void = () => {};
  // Changes are laid over `OFF`, not over the state told before, so a test must repeat whatever
  // should last.
  const tell = (changes: Partial<RelayHostState>) => listener({ state: { ...OFF, ...changes }, pairing: null });
  const desktop = {
    onRelayState(heard: typeof listener) {
      listener = heard;
      return () => {};
    },
    relayState: async () => ({ state: OFF, pairing: null }),
    setRelayContext: vi.fn(),
    relayStart: vi.fn(async () => true),
    relayStop: vi.fn(async () => true),
    relaySetStartOnOpen: vi.fn(async () => false),
  };
  const context = () => ({ relays: ['wss://relay.example/'], handPaired: false });
  const relay = createHostedRelay({
    desktop: desktop as unknown as QuendleDesktop,
    clock: systemClock,
    source: null,
    context,
  });
  const element = document.createElement('div');
  element.className = 'settings-page';
  document.body.replaceChildren(element);
  const needs = { window, clock: systemClock, store: deviceInMemory(), dialogs: createDialogQueue(document) };
  // Nothing is drawn until the relay first tells of a change, which happens when the answer of
  // `relayState` arrives.
  relay.onChange(() => render(<HostedRelayPanel pairedNode={{ state: 'none' }} relay={relay} {...needs} />, element));
  // That answer comes asynchronously; a test that clicked before it would find no panel.
  await expect.poll(() => relay.state).not.toBeNull();
  return { desktop, relay, tell };
}

const button = (name: string) => page.getByRole('button', { name, exact: true });

test('the relay runs after the person has agreed to what that means, and until they stop it', async () => {
  const { desktop, tell } = await open();
  await userEvent.click(button('Turn on…'));
  await expect.element(page.getByText('up to 5 GB a day')).toBeVisible();
  await userEvent.click(button('Cancel'));
  // Cancelling the question must leave the relay off.
  expect(desktop.relayStart).not.toHaveBeenCalled();
  await userEvent.click(button('Turn on…'));
  await userEvent.click(button('Turn on'));
  expect(desktop.relayStart).toHaveBeenCalledOnce();
  // The relay offers its context at the first state and again at the start, but sends it only when
  // its text has changed. Here it stays the same, so one call is right.
  expect(desktop.setRelayContext).toHaveBeenCalledOnce();

  // 1,300,000,000 of the 5,000,000,000 bytes in `OFF` must read as 1.3 GB of 5 GB.
  tell({ status: 'running', wanted: true, today: 1_300_000_000, counts: { allocations: 2 } });
  await expect.element(page.getByText('In use now · Relayed today: 1.3 GB of 5 GB')).toBeVisible();
  // The mock answers false to the choice, so the switch has to fall back after the click.
  const atStart = page.getByRole('switch');
  await userEvent.click(atStart);
  // the desktop process could not keep the choice
  await expect.element(atStart).not.toBeChecked();
  await userEvent.click(button('Stop'));
  expect(desktop.relayStop).toHaveBeenCalledOnce();
});

test('another member checks the relay, and their result goes away when the relay stops', async () => {
  const { relay, tell } = await open();
  const ask = vi.fn(async (device: string) => {
    // The relay compares the message of the error, so it must be this very constant to count as
    // having left.
    if (device === 'gone') throw new Error(HAS_LEFT);
    return { ok: true };
  });
  const mira = { device: 'mira', label: 'Mira', who: 'Mira' };
  const phone = { device: 'gone', label: 'Your other device', who: 'your other device' };
  const endOffer = relay.offerRoom(() => ({ title: 'Choir', candidates: [phone, mira], ask }));
  // The room offered above can be used only now, as the relay gives no room unless it is running.
  tell({ status: 'running' });
  const check = async (label: string) => {
    await userEvent.click(button('Check from another device…'));
    await userEvent.click(page.getByLabelText(label));
    await userEvent.click(button('Check'));
  };
  await check('Your other device');
  await expect.element(page.getByText('Your other device has left the room. Pick someone else.')).toBeVisible();
  await check('Mira');
  await expect.element(page.getByText(/Reachable, checked from Mira at/)).toBeVisible();

  await userEvent.click(button('Check from another device…'));
  // Taking the offer back while the sheet is open leaves no room to pick from, so the sheet must
  // close by itself.
  endOffer();
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
  // Any state other than running drops the result, and starting again must not bring it back.
  tell({ status: 'stopping' });
  tell({ status: 'running' });
  await expect.element(page.getByText('Not checked from outside yet')).toBeVisible();
});
