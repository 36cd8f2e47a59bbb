/** What the person is writing in one conversation. It outlives the message box that shows it. */
export interface MessageDraft {
  readonly text: string;
  /** Puts another text into the box, with the caret at its end. */
  write(text: string): void;
}
