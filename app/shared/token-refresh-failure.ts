import { getTextOrNull } from '../../base/common/non-empty-text';

export interface TokenRefreshFailure {
  detail: string | null;
  errorCode: string | null;
  status: number;
  /** Whether the response was JSON. If not, it may come from another program that uses the service's port. */
  isJson: boolean;
}

/**
 * Reads why the cloud service refused to refresh a token. If the response isn't JSON, `detail` contains its whole text.
 */
export async function readTokenRefreshFailure(response: Response): Promise<TokenRefreshFailure> {
  const { status } = response;
  const text = await response.text().catch(() => '');
  try {
    const body = JSON.parse(text) as Record<string, unknown> | null;
    return {
      detail: getTextOrNull(body?.detail),
      errorCode: getTextOrNull(body?.error_code),
      status,
      isJson: true,
    };
  } catch {
    return { detail: text || null, errorCode: null, status, isJson: false };
  }
}
