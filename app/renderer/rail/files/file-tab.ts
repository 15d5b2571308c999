import { type PreviewKind, previewKindFor } from '../../identity/preview-kind';
import type { FileMetadata, WireframeReference } from '../../screen-interfaces';
import type { AttachmentRecord } from '../../services/cloud/attachments/attachment-records';
import { parseLinkTarget } from '../../services/links/link-target';
import { pathBaseName } from '../../services/links/project-path';

/** Where the content of a previewed file comes from. */
export type PreviewSource =
  | { type: 'project'; mimeType?: string; mimeTypeIsVerified: boolean }
  | {
      type: 'attachment';
      conversationId: string;
      attachmentId: string;
      mimeType?: string;
      size?: number;
      contentHash?: string | null;
    };

interface TabBase {
  id: string;
  /** The key of the folder or conversation to which the file belongs. */
  scope: string;
  /** The file's path, relative to the project folder, or the name of an attachment. */
  path: string;
  /** Each new value makes the component read the content again. */
  refreshToken: number;
}

/**
 * The line to scroll to. Each click on a link creates a new object, so that the file also scrolls if the same link is
 * clicked again.
 */
interface CodeLine {
  line: number;
}

export interface PreviewTab extends TabBase {
  kind: 'preview';
  previewKind: PreviewKind;
  source: PreviewSource;
  /** Only set for code. */
  target?: CodeLine;
}

export interface WireframeTab extends TabBase {
  kind: 'wireframe';
  title?: string;
  revision?: number;
}

export type FileTab =
  | (TabBase & { kind: 'markdown'; hash?: string })
  | (TabBase & { kind: 'file'; target?: CodeLine })
  | PreviewTab
  | WireframeTab;

const createTabBase = (scope: string, kind: FileTab['kind'], path: string): TabBase => ({
  id: `${scope}:${kind}:${path}`,
  scope,
  path,
  refreshToken: 0,
});

export const getAttachmentTabsKey = (conversationId: string) => `conversation:${conversationId}`;

/**
 * Creates the tab of a Markdown document. If `hash` is missing, the line or heading is read from the end of the link.
 */
export function createMarkdownTab(scopeKey: string, link: string, hash?: string): FileTab {
  const target = hash === undefined ? parseLinkTarget(link) : { path: link, hash };
  return {
    ...createTabBase(scopeKey, 'markdown', target.path),
    kind: 'markdown',
    hash: target.hash,
  };
}

/** Creates the tab of a project file. Without `metadata`, the type of its content is guessed from its name. */
export function createProjectFileTab(
  scopeKey: string,
  path: string,
  metadata?: FileMetadata,
): FileTab {
  const mimeTypeIsVerified = metadata !== undefined;
  const mimeType = metadata?.mimeType;
  const previewKind = previewKindFor({ filename: path, mimeType, mimeTypeIsVerified });
  if (previewKind === 'markdown') {
    // If the file exists, a "#" in its path is part of its name. The empty string prevents the "#" from being read as
    // the start of a link to a heading, as in "notes.md#setup".
    return createMarkdownTab(scopeKey, path, metadata ? '' : undefined);
  }
  if (previewKind === 'text' || previewKind === 'code') {
    return { ...createTabBase(scopeKey, 'file', path), kind: 'file' };
  }
  return {
    ...createTabBase(scopeKey, 'preview', path),
    kind: 'preview',
    // Most files with an unknown extension contain text, so they are treated as code. Their content is checked when it
    // is read.
    previewKind: previewKind === 'unknown' && !metadata ? 'code' : previewKind,
    source: { type: 'project', mimeType, mimeTypeIsVerified },
  };
}

/** Creates the tab of a linked file. A hash such as “L12” selects the line to scroll to. */
export function createTabForFileLink(scopeKey: string, path: string, hash?: string): FileTab {
  const tab = createProjectFileTab(scopeKey, path);
  const line = Number(/^L(\d+)/.exec(hash ?? '')?.[1]);
  const hasLines = tab.kind === 'file' || (tab.kind === 'preview' && tab.previewKind === 'code');
  return hasLines && line > 0 ? { ...tab, target: { line } } : tab;
}

type NamedAttachment = Pick<AttachmentRecord, 'attachment_id' | 'filename'> &
  Partial<Pick<AttachmentRecord, 'mime_type' | 'size' | 'content_hash'>>;

/** Creates the tab of a file that is attached to a conversation. */
export function createAttachmentTab(
  conversationId: string,
  { attachment_id: attachmentId, filename, mime_type, size, content_hash }: NamedAttachment,
): FileTab {
  const scope = getAttachmentTabsKey(conversationId);
  const metadata = { filename, mimeType: mime_type, mimeTypeIsVerified: true };
  return {
    id: `attachment:${conversationId}:${attachmentId}`,
    scope,
    path: filename,
    refreshToken: 0,
    kind: 'preview',
    previewKind: previewKindFor(metadata),
    source: {
      type: 'attachment',
      conversationId,
      attachmentId,
      mimeType: mime_type,
      size,
      contentHash: content_hash,
    },
  };
}

export function createWireframeTab(
  scopeKey: string,
  { path: link = '', title, revision }: WireframeReference,
): FileTab {
  const { path } = parseLinkTarget(link);
  const number = Number(revision);
  return {
    ...createTabBase(scopeKey, 'wireframe', path),
    kind: 'wireframe',
    title,
    revision: revision !== undefined && Number.isFinite(number) ? number : undefined,
  };
}

export function fileTabLabel(tab: FileTab): string {
  if (tab.kind === 'wireframe') return tab.title || 'Wireframe';
  return pathBaseName(tab.path);
}
