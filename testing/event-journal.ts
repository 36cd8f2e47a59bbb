import { appendFileSync, closeSync, openSync, readFileSync, renameSync } from 'node:fs';

/**
 * A file of JSON values, one a line, that only grows. A value is in it once `append` has returned, also when the process
 * is killed then. Each line break stands before its value: what was cut off in the middle spoils no other line.
 */
export class Journal<Value> {
  readonly #path: string;
  #file: number;

  constructor(path: string) {
    this.#path = path;
    this.#file = openSync(path, 'a', 0o600);
  }

  /** What the file holds, without lines that were never finished. */
  read(): { values: Value[]; lines: number } {
    const bytes = readFileSync(this.#path);
    const values: Value[] = [];
    let lines = 0;
    for (let start = 0; start < bytes.length; ) {
      const next = bytes.indexOf('\n', start);
      const end = next < 0 ? bytes.length : next;
      if (end > start) {
        lines += 1;
        const value = parse(bytes.toString('utf8', start, end));
        if (value !== undefined) values.push(value as Value);
      }
      start = end + 1;
    }
    return { values, lines };
  }

  append(value: Value): void {
    appendFileSync(this.#file, `\n${JSON.stringify(value)}`);
  }

  /** Puts a file with just these values in the place of the old one, all at once. */
  rewrite(values: Iterable<Value>): void {
    const fresh = `${this.#path}.new`;
    const file = openSync(fresh, 'w', 0o600);
    for (const value of values) appendFileSync(file, `\n${JSON.stringify(value)}`);
    closeSync(file);
    closeSync(this.#file);
    renameSync(fresh, this.#path);
    this.#file = openSync(this.#path, 'a', 0o600);
  }

  close(): void {
    closeSync(this.#file);
  }
}

function parse(line: string): unknown {
  try {
    return JSON.parse(line);
  } catch {
    return undefined;
  }
}
