import { WebSocket } from 'ws';
import { countKeysInWork } from './own-work.ts';

/** Node 20 has none of its own. */
globalThis.WebSocket ??= WebSocket as unknown as typeof globalThis.WebSocket;

countKeysInWork();
