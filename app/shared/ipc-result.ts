/** The response to a request that can fail with an error message for the user. */
export type IpcResult<Data extends object = object> =
  | ({ success: true } & Data)
  | {
      success: false;
      /** A message for the user. */
      error: string;
      code?: string;
      retryable?: boolean;
      details?: Record<string, unknown>;
    };

/** An object whose fields are defined by the service that sends it. */
export type ServiceRecord = Readonly<Record<string, unknown>>;
