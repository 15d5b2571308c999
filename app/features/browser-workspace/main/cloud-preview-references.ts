/**
 * A chat's preview in the cloud gets a new address each time it starts. Saved tabs therefore contain a reference to
 * the chat instead, which is replaced with the current address when the tab is loaded.
 */
const PREFIX = 'vostrel-preview://preview/';

export type CloudPreviewResolver = (conversationId: string) => Promise<string>;

const conversationsByOrigin = new Map<string, string>();
const observers = new Set<(origin: string) => void>();
let resolver: CloudPreviewResolver | null = null;

export function registerCloudPreviewUrl(conversationId: string, url: string): void {
  const { protocol, username, password, origin } = new URL(url);
  if (protocol !== 'https:' || username || password) {
    throw new Error('Cloud preview must use HTTPS.');
  }
  const isNew = !conversationsByOrigin.has(origin);
  conversationsByOrigin.set(origin, conversationId);
  if (isNew) for (const observer of observers) observer(origin);
}

/** Calls the listener for each known origin of a preview, and for each one that is added later. */
export function subscribeToCloudPreviewOrigins(listener: (origin: string) => void): () => void {
  observers.add(listener);
  for (const origin of conversationsByOrigin.keys()) listener(origin);
  return () => observers.delete(listener);
}

export function configureCloudPreviewResolver(resolve: CloudPreviewResolver): void {
  resolver = resolve;
}

/** Returns whether the URL belongs to a preview in the cloud. Also returns true for its WebSocket connections. */
export function isManagedCloudPreviewUrl(url: string): boolean {
  const address = url.replace(/^wss:/i, 'https:');
  return URL.canParse(address) && conversationsByOrigin.has(new URL(address).origin);
}

const referenceTo = (conversationId: string) => PREFIX + encodeURIComponent(conversationId);

/**
 * Matches the text after a preview's origin if it continues the host name or adds a port. The URL then belongs to
 * another server.
 */
const CONTINUES_ORIGIN = /^(?:[\w@-]|[.:][\w-])/;

/**
 * Replaces the addresses of previews with references. Used as the `replacer` of `JSON.stringify` when data is saved.
 */
export function persistCloudPreviewReferences(_key: string, value: unknown): unknown {
  if (typeof value !== 'string') return value;
  let text = value;
  for (const [origin, conversationId] of conversationsByOrigin) {
    const [start = '', ...rest] = text.split(origin);
    const reference = referenceTo(conversationId);
    text =
      start +
      rest.map((part) => (CONTINUES_ORIGIN.test(part) ? origin : reference) + part).join('');
  }
  return text;
}

/**
 * Returns the current URL of a cloud preview, given a saved reference to the preview or one of its outdated URLs.
 * Returns other URLs unchanged.
 */
export async function resolveCloudPreviewReference(url: string): Promise<string> {
  const parsedUrl = URL.canParse(url) ? new URL(url) : null;
  const ownerId = parsedUrl && conversationsByOrigin.get(parsedUrl.origin);
  const reference = ownerId
    ? referenceTo(ownerId) + parsedUrl.pathname + parsedUrl.search + parsedUrl.hash
    : url;
  if (!reference.startsWith(PREFIX)) return url;
  if (!resolver) throw new Error('Cloud preview is reconnecting.');
  const { pathname, search, hash } = new URL(reference);
  const [conversationId = '', ...path] = pathname.slice(1).split('/');
  const currentUrl = new URL(await resolver(decodeURIComponent(conversationId)));
  currentUrl.pathname = `/${path.join('/')}`;
  currentUrl.search = search;
  currentUrl.hash = hash;
  return currentUrl.href;
}
