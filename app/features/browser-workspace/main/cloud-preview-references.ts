/**
 * A chat's preview in the cloud has another address each time. Tabs are saved with a reference to the
 * chat in its place, which becomes the present address when the tab is loaded again.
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

/** Hears of every origin, those already known included. */
export function followCloudPreviewOrigins(observer: (origin: string) => void): () => void {
  observers.add(observer);
  for (const origin of conversationsByOrigin.keys()) observer(origin);
  return () => observers.delete(observer);
}

export function configureCloudPreviewResolver(resolve: CloudPreviewResolver): void {
  resolver = resolve;
}

/** The preview's web sockets are part of it. */
export function isManagedCloudPreviewUrl(url: string): boolean {
  const address = url.replace(/^wss:/i, 'https:');
  return URL.canParse(address) && conversationsByOrigin.has(new URL(address).origin);
}

const referenceTo = (conversationId: string) => PREFIX + encodeURIComponent(conversationId);

/** A longer host, a port or a user name goes on here: it is another origin. */
const GOES_ON = /^(?:[\w@-]|[.:][\w-])/;

/** For every value of a document on its way to the disk. */
export function persistCloudPreviewReferences(_key: string, value: unknown): unknown {
  if (typeof value !== 'string') return value;
  let text = value;
  for (const [origin, conversationId] of conversationsByOrigin) {
    const [start = '', ...rest] = text.split(origin);
    const reference = referenceTo(conversationId);
    text = start + rest.map((part) => (GOES_ON.test(part) ? origin : reference) + part).join('');
  }
  return text;
}

/** The address to load for a saved one. The page's own address is resolved too: it may have moved. */
export async function resolveCloudPreviewReference(url: string): Promise<string> {
  const live = URL.canParse(url) ? new URL(url) : null;
  const owner = live && conversationsByOrigin.get(live.origin);
  const reference = owner ? referenceTo(owner) + live.pathname + live.search + live.hash : url;
  if (!reference.startsWith(PREFIX)) return url;
  if (!resolver) throw new Error('Cloud preview is reconnecting.');
  const { pathname, search, hash } = new URL(reference);
  const [conversationId = '', ...path] = pathname.slice(1).split('/');
  const present = new URL(await resolver(decodeURIComponent(conversationId)));
  present.pathname = `/${path.join('/')}`;
  present.search = search;
  present.hash = hash;
  return present.href;
}
