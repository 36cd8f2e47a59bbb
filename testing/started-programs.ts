/** The programs that a test has started, until the next test or the next try of this one begins. */
export const startedPrograms: {
  /** The profile, if this test has made it. */
  readonly newProfile: string | null;
  /** At once, without a question to the person. */
  kill(): Promise<void>;
}[] = [];
