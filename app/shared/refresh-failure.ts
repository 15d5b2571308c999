import { nonEmptyText } from '../../base/common/non-empty-text';

export interface RefreshFailure {
  detail: string | null;
  errorCode: string | null;
  status: number;
  /** The service says everything in JSON; another program on its port may not. */
  isJson: boolean;
}

/** Reads why the service did not renew a token. What is no JSON counts as its own explanation. */
export async function readRefreshFailure(response: Response): Promise<RefreshFailure> {
  const { status } = response;
  const text = await response.text().catch(() => '');
  try {
    const body = JSON.parse(text) as Record<string, unknown> | null;
    return {
      detail: nonEmptyText(body?.detail),
      errorCode: nonEmptyText(body?.error_code),
      status,
      isJson: true,
    };
  } catch {
    return { detail: text || null, errorCode: null, status, isJson: false };
  }
}
