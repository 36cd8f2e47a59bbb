import type { TovrelEngine as Engine, EngineConfig } from '../lib/device-link/engine.ts';

export declare const TovrelEngine: { start(config: EngineConfig): Promise<Engine> };
