import {
  createEventChannel,
  createMessageChannel,
  createRequestChannel,
} from '../../../shared/channels/channel';

/**
 * Annotations are elements or areas that the user marks on a page of the built-in browser, usually with a comment.
 * These types describe the messages about them between the window, the main process and the guest page.
 */

export const BROWSER_ANNOTATION_LIMITS = {
  /** The maximum number of annotations in one prompt draft. */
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
  /** The maximum size of a message, in bytes of UTF-8 encoded JSON. */
  payloadBytes: 65_536,
  maxViewportDimension: 16_000,
  maxDocumentCoordinate: 10_000_000,
  maxCaptureArea: 4_000_000,
  maxImageBytes: 8_388_608,
  /** The margin that the screenshot includes on each side of the annotated rectangle. */
  capturePadding: 20,
  maxOutputDimension: 1600,
  jpegQualities: [85, 70],
} as const;

/** The size of a guest page's viewport. All sizes and coordinates in this file are CSS pixels. */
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
  /** The element's position in the viewport. */
  rect: BrowserAnnotationRect;
  selector: string;
  tag: string;
  role: string;
  name: string;
  textPreview: string;
  /**
   * The text that identifies the element's table row or list item. Only set if other rows contain an element with the
   * same text.
   */
  row?: string;
}

export interface BrowserAnnotationRegion {
  kind: 'region';
  id: string;
  rect: BrowserAnnotationRect;
  /** The area's position in the document. */
  documentRect: BrowserAnnotationRect;
}

export type BrowserAnnotationTarget = BrowserAnnotationElement | BrowserAnnotationRegion;

interface BrowserAnnotationSource {
  workspaceId: string;
  tabId: string;
  /** Identifies one loaded document. A page gets a new ID each time it is loaded. */
  documentId: string;
}

/** An annotation that the user has already added to the prompt draft. */
export interface BrowserAnnotationMarker {
  source: BrowserAnnotationSource;
  target: BrowserAnnotationTarget;
  comment?: string;
}

export interface BrowserAnnotationCancelScope {
  workspaceId: string;
  tabId: string;
  /** Identifies one use of the annotation mode, from its start until the user leaves it. */
  modeId: string;
  /**
   * The ID of the document to which the existing annotations belong. The request fails if the page has loaded another
   * document since.
   */
  expectedDocumentId?: string;
}

export interface BrowserAnnotationPickRequest extends BrowserAnnotationCancelScope {
  revision: number;
  theme: 'light' | 'dark';
  /** The number of annotations that the user can still add. */
  maxTargets: number;
  targets: BrowserAnnotationMarker[];
}

export type BrowserAnnotationAction = 'create' | 'update' | 'delete';

export interface BrowserAnnotationResult {
  source: BrowserAnnotationSource;
  page: {
    /** The address without its query and fragment, or an empty string if the page isn't an HTTP or HTTPS page. */
    url: string;
    title: string | null;
    viewport: BrowserAnnotationViewport;
  };
  target: BrowserAnnotationTarget;
  action: BrowserAnnotationAction;
  comment: string;
  /** The screenshot of a new annotation as a data URL of a PNG or JPEG image. */
  screenshot?: string;
  /** The reason why a new annotation has no screenshot. */
  warning?: 'image_too_large' | 'capture_failed';
}

/** The state that the overlay shows on the guest page while the user annotates it. */
export interface BrowserAnnotationGuestState {
  sessionId: string;
  theme: 'light' | 'dark';
  maxTargets: number;
  targets: BrowserAnnotationTarget[];
  /** The comments of the annotations. The keys are the IDs of the `targets`. */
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

/** The channels between the window and the main process. */
export const BROWSER_ANNOTATION_IPC = {
  /**
   * Waits until the user adds, changes or deletes an annotation. Returns null if the annotation mode ends before
   * that.
   */
  pick: createRequestChannel<
    [payload: BrowserAnnotationPickRequest],
    BrowserAnnotationResult | null
  >('browserWorkspace:annotation:pick', 1),
  sync: createRequestChannel<[payload: BrowserAnnotationPickRequest], { success: boolean }>(
    'browserWorkspace:annotation:sync',
    1,
  ),
  cancel: createRequestChannel<[payload: BrowserAnnotationCancelScope], { success: boolean }>(
    'browserWorkspace:annotation:cancel',
    1,
  ),
  /**
   * Sent each time the user changes the comment of an unfinished annotation. The mark is null if the user discards the
   * annotation.
   */
  onDraft: createEventChannel<{ modeId: string; mark: BrowserAnnotationResult | null }>(
    'browserWorkspace:annotation:draft',
  ),
  /**
   * Sent as soon as the user has submitted an annotation, before `pick` returns it with its screenshot. Sent again with
   * `isSubmitted: false` if the annotation can't be accepted, so that the user can continue.
   */
  onSubmitted: createEventChannel<{ modeId: string; isSubmitted: boolean }>(
    'browserWorkspace:annotation:submitted',
  ),
};

/** The channels between the main process and the script in the guest page. */
export const BROWSER_ANNOTATION_GUEST_CHANNELS = {
  start: createEventChannel<BrowserAnnotationGuestState>('browserWorkspace:annotation:guest:start'),
  sync: createEventChannel<BrowserAnnotationGuestState>('browserWorkspace:annotation:guest:sync'),
  cancel: createEventChannel<BrowserAnnotationGuestCancel>(
    'browserWorkspace:annotation:guest:cancel',
  ),
  /**
   * Sends the comment that the user is writing, after each change. An empty comment means that the user has discarded
   * it.
   */
  draft: createMessageChannel<[draft: unknown]>('browserWorkspace:annotation:guest:draft', 'guest'),
  submit: createMessageChannel<[submission: unknown]>(
    'browserWorkspace:annotation:guest:submit',
    'guest',
  ),
  guestCancelled: createMessageChannel<[cancellation: unknown]>(
    'browserWorkspace:annotation:guest:cancelled',
    'guest',
  ),
};
