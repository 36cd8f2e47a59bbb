export type Align = 'start' | 'end' | 'center';
export type TableCell = { readonly text: string; readonly align: Align };
export type Table = {
  readonly header?: readonly TableCell[] | undefined;
  readonly rows: readonly (readonly TableCell[])[];
  readonly columns: number;
};

/** A part of a message that is drawn in one way. */
export type MessageBlock =
  | { readonly kind: 'text'; readonly text: string }
  /** Characters that make a picture: each keeps its place. */
  | { readonly kind: 'grid'; readonly text: string }
  | { readonly kind: 'table'; readonly table: Table };

export const MAX_TABLE_ROWS = 200;
export const MAX_TABLE_COLUMNS = 24;
