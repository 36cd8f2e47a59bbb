import { startFiles } from './files.ts';
import { startRelay } from './relay.ts';

console.log((await startRelay({ port: 4869 })).url, (await startFiles({ port: 4870 })).url);
