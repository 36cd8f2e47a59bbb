import { timeMessages } from './message.ts';
import { inNewFolder, type Start, startBareEngine, startProgram } from './start.ts';

/** Many of each, by turns, so that a busy moment of the machine meets both. One is enough to see that it works. */
const isSmoke = process.argv.includes('--smoke');
const RUNS = isSmoke ? 1 : 7;
/** Nobody may write more than thirty in a minute. */
const MESSAGES = isSmoke ? 1 : 25;

const median = (values: readonly number[]) => [...values].sort((a, b) => a - b)[Math.floor(values.length / 2)] ?? 0;

function line(title: string, ...cells: readonly string[]): void {
  console.log(title.padEnd(28) + cells.map((cell) => cell.padStart(14)).join(''));
}

function compare(what: string, unit: string, ours: readonly number[], bare: readonly number[]): void {
  const [own, engine] = [median(ours), median(bare)];
  line(what, `${Math.round(own)} ${unit}`, `${Math.round(engine)} ${unit}`, `${(own / engine).toFixed(2)} ×`);
}

const [program, engine] = await inNewFolder((own) =>
  inNewFolder(async (blank) => {
    // The first start of a profile writes its files. People see the later ones.
    await startProgram(own);
    await startBareEngine(blank);
    const starts: [Start[], Start[]] = [[], []];
    for (let run = 0; run < RUNS; run++) {
      starts[0].push(await startProgram(own));
      starts[1].push(await startBareEngine(blank));
    }
    return starts;
  }),
);

const milliseconds = (starts: readonly Start[]) => starts.map((start) => start.milliseconds);
const megabytes = (starts: readonly Start[]) => starts.map((start) => start.megabytes);
line(`Median of ${RUNS}`, 'Quendle', 'bare engine', 'ratio');
compare('Start to a loaded window', 'ms', milliseconds(program), milliseconds(engine));
compare('Memory with one window', 'MB', megabytes(program), megabytes(engine));

const messages = await timeMessages(MESSAGES);
const [written, passed] = [median(messages.map((time) => time.program)), median(messages.map((time) => time.bare))];
line(`\nMedian of ${MESSAGES}`.padEnd(29), 'Quendle', 'bare relay', 'more');
line('From Send to their screen', ...[written, passed, written - passed].map((time) => `${Math.round(time)} ms`));
