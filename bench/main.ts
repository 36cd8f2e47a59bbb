import { inNewFolder, type Start, startBareEngine, startProgram } from './start.ts';

/** Seven runs of each, by turns, so that a busy moment of the machine meets both. One is enough to see that it works. */
const RUNS = process.argv.includes('--smoke') ? 1 : 7;

const median = (values: readonly number[]) => [...values].sort((a, b) => a - b)[Math.floor(values.length / 2)] ?? 0;

function row(what: string, unit: string, ours: readonly number[], bare: readonly number[]): string {
  const [own, engine] = [median(ours), median(bare)];
  const cells = [`${Math.round(own)} ${unit}`, `${Math.round(engine)} ${unit}`, `${(own / engine).toFixed(2)} ×`];
  return what.padEnd(28) + cells.map((cell) => cell.padStart(14)).join('');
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
console.log(`${`Median of ${RUNS}`.padEnd(28)}       Quendle   bare engine         ratio`);
console.log(row('Start to a loaded window', 'ms', milliseconds(program), milliseconds(engine)));
console.log(row('Memory with one window', 'MB', megabytes(program), megabytes(engine)));
