import type { Product } from './build-when-changed.mjs';

export declare function programBuild(
  root: string,
  settings?: NodeJS.ProcessEnv,
): { readonly hasPrivateGroups: boolean; readonly folder: string; readonly product: Product };
