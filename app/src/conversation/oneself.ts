/** The person as their own device knows them. */
export type Oneself = {
  /** The key by which other members know them. */
  readonly participant: string;
  /** Their key from before they signed in, when they were there by name alone. Other members do not know that this was them. */
  readonly guest?: string | null | undefined;
};

export const keysOf = ({ participant, guest }: Oneself): readonly string[] =>
  guest ? [participant, guest] : [participant];

export const isOneself = ({ participant, guest }: Oneself, writer: string | undefined): boolean =>
  writer !== undefined && (writer === participant || writer === guest);
