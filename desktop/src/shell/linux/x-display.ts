import { connect } from 'node:net';
import type { Screen } from '../screen.ts';
import type { Rect } from '../shell.ts';
import { createFreeWindows } from './free-windows.ts';
import { holdNewWindows } from './new-windows.ts';
import { ask, connectToX, type XConnection } from './x-connection.ts';
import { readPlace, windowsOf } from './x-windows.ts';

const ANSWERS_WITHIN_MS = 1000;
/** Some managers move a window within its frame, or put it away, without a word to others. */
const LOOK_EVERY_MS = 100;

/** Whether there is an X server. What speaks with it is loaded with the first tool that needs it. */
export function hasXServer({ DISPLAY = '' }: Readonly<Record<string, string | undefined>>): Promise<boolean> {
  const [, host, number] = /^(?:unix|local)?\/?([^:/]*):(\d+)/.exec(DISPLAY) ?? [];
  if (number === undefined) return Promise.resolve(false);
  const socket = connect(host ? { host, port: 6000 + Number(number) } : { path: `/tmp/.X11-unix/X${number}` });
  return new Promise((resolve) => {
    const answer = (is: boolean) => {
      socket.destroy();
      resolve(is);
    };
    socket.setTimeout(ANSWERS_WITHIN_MS, () => answer(false));
    socket.once('connect', () => answer(true)).once('error', () => answer(false));
  });
}

export async function openXScreen(): Promise<Screen> {
  const x = await connectToX();
  const { free } = createFreeWindows(x);
  return {
    async pointer() {
      const pointer = await ask<{ readonly rootX: number; readonly rootY: number }>((answer) =>
        x.client.QueryPointer(x.root, answer),
      );
      return { x: pointer?.rootX ?? 0, y: pointer?.rootY ?? 0 };
    },
    outputs: () => readOutputs(x),
    onOutputs: (changed) => x.on(({ name }) => name === 'RRScreenChangeNotify' && changed()),
    follow(window, report) {
      let latest: string | undefined;
      async function look(): Promise<void> {
        const place = await readPlace(x, window);
        const now = JSON.stringify(place);
        if (!timer || now === latest) return;
        latest = now;
        report(place);
      }
      let timer: NodeJS.Timeout | undefined = setInterval(look, LOOK_EVERY_MS);
      const stop = x.on(({ name }) => name === 'ConfigureNotify' && void look());
      void look();
      return () => {
        clearInterval(timer);
        timer = undefined;
        stop();
      };
    },
    windowsOf: (process) => windowsOf(x, process),
    holdNew: (process) => holdNewWindows({ x, free }, process),
    close: x.close,
  };
}

/** Captures name a display by the number that X has given to the name of its output. */
async function readOutputs({ client, randr, root }: XConnection) {
  const resources = await ask<{ readonly outputs: readonly number[] }>((answer) =>
    randr.GetScreenResourcesCurrent(root, answer),
  );
  const outputs = await Promise.all(
    (resources?.outputs ?? []).map(async (output) => {
      const info = await ask<{ readonly crtc: number; readonly name: string }>((answer) =>
        randr.GetOutputInfo(output, 0, answer),
      );
      if (!info?.crtc) return []; // no display is plugged in
      const [bounds, atom] = await Promise.all([
        ask<Rect>((answer) => randr.GetCrtcInfo(info.crtc, 0, answer)),
        ask<number>((answer) => client.InternAtom(false, info.name, answer)),
      ]);
      if (!bounds || atom === null) return [];
      const { x, y, width, height } = bounds;
      return [{ captureId: `screen:${atom}:0`, bounds: { x, y, width, height } }];
    }),
  );
  return outputs.flat();
}
