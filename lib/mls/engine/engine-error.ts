/*
 * Turns an engine error code into an `Error` carrying it.
 */
import type { EngineError, EngineErrorCode } from './types.ts';

export const engineError = (code: EngineErrorCode): EngineError =>
  Object.assign(new Error(`Private groups: ${code}`), { kind: 'engine', code } as const);
