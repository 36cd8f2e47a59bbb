import { once } from 'node:events';
import { createInterface } from 'node:readline';
import { hostingWith } from './hosting.ts';

// Hosts a call relay in a process that a test may kill: node scripts/run-ts.mjs testing/hosting-process.ts <node program>
// <profile> <control relay>. Says each state, and stops the relay when it is told anything.
const [program = '', profile = '', relay] = process.argv.slice(2);
const host = await hostingWith(program, profile);
const hosting = host?.(() => console.log(JSON.stringify(hosting?.state())));
hosting?.setContext({ participant: 'a'.repeat(64), relays: [relay] });
hosting?.start({ person: true });
await once(createInterface(process.stdin), 'line');
await hosting?.stop({ block: true });
process.exit();
