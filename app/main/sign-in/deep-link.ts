/*
 * Sorts a parsed URL by its host and path into one of four kinds of link, or returns null. The
 * scheme isn't checked here, so the caller must do that.
 */
import type { PromptLinkPayload } from '../../shared/channels/auth';
import { PROMPT_LINK_ID_PATTERN } from '../../shared/prompt-link-id';

export type DeepLink =
  | { kind: 'return' }
  | { kind: 'invite'; token: string }
  | { kind: 'prompt'; link: PromptLinkPayload }
  | { kind: 'ticket'; ticket: string | null };

function decode(text: string): string | null {
  try {
    return decodeURIComponent(text);
  } catch {
    return null;
  }
}

function parsePromptDeepLink(url: URL): PromptLinkPayload | null {
  const path = url.pathname.slice(1);
  const promptId = url.searchParams.get('prompt');
  if (url.hash || !path || path.includes('/') || !promptId) return null;
  // Decoding comes after the test for slashes, so an encoded `%2F` passes that test and is left to
  // the ID pattern below.
  const conversationId = decode(path);
  if (!conversationId) return null;
  const isValid = [conversationId, promptId].every((id) => PROMPT_LINK_ID_PATTERN.test(id));
  return isValid ? { conversationId, promptId } : null;
}

/** Parses a link with the application's own scheme. Returns null if the link isn't valid. */
export function parseDeepLink(url: URL): DeepLink | null {
  if (url.username || url.password || url.port) return null;
  if (url.host === 'auth' && url.pathname === '/return') {
    return url.search || url.hash ? null : { kind: 'return' };
  }
  if (url.host === 'invite') {
    const path = url.pathname.slice(1);
    // A malformed escape doesn't invalidate the link: `a%20b` gives `a b`, but `50%` can't be
    // decoded and stays as it is.
    const token = decode(path) ?? path;
    return token ? { kind: 'invite', token } : null;
  }
  if (url.host === 'chat') {
    const link = parsePromptDeepLink(url);
    return link && { kind: 'prompt', link };
  }
  if (url.host === 'auth' && url.pathname === '/callback') {
    // A missing or empty ticket gives null inside the result, which the caller can tell apart from
    // an invalid link.
    return { kind: 'ticket', ticket: url.searchParams.get('ticket') || null };
  }
  return null;
}
