/*
 * Turns an untyped payload with snake_case keys into a `BrowserAnnotationPill`. Source, page,
 * target and annotation id are required, and one invalid part makes the whole result null. Other
 * fields get a default or are left out. The page is parsed before the target, because the target
 * is validated against the page's viewport.
 */
import { isRecord } from '../../../../base/common/is-record';
import { hasText } from '../../../../base/common/non-empty-text';
import { validateTarget } from '../../../features/browser-workspace/contract/annotation-messages';
import type {
  BrowserAnnotationTarget,
  BrowserAnnotationViewport,
} from '../../../features/browser-workspace/contract/annotations';
import type { BrowserAnnotationPill } from './context-pill';
import { MAX_COMMENT_CHARS } from './selected-text-comment';

const MAX_ID_CHARS = 128;
const MAX_URL_CHARS = 2048;
const MAX_TITLE_CHARS = 512;
const MAX_VIEWPORT = 16_000;
const WARNINGS: readonly unknown[] = ['capture_failed', 'image_too_large', 'upload_failed'];

const isId = (value: unknown): value is string =>
  typeof value === 'string' && value !== '' && value.length <= MAX_ID_CHARS;
/**
 * `Number.isFinite` converts nothing, so the string "800" is refused, as are NaN and 0, while
 * 16000 still passes.
 */
const isExtent = (value: unknown): value is number =>
  Number.isFinite(value) && (value as number) > 0 && (value as number) <= MAX_VIEWPORT;

function isPageUrl(value: unknown): value is string {
  if (typeof value !== 'string' || value.length > MAX_URL_CHARS) return false;
  // `URL.parse` returns null for an invalid address instead of throwing, so `protocol` is then
  // undefined and matches neither scheme.
  const protocol = URL.parse(value)?.protocol;
  return protocol === 'http:' || protocol === 'https:';
}

function parseSource(value: unknown): BrowserAnnotationPill['source'] | null {
  if (!isRecord(value)) return null;
  const { workspace_id, tab_id, document_id } = value;
  return isId(workspace_id) && isId(tab_id) && isId(document_id)
    ? { workspaceId: workspace_id, tabId: tab_id, documentId: document_id }
    : null;
}

function parsePage(value: unknown): BrowserAnnotationPill['page'] | null {
  if (!isRecord(value) || !isRecord(value.viewport)) return null;
  const { url, title, viewport } = value;
  const { width, height } = viewport;
  // A page without a title must say so with null; an absent title makes the page invalid.
  const isTitle = title === null || (typeof title === 'string' && title.length <= MAX_TITLE_CHARS);
  return isPageUrl(url) && isTitle && isExtent(width) && isExtent(height)
    ? { url, title, viewport: { width, height } }
    : null;
}

function parseTarget(
  value: unknown,
  viewport: BrowserAnnotationViewport,
): BrowserAnnotationTarget | null {
  if (!isRecord(value)) return null;
  // Only the key that belongs to the kind is renamed, and the other one is dropped. The remaining
  // properties go unchecked to `validateTarget`, which decides about the result.
  const { document_rect, text_preview, ...rest } = value;
  const target =
    rest.kind === 'region'
      ? { ...rest, documentRect: document_rect }
      : { ...rest, textPreview: text_preview };
  return validateTarget(target, viewport);
}

/** Parses an annotation of a web page from a command. Returns null if a required part is missing or invalid. */
export function parseBrowserAnnotationPill(
  payload: Record<string, unknown>,
  index: number,
): BrowserAnnotationPill | null {
  // The pill's id is the first of `id` and `client_context_id` that has text. Otherwise it is
  // built from the annotation and its position: "a1" at index 2 gives `projection-browser-a1-2`.
  const { id, client_context_id, annotation_id, comment, screenshot_attachment_id, warning } =
    payload;
  const source = parseSource(payload.source);
  const page = parsePage(payload.page);
  // Null whenever the page is null, so the check of `target` below covers the page as well.
  const target = page && parseTarget(payload.target, page.viewport);
  if (!source || !target || !hasText(annotation_id)) return null;
  return {
    kind: 'browser_annotation',
    id: [id, client_context_id].find(hasText) ?? `projection-browser-${annotation_id}-${index}`,
    createdAt: Date.now(),
    comment: typeof comment === 'string' ? comment.slice(0, MAX_COMMENT_CHARS) : '',
    annotationId: annotation_id,
    source,
    page,
    target,
    ...(typeof screenshot_attachment_id === 'string' && {
      screenshotAttachmentId: screenshot_attachment_id,
    }),
    ...(WARNINGS.includes(warning) && { warning: warning as BrowserAnnotationPill['warning'] }),
  };
}
