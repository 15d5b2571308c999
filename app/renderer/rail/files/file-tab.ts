import { type PreviewKind, previewKindFor } from '../../identity/preview-kind';
import type { FileFacts, WireframeFacts } from '../../regions';
import type { AttachmentRecord } from '../../services/cloud/attachments/attachment-records';
import { parseLinkTarget } from '../../services/links/link-target';
import { pathBaseName } from '../../services/links/project-path';

/** Where the bytes of a previewed file come from. */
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
  /** The project's place, or the conversation, to which the file belongs. */
  scope: string;
  /** From the project's folder on; of an attachment its name. */
  path: string;
  /** Another one has the content read anew. */
  refreshToken: number;
}

/** Each opening has one of its own: it scrolls there again. */
interface CodeLine {
  line: number;
}

export interface PreviewTab extends TabBase {
  kind: 'preview';
  previewKind: PreviewKind;
  source: PreviewSource;
  /** Only of code. */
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

const inProject = (scope: string, kind: FileTab['kind'], path: string): TabBase => ({
  id: `${scope}:${kind}:${path}`,
  scope,
  path,
  refreshToken: 0,
});

export const attachmentScope = (conversationId: string) => `conversation:${conversationId}`;

/** Without a hash the end of the link says which line or heading is meant. */
export function documentTab(scope: string, link: string, hash?: string): FileTab {
  const target = hash === undefined ? parseLinkTarget(link) : { path: link, hash };
  return { ...inProject(scope, 'markdown', target.path), kind: 'markdown', hash: target.hash };
}

/** Only with facts is it known what the file holds. */
export function projectFileTab(scope: string, path: string, facts?: FileFacts): FileTab {
  const mimeTypeIsVerified = facts !== undefined;
  const mimeType = facts?.mimeType;
  const previewKind = previewKindFor({ filename: path, mimeType, mimeTypeIsVerified });
  if (previewKind === 'markdown') return documentTab(scope, path, facts && '');
  if (previewKind === 'text' || previewKind === 'code') {
    return { ...inProject(scope, 'file', path), kind: 'file' };
  }
  return {
    ...inProject(scope, 'preview', path),
    kind: 'preview',
    // Most files of an unknown name are text: a look into the file tells.
    previewKind: previewKind === 'unknown' && !facts ? 'code' : previewKind,
    source: { type: 'project', mimeType, mimeTypeIsVerified },
  };
}

/** The file at the line that a link means. */
export function linkedFileTab(scope: string, path: string, hash?: string): FileTab {
  const tab = projectFileTab(scope, path);
  const line = Number(/^L(\d+)/.exec(hash ?? '')?.[1]);
  const hasLines = tab.kind === 'file' || (tab.kind === 'preview' && tab.previewKind === 'code');
  return hasLines && line > 0 ? { ...tab, target: { line } } : tab;
}

type NamedAttachment = Pick<AttachmentRecord, 'attachment_id' | 'filename'> &
  Partial<Pick<AttachmentRecord, 'mime_type' | 'size' | 'content_hash'>>;

export function attachmentTab(
  conversationId: string,
  { attachment_id: attachmentId, filename, mime_type, size, content_hash }: NamedAttachment,
): FileTab {
  const scope = attachmentScope(conversationId);
  const facts = { filename, mimeType: mime_type, mimeTypeIsVerified: true };
  return {
    id: `attachment:${conversationId}:${attachmentId}`,
    scope,
    path: filename,
    refreshToken: 0,
    kind: 'preview',
    previewKind: previewKindFor(facts),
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

export function wireframeTab(
  scope: string,
  { path: link = '', title, revision }: WireframeFacts,
): FileTab {
  const { path } = parseLinkTarget(link);
  const number = Number(revision);
  return {
    ...inProject(scope, 'wireframe', path),
    kind: 'wireframe',
    title,
    revision: revision !== undefined && Number.isFinite(number) ? number : undefined,
  };
}

export function fileTabLabel(tab: FileTab): string {
  if (tab.kind === 'wireframe') return tab.title || 'Wireframe';
  return pathBaseName(tab.path);
}
