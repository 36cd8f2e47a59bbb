type Details = {
  /** Of the server's answer. */
  readonly status?: number;
  /** No answer came at all. */
  readonly unreachable?: boolean;
};

/** What went wrong between this device and a file server. Its message can be shown. */
export class FileServerError extends Error {
  override readonly name = 'FileServerError';
  readonly status: number | null;
  readonly unreachable: boolean;

  constructor(message: string, { status, unreachable = false }: Details = {}) {
    super(message);
    this.status = status ?? null;
    this.unreachable = unreachable;
  }
}
