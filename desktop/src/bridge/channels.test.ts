import { expect, test, vi } from 'vitest';
import { HOME } from '../origin-policy.ts';
import type { Sender } from '../shell/shell.ts';
import { type ChannelNeeds, createChannels } from './channels.ts';

const PAGE: Sender = { mainWindow: true, mainFrame: true, url: `${HOME}?c=1#room` };
const FRAME: Sender = { ...PAGE, mainFrame: false };
const STRANGERS: Sender[] = [
  { ...PAGE, mainWindow: false },
  { ...PAGE, url: `${HOME}index.html` },
  { ...FRAME, url: 'https://elsewhere.invalid/j/' },
];

/** Services that write down who was asked for what. Each answers with its own name. */
function createNeeds(others: Partial<ChannelNeeds> = {}) {
  const log: string[] = [];
  const service = <T>(name: string, answers: Record<string, unknown> = {}) =>
    new Proxy({} as object, {
      get: (_, member: string) =>
        member in answers
          ? answers[member]
          : (...args: unknown[]) => {
              log.push([`${name}.${member}`, ...args.map((arg) => JSON.stringify(arg))].join(' ').trimEnd());
              return `${name}.${member}`;
            },
    }) as T;
  const program: Record<string, unknown> = {
    address: () => PAGE.url,
    call: service('call'),
    hosting: service('hosting', { pairing: () => undefined }),
    updates: service('updates'),
    links: service('links'),
    screenAccess: 'granted',
    tools: { area: service('area', { open: true }), redaction: service('redaction'), marks: service('marks') },
    drawing: service('drawing', { begin: async (lease: unknown, kind: unknown) => `${lease} ${kind}` }),
    notices: service('notices'),
    unread: service('unread'),
    menu: service('menu'),
    attachments: service('attachments'),
    ...others,
  };
  return { log, needs: service<ChannelNeeds>('program', program) };
}

/** Each channel with the frames that may use it, the answer that others get, arguments, their answer, and the calls that follow. */
const CHANNELS: [string, 'frame' | 'page', unknown, unknown[], unknown, string[]][] = [
  ['area-arm', 'frame', false, [], true, ['area.arm true']],
  ['area-state', 'frame', null, [], 'area.state', ['area.state']],
  ['area-check', 'frame', null, [], 'area.check', ['area.check']],
  ['own-capture-ids', 'frame', [], [], 'program.captureIds', ['program.captureIds']],
  ['device-settings', 'page', false, ['sound'], 'program.openDeviceSettings', ['program.openDeviceSettings "sound"']],
  ['screen-access', 'frame', 'unknown', [], 'granted', []],
  ['update-state', 'page', { phase: 'disabled' }, [], 'updates.state', ['updates.state']],
  ['update-install', 'page', false, [], 'program.installUpdate', ['program.installUpdate']],
  ['redaction-begin', 'frame', null, [], 'redaction.state', ['redaction.begin', 'area.arm false', 'redaction.state']],
  ['redaction-state', 'frame', null, [], 'redaction.state', ['redaction.state']],
  ['compositor-marks-begin', 'page', false, ['lease', 'window'], 'lease window', []],
  ['wirrel-relay-state', 'page', null, [], { state: 'hosting.state', pairing: null }, ['hosting.state']],
  ['wirrel-relay-start', 'page', false, [], true, ['hosting.start {"person":true}']],
  ['wirrel-relay-stop', 'page', false, [], 'hosting.stop', ['hosting.stop']],
  ['wirrel-relay-start-on-open', 'page', false, [true], 'hosting.setStartOnOpen', ['hosting.setStartOnOpen true']],
  ['wirrel-relay-remove-keys', 'page', false, [], 'hosting.removeKeys', ['hosting.removeKeys']],
  ['yarnel-room-window-ready', 'page', false, [], true, []],
  ['attachment-begin', 'page', null, [{}], 'attachments.begin', ['attachments.begin {}']],
  ['attachment-write', 'page', false, ['id', 1, true], 'attachments.write', ['attachments.write "id" 1 true']],
];

