/*
 * Drives the sign-in dialog in a real browser, with clicks and keys, through `login` itself.
 * `open` starts a sign-in and gives its promise, which a test awaits after it has played the
 * person's part; ways of the test's own stand in where a remote signer would be needed. Screens
 * change asynchronously, so the tests poll for a text, an element or the focus before they take
 * the next step. The dialog is one per page, which is why each test has to leave none behind.
 */
import { decodeQR } from 'qr/decode.js';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { systemClock } from '../../../lib/flow/clock.ts';
import { fakeCamera } from '../../../lib/qr/camera-fixture.ts';
import { createMemoryStore } from '../../../lib/storage/memory-store.ts';
import { createLocalSignerFromNsec } from '../local-signer.ts';
import { type LoginOptions, login } from '../login.ts';
import { APART, fakeExtension, NSEC_1, PUBKEY_1 } from '../login-fixture.ts';
import type { LoginWays, PairingScreen, RemoteSignerScreen } from '../login-types.ts';
import type { Signer } from '../signer.ts';
import { WAYS_WITHOUT_SIGNER_APP } from '../ways-without-signer-app.ts';
import { loginDialog } from './login-dialog.tsx';

const dialog = () => document.querySelector<HTMLDialogElement>('#obrin-login-dialog');
/**
 * The cast hides that nothing may be found: polls for an element rely on the empty result to wait
 * until it is there.
 */
const find = (selector: string) => dialog()?.querySelector<HTMLInputElement>(selector) as HTMLInputElement;
const press = (selector: string) => userEvent.click(find(selector));
const status = () => find('[role=status]')?.textContent;
const focused = () => (document.activeElement as HTMLElement | null)?.dataset;

// A test that failed half-way may leave its dialog open, and the next sign-in would wait behind
// it.
afterEach(async () => {
  vi.restoreAllMocks();
  dialog()?.close();
  await expect.poll(dialog).toBeNull();
});

/** The dialog as `login` opens it, with ways of the test's own in place of some. */
function open(host: LoginOptions['host'] = {}, own: Partial<LoginWays> = {}, options: Partial<LoginOptions> = {}) {
  return login({
    ...APART,
    appName: 'Quendle',
    storage: createMemoryStore(),
    clock: systemClock,
    host,
    // The test's ways are spread last, so they win over those that `login` made.
    dialog: (ways) => loginDialog(document)({ ...ways, ...own }),
    ...options,
  });
}

test('without an extension the phone comes first, the arrow keys go round, and Escape gives up', async () => {
  const session = open();
  await expect.poll(() => focused()?.choice).toBe('remote-obrin');
  const buttons = () => [...(dialog()?.querySelectorAll('button') ?? [])];
  // A choice has its title in a `strong` beside an explanation; a plain button such as Cancel is
  // all title.
  const titles = () => buttons().map((button) => (button.querySelector('strong') ?? button).textContent);
  expect(titles()).toEqual(['Use your phone', 'Use this device', 'Advanced', 'Cancel']);
  expect(dialog()?.querySelector('.primary')).toBe(document.activeElement);

  // From the first of four buttons, one step up wraps round to Cancel and the second reaches
  // Advanced, which Enter opens.
  await userEvent.keyboard('{ArrowUp}{ArrowUp}{Enter}');
  await expect.poll(() => focused()?.choice).toBe('bunker');
  expect(titles().slice(2)).toEqual(['Paste bunker URI', 'Connect a Nostr signer', 'Paste private key', 'Cancel']);
  // Now there are six buttons and the focus is on the third. Three steps up pass the second and
  // the first and wrap to the last; one step down wraps to the first again.
  await userEvent.keyboard('{ArrowUp}{ArrowUp}{ArrowUp}{ArrowDown}');
  expect(focused()?.choice).toBe('remote-obrin');
  await userEvent.keyboard('{Escape}');
  expect([await session, dialog()]).toEqual([null, null]);
});

