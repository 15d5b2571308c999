import type {
  BrowserAnnotationResult,
  BrowserAnnotationTarget,
} from '../../../features/browser-workspace/contract/annotations';

export type ContextSourceKind =
  | 'assistant_markdown'
  | 'assistant_summary'
  | 'assistant_trace'
  | 'assistant_diff'
  | 'assistant_artifact'
  | 'user_message';

export type ContextAction = 'explain' | 'summarize' | 'review';

export const MAX_CONTEXT_PILLS = 10;
/** The maximum length of an item's text, in UTF-16 code units. */
export const CONTEXT_PILL_MAX_CHARS = 8000;
export const CONTEXT_PILLS_MAX_TOTAL_CHARS = 24_000;

interface TextPill {
  id: string;
  createdAt: number;
  text: string;
  preview: string;
  sourceMessageId: string;
  /** The length of the text before the composer shortened it. */
  originalCharCount: number;
  truncated: boolean;
}

export interface SelectedTextPill extends TextPill {
  kind: 'selected_text';
  comment: string;
  sourceBlockId: string;
  sourceKind: ContextSourceKind;
}

export interface AssistantResponsePill extends TextPill {
  kind: 'assistant_response';
  sourceBlockIds: string[];
  action: ContextAction;
}

export interface BrowserAnnotationPill {
  kind: 'browser_annotation';
  id: string;
  createdAt: number;
  comment: string;
  annotationId: string;
  /** The ID of the screenshot among the composer's files. */
  attachmentLocalId?: string;
  source: BrowserAnnotationResult['source'];
  page: BrowserAnnotationResult['page'];
  target: BrowserAnnotationTarget;
  screenshotAttachmentId?: string;
  warning?: BrowserAnnotationResult['warning'] | 'upload_failed';
}

/**
 * Something that is attached to a prompt besides its text and files: a quoted passage, an answer, or an annotation on a
 * web page.
 */
export type ContextPill = SelectedTextPill | AssistantResponsePill | BrowserAnnotationPill;

/** Whether these context items are enough to send a prompt without text. */
export const hasSubstantiveContextPill = (pills: readonly ContextPill[]): boolean =>
  pills.some(
    (pill) =>
      pill.kind === 'browser_annotation' ||
      (pill.kind === 'selected_text' && Boolean(pill.text.trim() || pill.comment.trim())),
  );

export const isAnnotation = (pill: ContextPill): pill is BrowserAnnotationPill =>
  pill.kind === 'browser_annotation';