const MESSAGES: [string, 'frame' | 'page', unknown[], string[]][] = [
  ['open-room-ready', 'page', [], ['links.roomsReady']],
  ['pairing-ready', 'page', [], ['links.pairingReady']],
  ['area-action', 'frame', ['close'], ['area.action "close"', 'area.arm false']],
  ['marks-action', 'frame', ['draw', true], ['marks.action "draw" true']],
  ['compositor-marks-paint', 'page', ['lease', []], ['drawing.paint "lease" []']],
  ['compositor-marks-end', 'page', ['lease'], ['drawing.end "lease"']],
  ['redaction-action', 'frame', [null, 'all', true], ['redaction.action null "all" true']],
  ['unread', 'page', [3], ['unread.set 3']],
  ['notify', 'page', [{}], ['notices.show {}']],
  ['notify-clear-room', 'page', ['room'], ['notices.clearRoom "room"']],
  ['notify-clear', 'page', ['tag'], ['notices.clearTag "tag"']],
  ['call-state', 'page', [true], ['call.set true']],
  ['room-menu-state', 'page', [{}], ['menu.accept {}']],
  ['wirrel-relay-context', 'page', [{}], ['hosting.setContext {}']],
  ['attachment-close', 'page', ['id'], ['attachments.close "id"']],
  ['attachment-close-all', 'page', [], ['attachments.closeAll']],
];

test('every channel answers the page alone, and most of them only its main frame', async () => {
  const { log, needs } = createNeeds();
  const call = createChannels(needs);
  for (const [name, reach, neutral, args, answer, done] of CHANNELS) {
    const ask = (from: Sender) => call(`desktop:${name}`, args, from);
    for (const stranger of STRANGERS) expect(await ask(stranger), name).toEqual(neutral);
    if (reach === 'page') expect(await ask(FRAME), name).toEqual(neutral);
    expect(log.splice(0), name).toEqual([]);
    expect(await ask(reach === 'frame' ? FRAME : PAGE), name).toEqual(answer);
    expect(log.splice(0), name).toEqual(done);
  }
  for (const [name, reach, args, done] of MESSAGES) {
    const send = (from: Sender) => call(`desktop:${name}`, args, from);
    for (const stranger of reach === 'page' ? [...STRANGERS, FRAME] : STRANGERS) await send(stranger);
    expect(log.splice(0), name).toEqual([]);
    await send(reach === 'frame' ? FRAME : PAGE);
    expect(log.splice(0), name).toEqual(done);
  }
  expect(await call('desktop:shell', ['ls'], PAGE)).toBeUndefined();
  expect(await call('constructor', [], PAGE)).toBeUndefined();
});

test('arguments of the wrong kind change nothing', async () => {
  const { log, needs } = createNeeds();
  const call = createChannels(needs);
  expect(await call('desktop:wirrel-relay-start-on-open', ['true'], PAGE)).toBe(false);
  await call('desktop:call-state', [1], PAGE);
  await call('desktop:redaction-action', [7, 'close'], PAGE);
  await call('desktop:redaction-action', ['box', {}], PAGE);
  expect(log).toEqual([]);
});

test('without share tools their requests get the neutral answers', async () => {
  const call = createChannels(createNeeds({ tools: {}, drawing: undefined }).needs);
  const names = ['area-arm', 'area-state', 'redaction-begin', 'compositor-marks-begin'];
  const answers = names.map((name) => call(`desktop:${name}`, [], PAGE));
  expect(await Promise.all(answers)).toEqual([false, null, null, false]);
});

test('a request that fails is refused, a message that fails is logged', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {});
  const fail = () => {
    throw new Error('Full');
  };
  const attachments = { begin: fail, write: fail, close: fail, closeAll: fail };
  const call = createChannels(createNeeds({ attachments }).needs);
  await expect(call('desktop:attachment-begin', [{}], PAGE)).rejects.toThrow('Full');
  await call('desktop:attachment-close', ['id'], PAGE);
  expect(log.mock.calls).toEqual([['Message desktop:attachment-close failed:', 'Full']]);
  log.mockRestore();
});