test('a page that knows no signer web application offers the other ways, and shows them as it likes', async () => {
  const titles = () => [...(dialog()?.querySelectorAll('strong') ?? [])].map((each) => each.textContent);
  const byDefault = open({}, {}, { signerApp: undefined });
  await expect.poll(titles).toEqual(['Paste bunker URI', 'Connect a Nostr signer', 'Paste private key']);
  await press('[data-choice=cancel]');
  expect(await byDefault).toBeNull();

  const session = open({ nostr: fakeExtension() }, {}, { ...WAYS_WITHOUT_SIGNER_APP, signerApp: undefined });
  await expect
    .poll(titles)
    .toEqual(['Browser extension', 'Connect a Nostr signer', 'Paste bunker URI', 'Paste private key']);
  expect(dialog()?.textContent).toContain(WAYS_WITHOUT_SIGNER_APP.intro);
  expect(find('[data-choice=bunker] small').textContent).toContain('It begins with bunker://');
  await press('[data-choice=nip07]');
  expect(await session).toMatchObject({ pubkey: PUBKEY_1 });
});

test('an extension that comes while the person chooses is offered, and one that refuses leads back', async () => {
  // Handed over empty and filled later: the sign-in must see the extension appear on this very
  // object.
  const host: LoginOptions['host'] & { nostr?: unknown } = {};
  const session = open(host);
  await expect.poll(() => find('[data-choice=remote-obrin]')).toBeTruthy();
  const extension = fakeExtension();
  // Refuses the first request alone, so that the second attempt below can succeed.
  vi.spyOn(extension, 'getPublicKey').mockRejectedValueOnce(new Error('User rejected'));
  host.nostr = extension;
  await expect.poll(() => find('[data-choice=nip07]')).toBeTruthy();
  await press('[data-choice=nip07]');
  await expect.poll(status).toBe('✗ User rejected');
  // No button is pressed here: the extension screen goes back by itself once the failure has had
  // its time to be read.
  await expect.poll(() => find('[data-choice=nip07]')).toBeTruthy();

  await press('[data-choice=nip07]');
  expect(await session).toMatchObject({ pubkey: PUBKEY_1, method: 'nip07' });
});

test('the person pastes a key, with the keyboard alone, and no field keeps it', async () => {
  const session = open({}, {}, { methods: ['nsec'] });
  await expect.poll(() => focused()?.choice).toBe('nsec');
  await userEvent.keyboard('{Enter}');
  const key = () => find('#obrin-login-nsec-input');
  await expect.poll(() => document.activeElement === key()).toBe(true);

  await userEvent.keyboard('{Enter}');
  await expect.poll(status).toBe('Please paste an nsec or ncryptsec.');
  await userEvent.keyboard('npub1{Enter}');
  await expect.poll(status).toMatch(/^✗ This is not a private key\./);

  // Held in a variable because the field is gone from the page after the sign-in, and its value
  // has to be read even then.
  const field = key();
  await userEvent.fill(field, NSEC_1);
  // a password field would have the browser offer to save the key
  expect([field.localName, getComputedStyle(field).getPropertyValue('-webkit-text-security')]).toEqual([
    'textarea',
    'disc',
  ]);
  await userEvent.keyboard('{Enter}');
  expect(await session).toMatchObject({ pubkey: PUBKEY_1, method: 'nsec' });
  expect([dialog(), field.value]).toEqual([null, '']);
});

test('a protected key asks for its password', async () => {
  // With a preferred method the dialog opens on that method's screen, without a choice first.
  const session = open({}, {}, { preferredMethod: 'nsec' });
  await expect.poll(() => find('#obrin-login-nsec-input')).toBeTruthy();
  await userEvent.fill(
    find('#obrin-login-nsec-input'),
    'ncryptsec1qgg9947rlpvqu76pj5ecreduf9jxhselq2nae2kghhvd5g7dgjtcxfqtd67p9m0w57lspw8gsq6yphnm8623nsl8xn9j4jdzz84zm3frztj3z7s35vpzmqf6ksu8r89qk5z2zxfmu5gv8th8wclt0h4p',
  );
  await userEvent.keyboard('{Enter}');
  await expect.poll(status).toBe('This key is password-protected. Enter its password.');
  // The focus has moved to the password field, so the keys typed next land there and not in the
  // key's field.
  expect(document.activeElement).toBe(find('#obrin-login-nsec-password'));
  await userEvent.keyboard('wrong{Enter}');
  await expect.poll(status).toBe('✗ Wrong password, or this is not a valid ncryptsec.');

  await press('[data-action=toggle-password]');
  expect(find('#obrin-login-nsec-password').type).toBe('text');
  // `fill` replaces the wrong password, where typing would have added to it.
  await userEvent.fill(find('#obrin-login-nsec-password'), 'nostr');
  await press('[data-action=connect]');
  expect((await session)?.method).toBe('nsec');
});

