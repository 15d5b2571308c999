export interface AppRoute {
  page: 'home' | 'settings' | 'agents' | 'invite';
  conversationId: string | null;
  /** The token from the invitation link. Only set on the invitation page. */
  inviteToken?: string | null;
}

const CONVERSATION_ID = /^[A-Za-z0-9_.:-]+$/;

/**
 * Decodes a percent-encoded ID from the page's address. Returns the ID without decoding it if decoding fails, or if
 * `isAllowed` rejects the decoded ID.
 */
function decodeOnce(text: string, isAllowed = (_decoded: string) => true): string {
  try {
    const decoded = decodeURIComponent(text);
    return isAllowed(decoded) ? decoded : text;
  } catch {
    return text;
  }
}

/** Determines which page an address leads to. Unknown addresses lead to the home page. */
export function parseAppRoute(path: string): AppRoute {
  const [route = ''] = path.split(/[?#]/, 1);
  if (route.startsWith('/chat/')) {
    const id = decodeOnce(route.slice('/chat/'.length), (text) => CONVERSATION_ID.test(text));
    return { page: 'home', conversationId: id || null };
  }
  if (route.startsWith('/invite/')) {
    const token = decodeOnce(route.slice('/invite/'.length));
    return { page: 'invite', conversationId: null, inviteToken: token || null };
  }
  if (route === '/settings') return { page: 'settings', conversationId: null };
  if (route === '/agents') return { page: 'agents', conversationId: null };
  return { page: 'home', conversationId: null };
}
