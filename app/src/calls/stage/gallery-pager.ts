import { clamp } from '../../../../lib/clamp.ts';

/** Keeps everybody on their page: whoever comes stands at the end, and what is looked at stays in sight. */
export class GalleryPager {
  #ids: readonly string[] = [];
  #size = 1;
  #page = 0;

  get page(): number {
    return this.#page;
  }

  get pages(): number {
    return Math.max(1, Math.ceil(this.#ids.length / this.#size));
  }

  get visible(): readonly string[] {
    return this.#ids.slice(this.#page * this.#size, (this.#page + 1) * this.#size);
  }

  update(ids: readonly string[], size: number): void {
    const seen = this.visible;
    const known = this.#ids.filter((id) => ids.includes(id));
    this.#ids = [...known, ...ids.filter((id) => !known.includes(id))];
    this.#size = size;
    const first = this.#ids.findIndex((id) => seen.includes(id));
    this.go(first < 0 ? this.#page : Math.floor(first / size));
  }

  go(page: number): void {
    this.#page = clamp(page, 0, this.pages - 1);
  }
}