/** A signer elsewhere, which the test lets answer. */
function signerElsewhere() {
  // A copy with another method, so that the spy on `close` sits on this object and a local key can
  // pass for a bunker's.
  const signer: Signer = { ...createLocalSignerFromNsec(NSEC_1), method: 'bunker' };
  const close = vi.spyOn(signer, 'close');
  return { signer, close };
}

test('a bunker link is pasted, and a failed connection can be tried again', async () => {
  const { signer } = signerElsewhere();
  const links: string[] = [];
  const connectBunker = async (link: string, screen: RemoteSignerScreen) => {
    // `push` gives the new length: 1 at the first attempt, which fails, and 2 at the second, which
    // goes on to the approval.
    if (links.push(link) === 1) throw new Error('bunker-connect-timeout');
    screen.showApproval('https://signer.example/approve');
    // Checked before the signer is returned, since the status line changes as soon as the
    // connection is there.
    await expect.poll(() => find('#obrin-login-bunker-status a')?.getAttribute('href')).toMatch(/approve$/);
    return signer;
  };
  // Null is what a browser gives when it refuses the window; the link in the status line must then
  // still be there to click.
  const opened = vi.spyOn(window, 'open').mockReturnValue(null);
  const session = open({}, { connectBunker }, { preferredMethod: 'bunker' });
  await expect.poll(() => document.activeElement?.id).toBe('obrin-login-bunker-input');
  await userEvent.keyboard('{Enter}');
  await expect.poll(status).toBe('Please paste a bunker URI.');

  await userEvent.keyboard(' bunker://one {Enter}');
  await expect.poll(status).toMatch(/^✗ Your signer did not answer\./);
  // The field kept its text through the failure, so the same link is sent again, both times
  // without the spaces typed around it.
  await press('[data-action=connect]');
  expect(await session).toMatchObject({ pubkey: PUBKEY_1, method: 'bunker' });
  expect(links).toEqual(['bunker://one', 'bunker://one']);
  expect(opened).toHaveBeenCalledWith('https://signer.example/approve', '_blank', expect.stringContaining('noopener'));
});

test('a bunker link is scanned, also in capitals, and connects when the person says so', async () => {
  const camera = fakeCamera();
  onTestFinished(camera.end);
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockResolvedValue(camera.stream);
  const connectBunker = vi.fn(async () => signerElsewhere().signer);
  const session = open({}, { connectBunker }, { preferredMethod: 'bunker' });
  await expect.poll(() => find('[data-action=scan]')).toBeTruthy();
  await press('[data-action=scan]');
  // A code of the wrong kind is reported, but the camera has to stay on for the next one.
  camera.show('nostrconnect://one');
  await expect.poll(status).toBe('✗ That QR is not a supported pairing URI.');
  camera.show('BUNKER://ONE');
  await expect.poll(() => find('#obrin-login-bunker-input').value).toBe('BUNKER://ONE');
  // The scan has ended and the link is in the field, yet nothing has been connected until the
  // person presses the button.
  expect([status(), find('video'), connectBunker.mock.calls]).toEqual(['QR code scanned.', null, []]);
  await press('[data-action=connect]');
  expect((await session)?.pubkey).toBe(PUBKEY_1);
});

