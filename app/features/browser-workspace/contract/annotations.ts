import { event, message, request } from '../../../shared/channels/channel';

/** What users mark on a page of the in-app browser, as window, main process and page tell it. */

export const BROWSER_ANNOTATION_LIMITS = {
  /** Marks of one draft: those that are there, and those that there is still room for. */
  annotations: 5,
  sessionIdChars: 128,
  modeIdChars: 128,
  idChars: 128,
  commentChars: 2000,
  selectorChars: 512,
  tagChars: 32,
  roleChars: 256,
  nameChars: 256,
  textChars: 1000,
  urlChars: 2048,
  titleChars: 512,
  /** A whole message as JSON in UTF-8. */
  payloadBytes: 65_536,
  maxViewportDimension: 16_000,
  maxDocumentCoordinate: 10_000_000,
  maxCaptureArea: 4_000_000,
  maxImageBytes: 8_388_608,
  /** How much of its surroundings a mark's picture shows on each side. */
  capturePadding: 20,
  maxOutputDimension: 1600,
  jpegQualities: [85, 70],
} as const;

/** In CSS pixels of the page, as all sizes here. */
export interface BrowserAnnotationViewport {
  width: number;
  height: number;
}

export interface BrowserAnnotationRect extends BrowserAnnotationViewport {
  x: number;
  y: number;
}

export interface BrowserAnnotationElement {
  kind: 'element';
  id: string;
  /** Measured from the corner of what is in view. */
  rect: BrowserAnnotationRect;
  selector: string;
  tag: string;
  role: string;
  name: string;
  textPreview: string;
  /** What the row is about in which it stands, where others say the same. */
  row?: string;
}

export interface BrowserAnnotationRegion {
  kind: 'region';
  id: string;
  rect: BrowserAnnotationRect;
  /** Measured from the corner of the document. */
  documentRect: BrowserAnnotationRect;
}

export type BrowserAnnotationTarget = BrowserAnnotationElement | BrowserAnnotationRegion;

interface BrowserAnnotationSource {
  workspaceId: string;
  tabId: string;
  /** Of one loaded document: the same page has another one when it is loaded again. */
  documentId: string;
}

/** A mark that the window holds already. */
export interface BrowserAnnotationMarker {
  source: BrowserAnnotationSource;
  target: BrowserAnnotationTarget;
  comment?: string;
}

export interface BrowserAnnotationCancelScope {
  workspaceId: string;
  tabId: string;
  /** One time of marking. */
  modeId: string;
  /** The document that was marked so far; another one ends the marking. */
  expectedDocumentId?: string;
}

export interface BrowserAnnotationPickRequest extends BrowserAnnotationCancelScope {
  /** Rises with every request of one time of marking. */
  revision: number;
  theme: 'light' | 'dark';
  /** How many new marks there is room for. */
  maxTargets: number;
  targets: BrowserAnnotationMarker[];
}

export type BrowserAnnotationAction = 'create' | 'update' | 'delete';

export interface BrowserAnnotationResult {
  source: BrowserAnnotationSource;
  page: {
    /** Without query and fragment; empty for what is no web page. */
    url: string;
    title: string | null;
    viewport: BrowserAnnotationViewport;
  };
  target: BrowserAnnotationTarget;
  action: BrowserAnnotationAction;
  comment: string;
  /** A new mark's picture as a data URL of a PNG or JPEG. */
  screenshot?: string;
  /** Why a new mark has no picture. */
  warning?: 'image_too_large' | 'capture_failed';
}

/** What the page shows while the user marks. */
export interface BrowserAnnotationGuestState {
  sessionId: string;
  theme: 'light' | 'dark';
  maxTargets: number;
  targets: BrowserAnnotationTarget[];
  /** By the ids of the targets. */
  comments: Record<string, string>;
}

export interface BrowserAnnotationGuestCancel {
  sessionId: string;
}

export interface BrowserAnnotationGuestSubmit {
  sessionId: string;
  target: BrowserAnnotationTarget;
  viewport: BrowserAnnotationViewport;
  action: BrowserAnnotationAction;
  comment: string;
}

/** Between the window and the main process. */
export const BROWSER_ANNOTATION_IPC = {
  /** Waits for the user's next mark; null when there is none to come. */
  pick: request<[payload: BrowserAnnotationPickRequest], BrowserAnnotationResult | null>(
    'browserWorkspace:annotation:pick',
    1,
  ),
  sync: request<[payload: BrowserAnnotationPickRequest], { success: boolean }>(
    'browserWorkspace:annotation:sync',
    1,
  ),
  cancel: request<[payload: BrowserAnnotationCancelScope], { success: boolean }>(
    'browserWorkspace:annotation:cancel',
    1,
  ),
  /** The mark on which the user is writing, as far as it has come; null once it is given up. */
  onDraft: event<{ modeId: string; mark: BrowserAnnotationResult | null }>(
    'browserWorkspace:annotation:draft',
  ),
};

/** Between the main process and the page's guest script. */
export const BROWSER_ANNOTATION_GUEST_CHANNELS = {
  start: event<BrowserAnnotationGuestState>('browserWorkspace:annotation:guest:start'),
  sync: event<BrowserAnnotationGuestState>('browserWorkspace:annotation:guest:sync'),
  cancel: event<BrowserAnnotationGuestCancel>('browserWorkspace:annotation:guest:cancel'),
  /** What a comment says so far; an empty one is given up. */
  draft: message<[draft: unknown]>('browserWorkspace:annotation:guest:draft', 'guest'),
  submit: message<[submission: unknown]>('browserWorkspace:annotation:guest:submit', 'guest'),
  guestCancelled: message<[cancellation: unknown]>(
    'browserWorkspace:annotation:guest:cancelled',
    'guest',
  ),
};
