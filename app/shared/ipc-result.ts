/** The answer of a request that can fail in ways the user should read about. */
export type IpcResult<Data extends object = object> =
  | ({ success: true } & Data)
  | {
      success: false;
      /** A sentence for the user. */
      error: string;
      code?: string;
      retryable?: boolean;
      details?: Record<string, unknown>;
    };

/** A record whose fields belong to the service that answers the channel. */
export type ServiceRecord = Readonly<Record<string, unknown>>;
