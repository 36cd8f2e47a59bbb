import { type ProgramFiles, readText } from '../../program-files.ts';
import type { Preload } from '../shell.ts';

/** The scripts that run in every document of a window before the page's own, in the layer's world and in the page's. */
export type PageScripts = { readonly layer: string; readonly mainWorld: string };

/** Built from `page/`. They find their constants around them, so that the page sees none. */
export function createPageScripts(files: ProgramFiles) {
  const read = (name: string) => readText(files, `desktop/page/${name}.js`);
  const built = Promise.all([read('layer'), read('main-world')]);
  built.catch(() => {}); // the caller that waits for the scripts hears of a failure

  return async (window: 'main' | 'child', preload: Preload, platform: string): Promise<PageScripts> => {
    const [layer, mainWorld] = await built;
    const switches = window === 'main' ? preload.mainSwitches : preload.childSwitches;
    return {
      layer: within({ isMainWindow: window === 'main', platform }, layer),
      mainWorld: within({ switches, platform }, `const preload = (bridgePort) => {${preload.script}\n};${mainWorld}`),
    };
  };
}

function within(constants: Readonly<Record<string, unknown>>, script: string): string {
  const values = Object.entries(constants).map(([name, value]) => `const ${name} = ${JSON.stringify(value)};`);
  return `{${values.join('')}${script}\n}`;
}
