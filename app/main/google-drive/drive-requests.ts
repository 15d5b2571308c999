import { isRecord } from '../../../base/common/is-record';
import { getTextOrNull } from '../../../base/common/non-empty-text';
import type { Environment } from '../../../base/common/setting-names';
import { getGoogleUrls } from './google-services';

export interface DriveRequest {
  method?: 'GET' | 'POST' | 'PATCH' | 'DELETE';
  /** The Google API that receives the request. File contents are uploaded to a separate API. */
  root?: 'drive' | 'upload';
  /** The query parameters, in the order in which they are sent. Empty ones are omitted. */
  query?: Record<string, string | undefined>;
  json?: Record<string, unknown>;
  body?: { type: string; bytes: Uint8Array<ArrayBuffer> };
}

/** The beginning of a response, up to a size limit. `truncated` tells whether there was more. */
export interface LimitedBytes {
  bytes: Buffer;
  truncated: boolean;
}

const CANCELLED = 'Google Drive operation was canceled.';

export function assertNotCancelled(signal: AbortSignal): void {
  if (signal.aborted) throw new Error(CANCELLED);
}

/** Reads a response up to a size limit, because a file can be larger than this computer's memory. */
async function readLimited(response: Response, limit: number): Promise<LimitedBytes> {
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of response.body ?? []) {
    chunks.push(chunk);
    size += chunk.length;
    // Cancels the rest of the download by leaving the loop.
    if (size > limit) break;
  }
  return { bytes: Buffer.concat(chunks).subarray(0, limit), truncated: size > limit };
}

async function readDriveError(response: Response): Promise<Error> {
  const body: unknown = await response.json().catch(() => null);
  const message = isRecord(body) && isRecord(body.error) ? getTextOrNull(body.error.message) : null;
  return new Error(message ?? `Google Drive API failed: ${response.status}`);
}

export type DriveRequests = ReturnType<typeof createDriveApiClient>;

/** Creates functions that send requests to the Google Drive API with one account's access token. */
export function createDriveApiClient(env: Environment, accessToken: string, signal: AbortSignal) {
  const driveFetch = async (
    path: string,
    { method, root = 'drive', query = {}, json, body }: DriveRequest,
  ): Promise<Response> => {
    assertNotCancelled(signal);
    const url = new URL(getGoogleUrls(env)[root] + path);
    for (const [name, value] of Object.entries(query)) {
      if (value) url.searchParams.append(name, value);
    }
    const type = body?.type ?? (json && 'application/json; charset=utf-8');
    const response = await fetch(url, {
      method,
      headers: { ...(type && { 'Content-Type': type }), Authorization: `Bearer ${accessToken}` },
      body: body?.bytes ?? (json && JSON.stringify(json)),
      signal,
    }).catch((error) => {
      assertNotCancelled(signal);
      throw error;
    });
    if (!response.ok) throw await readDriveError(response);
    return response;
  };
  return {
    driveJson: async (
      path: string,
      request: DriveRequest = {},
    ): Promise<Record<string, unknown>> => {
      const body: unknown = await (await driveFetch(path, request)).json();
      return isRecord(body) ? body : {};
    },
    driveBytes: async (path: string, request: DriveRequest, limit: number) =>
      readLimited(await driveFetch(path, request), limit),
    driveEmpty: async (path: string, request: DriveRequest): Promise<void> => {
      await (await driveFetch(path, request)).body?.cancel();
    },
  };
}
