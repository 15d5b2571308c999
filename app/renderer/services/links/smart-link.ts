import { isLoopbackPreviewHost } from '../../../shared/loopback-url';
import { linkTargetKind, parseLinkTarget } from './link-target';

/** How to display a link. The icon depends on `kind`. */
export interface SmartLink {
  kind: 'file' | 'folder' | 'document' | 'mail' | 'phone' | 'github' | 'preview' | 'web';
  label: string;
}

export const GITHUB_HOST = 'github.com';
const GOOGLE_DOCS_HOST = 'docs.google.com';
const FIGMA_HOSTS = ['figma.com', 'www.figma.com'];

const GOOGLE_DOCUMENTS: Readonly<Record<string, string>> = {
  document: 'Google Doc',
  spreadsheets: 'Google Sheet',
  presentation: 'Google Slides',
};
const FILE_NAME = /\.(?:pdf|docx?|xlsx?|csv|pptx?|png|jpe?g|gif|webp|svg|mp[34]|mov|wav|zip)$/i;
const LINE_HASH = /^L(\d+)(?:C(\d+))?$/;

export function safeDecodeURIComponent(text: string): string {
  try {
    return decodeURIComponent(text);
  } catch {
    return text;
  }
}

/**
 * Returns the line and column from a link's fragment in the form in which they are displayed: `L12C5` becomes `:12:5`.
 */
export function formatLineAndColumn(urlHash: string | undefined): string {
  const [, line, column] = LINE_HASH.exec(urlHash ?? '') ?? [];
  return [line, column].map((number) => (number ? `:${number}` : '')).join('');
}

function localLink(link: string): SmartLink {
  const { path, hash } = parseLinkTarget(link);
  const name = path.replace(/\/$/, '').split('/').at(-1) || path;
  const label = safeDecodeURIComponent(name) + formatLineAndColumn(hash);
  if (path.endsWith('/')) return { kind: 'folder', label };
  return { kind: linkTargetKind(link) === 'markdown' ? 'document' : 'file', label };
}

/** Converts the lines in the fragment of a GitHub link to a suffix. For example, `#L3-L5` becomes `:3–5`. */
function formatGitHubLines(hash: string): string {
  const lines = /^#L(?<first>\d+)(?:-L(?<last>\d+))?$/.exec(hash)?.groups;
  if (!lines) return '';
  return lines.last ? `:${lines.first}–${lines.last}` : `:${lines.first}`;
}

/** Returns the label of a page within a repository, or null for an unknown kind of page. */
function gitHubPageLabel(section: string, path: readonly string[], hash: string): string | null {
  const [item = '', ...subpath] = path;
  switch (section) {
    case 'pull':
      return /^\d+$/.test(item) ? `PR #${item}` : null;
    case 'issues':
      return /^\d+$/.test(item) ? `Issue #${item}` : null;
    case 'commit':
      return /^[\da-f]{7,40}$/i.test(item) ? item.slice(0, 7) : null;
    case 'blob':
      return subpath.length > 0 ? `${subpath.at(-1)}${formatGitHubLines(hash)}` : null;
    case 'tree':
      return item ? `Branch: ${path.join('/')}` : null;
    case 'releases':
      return item === 'tag' && subpath.length > 0 ? `Release ${subpath.join('/')}` : null;
    case 'actions':
      return item === 'runs' && subpath.length > 0 ? `Run #${subpath[0]}` : null;
    default:
      return null;
  }
}

function gitHubLabel(segments: readonly string[], hash: string): string {
  const [, , section, ...path] = segments;
  const pageLabel = section === undefined ? null : gitHubPageLabel(section, path, hash);
  return pageLabel ?? segments.join('/');
}

/** Returns the label of a document in a well-known online service, or null for any other page. */
function onlineDocumentLabel(host: string, segments: readonly string[]): string | null {
  if (host === GOOGLE_DOCS_HOST) return GOOGLE_DOCUMENTS[segments[0] ?? ''] ?? null;
  // The address of a Figma file contains its name, as in `/design/ID/My-file`.
  if (FIGMA_HOSTS.includes(host)) return segments[2]?.replaceAll('-', ' ') ?? 'Figma file';
  return null;
}

/** Determines what kind of page a web address leads to, and how to label the link. */
function classifyWebAddress(url: URL, link: string): SmartLink {
  const host = url.hostname;
  const segments = url.pathname.split('/').filter(Boolean).map(safeDecodeURIComponent);
  if (host === GITHUB_HOST && segments.length >= 2) {
    return { kind: 'github', label: gitHubLabel(segments, url.hash) };
  }
  if (isLoopbackPreviewHost(host)) {
    // Shows the complete address, because a text often mentions several ports of this computer.
    return { kind: 'preview', label: link };
  }
  const documentLabel = onlineDocumentLabel(host, segments);
  if (documentLabel !== null) return { kind: 'document', label: documentLabel };
  const lastSegment = segments.at(-1);
  if (lastSegment && FILE_NAME.test(lastSegment)) return { kind: 'file', label: lastSegment };
  return { kind: 'web', label: url.host + (lastSegment ? ` · ${lastSegment}` : '') };
}

/** Determines the kind and label of a link. Returns null for unsupported URL schemes. */
export function classifySmartLink(link: string): SmartLink | null {
  if (linkTargetKind(link)) return localLink(link);
  if (/^mailto:/i.test(link)) {
    const [address = ''] = link.slice('mailto:'.length).split('?', 1);
    return { kind: 'mail', label: safeDecodeURIComponent(address) };
  }
  if (/^tel:/i.test(link)) {
    return { kind: 'phone', label: safeDecodeURIComponent(link.slice('tel:'.length)) };
  }
  const url = URL.canParse(link) ? new URL(link) : null;
  return url && ['http:', 'https:'].includes(url.protocol) ? classifyWebAddress(url, link) : null;
}

/** Returns whether the text of a link is only its address, so that it can be replaced by a better label. */
export function linkTextMatchesTarget(text: string, link: string): boolean {
  const linkText = text.trim();
  if (linkText === link || linkText === safeDecodeURIComponent(link)) return true;
  if (!linkTargetKind(link)) return linkText === link.replace(/^https?:\/\//, '');
  const { path } = parseLinkTarget(link);
  const textPath = parseLinkTarget(linkText).path;
  return textPath === path || (textPath.startsWith('/') && textPath.endsWith(`/${path}`));
}
