import { systemClock } from '../../flow/clock.ts';
import type { ReaderPort } from './reader-messages.ts';
import { serveSnapshotRead } from './serve-read.ts';

serveSnapshotRead(globalThis as unknown as ReaderPort, systemClock);
