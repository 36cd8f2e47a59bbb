/** Who is heard on the call at the moment. */
export type Speaking = {
  has(participant: string): boolean;
  onChange(listener: () => void): () => void;
};
