import type { TestProject } from 'vitest/node';
import { startFiles } from './files.ts';
import { startPublicRelay } from './relay.ts';

declare module 'vitest' {
  interface ProvidedContext {
    relay: string;
    files: string;
    /** A file server that sends uploads on. */
    movedFiles: string;
  }
}

/** One relay and one file server for the whole run. A test that needs faults starts its own. */
export default async function startServices(project: TestProject) {
  const [relay, files, movedFiles] = await Promise.all([
    startPublicRelay(),
    startFiles(),
    startFiles({ uploadPath: '/elsewhere' }),
  ]);
  project.provide('relay', relay.url);
  project.provide('files', files.url);
  project.provide('movedFiles', movedFiles.url);
  return () => Promise.all([relay.close(), files.close(), movedFiles.close()]);
}
