import type {
  AnnotationTarget,
  BrowserAnnotationPill,
} from '../../conversation/pills/context-pill';

/** What the in-app browser needs to let the user mark things on a page. */
export interface BrowserAnnotationPickRequest {
  workspaceId: string;
  tabId: string;
  modeId: string;
  /** The page that was marked so far; another one ends the marking. */
  expectedDocumentId?: string;
  revision: number;
  theme: 'dark' | 'light';
  /** How many marks there is still room for. */
  maxTargets: number;
  targets: Pick<BrowserAnnotationPill, 'source' | 'target' | 'comment'>[];
}

export interface BrowserAnnotationPickResult
  extends Pick<BrowserAnnotationPill, 'source' | 'page'> {
  target: AnnotationTarget;
  action: 'create' | 'update' | 'delete';
  comment?: string | null;
  /** A data address of a PNG or JPEG. */
  screenshot?: string | null;
  warning?: BrowserAnnotationPill['warning'];
}

export type BrowserAnnotationCancelRequest = Pick<
  BrowserAnnotationPickRequest,
  'workspaceId' | 'tabId' | 'modeId' | 'expectedDocumentId'
>;

/** The in-app browser, as far as marking goes. */
export interface PageAnnotations {
  /** Waits for the user's next mark; null when there is none to come. */
  pick(request: BrowserAnnotationPickRequest): Promise<BrowserAnnotationPickResult | null>;
  sync(request: BrowserAnnotationPickRequest): Promise<void>;
  cancel(request: BrowserAnnotationCancelRequest): Promise<void>;
}
