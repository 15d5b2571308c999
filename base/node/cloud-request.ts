export interface CloudRequest {
  method?: 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE';
  /** Sent as JSON. */
  body?: unknown;
  accessToken?: string | null;
  headers?: Record<string, string>;
  timeoutMs: number;
  signal?: AbortSignal;
  redirect?: RequestInit['redirect'];
}

/** One request to the cloud service; what its answer means is for the caller to say. */
export function sendToCloud(
  apiBaseUrl: string,
  path: string,
  { body, accessToken, headers, timeoutMs, signal, ...options }: CloudRequest,
  fetchImpl = fetch,
): Promise<Response> {
  const deadline = AbortSignal.timeout(timeoutMs);
  return fetchImpl(apiBaseUrl.replace(/\/+$/, '') + path, {
    ...options,
    headers: {
      ...(accessToken && { Authorization: `Bearer ${accessToken}` }),
      ...(body !== undefined && { 'Content-Type': 'application/json' }),
      ...headers,
    },
    ...(body !== undefined && { body: JSON.stringify(body) }),
    signal: signal ? AbortSignal.any([signal, deadline]) : deadline,
  });
}
