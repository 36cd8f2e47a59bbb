/** What is built from which sources, and the script for it with its arguments. */
export type Product = {
  readonly root: string;
  readonly sources: readonly string[];
  readonly mark: string;
  readonly build: readonly string[];
};

export declare function isUpToDate(product: Product): boolean;
export declare function buildAndMark(product: Product): void;