test('the pairing link is shown as a code, and each showing has a link of its own', async () => {
  const { signer, close } = signerElsewhere();
  const screens: PairingScreen[] = [];
  let answer = (_signer: Signer) => {};
  const pairSigner = (screen: PairingScreen) => {
    // `push` numbers the showings, so the first link ends in `secret=1` and the second in
    // `secret=2`, which tells the codes apart.
    screen.showLink(`nostrconnect://${PUBKEY_1}?relay=wss%3A%2F%2Fr.example&secret=${screens.push(screen)}`);
    return new Promise<Signer>((resolve) => {
      answer = resolve;
    });
  };
  const session = open({}, { pairSigner }, { methods: ['nostrconnect'] });
  await expect.poll(() => find('[data-choice=nostrconnect]')).toBeTruthy();
  await press('[data-choice=nostrconnect]');
  // Reads the code back from the canvas as a phone would. Null while there is no canvas or it has
  // no size, so that the poll goes on.
  const shown = () => {
    const canvas = dialog()?.querySelector('canvas');
    const { width = 0, height = 0 } = canvas ?? {};
    const frame = width && canvas?.getContext('2d')?.getImageData(0, 0, width, height);
    return frame ? decodeQR(frame) : null;
  };
  await expect.poll(shown).toMatch(/secret=1$/);
  expect(find('#obrin-login-nc-uri').value).toBe(shown());
  const lost = (relay: string) =>
    screens[0]?.onStatus({ type: 'error', phase: 'relay', relay, message: 'relay-connection-failed' });
  screens[0]?.onStatus({ type: 'relay-connected', relay: 'one' });
  // A relay that fails while another is connected changes nothing the person has to know. Losing
  // the connected one as well leaves no way to the signer, and is shown.
  lost('two');
  await expect.poll(status).toBe('Connected to relay one. Waiting for signer approval...');
  lost('one');
  await expect.poll(status).toMatch(/^✗ Your signer’s relay could not be reached\./);
  screens[0]?.onStatus({ type: 'signer-seen' });
  await expect.poll(status).toBe('Signer seen. Verifying approval...');

  await press('[data-action=back]');
  expect(screens[0]?.signal.aborted).toBe(true);
  // `answer` still belongs to the first showing, which the person has left. A signer that arrives
  // there has no taker and must be closed.
  answer(signer);
  await expect.poll(() => close.mock.calls.length).toBe(1);

  await expect.poll(() => find('[data-choice=nostrconnect]')).toBeTruthy();
  await press('[data-choice=nostrconnect]');
  await expect.poll(shown).toMatch(/secret=2$/);
  // Here it settles the second showing, whose signer completes the sign-in.
  answer(signerElsewhere().signer);
  expect(await session).toMatchObject({ pubkey: PUBKEY_1, method: 'bunker' });
});

test('a signer that gives no valid proof ends the sign-in with that failure, and is closed', async () => {
  const { signer, close } = signerElsewhere();
  // The spread takes the spied `close` along, so the count below also covers this signer.
  const lying = {
    ...signer,
    // Signs properly, but without the tags that carry the challenge: the signature holds and the
    // proof does not.
    signEvent: (event: Parameters<Signer['signEvent']>[0]) => signer.signEvent({ ...event, tags: [] }),
  };
  const session = open({}, { connectBunker: async () => lying }, { preferredMethod: 'bunker' });
  await expect.poll(() => find('#obrin-login-bunker-input')).toBeTruthy();
  // Attached before the keys are pressed, so that the rejection finds a handler whenever it comes.
  const failure = expect(session).rejects.toThrow('auth-event-invalid:challenge-mismatch');
  await userEvent.keyboard('bunker://one{Enter}');
  await failure;
  expect([close.mock.calls.length, dialog()]).toEqual([1, null]);
});

test('one dialog at a time: the next sign-in waits for the first, also when the page ends that one', async () => {
  // Both start at once, and the heading shows whose turn it is.
  const [first, second] = [open(), open({}, {}, { appName: 'Plosket' })];
  await expect.poll(() => find('h2')?.textContent).toBe('Sign in to Quendle');
  // Sent by the page, not by a key: this end, too, must let the waiting sign-in go on.
  dialog()?.dispatchEvent(new Event('cancel'));
  expect(await first).toBeNull();
  await expect.poll(() => find('h2')?.textContent).toBe('Sign in to Plosket');
  await press('[data-choice=cancel]');
  expect(await second).toBeNull();
});
