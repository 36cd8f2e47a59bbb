import { beforeEach } from 'vitest';

/** Each file has a frame of its own. Until that has the focus, no key gets there, even when a field in it has been chosen. */
beforeEach(() => window.focus());
