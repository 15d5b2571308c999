/**
 * The messages that the main process exchanges with the script in guest pages. This script runs the agents' browser
 * tools.
 */

export interface ElementQuery {
  /** A selector in the syntax of Playwright's selector engine. */
  selector: string;
  /**
   * The position of the element among all that match the selector. If it is missing, exactly one element must match.
   */
  index?: number;
  /**
   * Whether the tool is waiting for an element that may not be on the page yet. The selector may then match another
   * element than in earlier snapshots, unless it only says at which position the element was.
   */
  isToCome?: boolean;
  /**
   * Whether this tool call has already found the element. If so, the call keeps using that element, even if the text of
   * its row has changed.
   */
  isFound?: boolean;
  /**
   * Whether the tool only waits until an element of a snapshot changes its state, for example until it is hidden. An
   * element then counts as the same while its row still has a text that hardly any other row has, such as a person's name,
   * even if other text in the row has changed.
   */
  isWatched?: boolean;
}

export interface ProbeRequest extends ElementQuery {
  scrollIntoView?: boolean;
  /** Whether to focus the element if a click would reach it. */
  focus?: boolean;
  selectContent?: boolean;
  /**
   * Whether to check, over two animation frames, that the element isn't moving. A moving element can't be clicked
   * reliably.
   */
  watchesPlace?: boolean;
  /**
   * Whether to remove the focus from the current field if the element is disabled. Some forms validate a field only
   * when it loses the focus, and then enable their buttons.
   */
  leavesField?: boolean;
  /** Whether to block the next click if it would hit an element other than the requested one. */
  guardsPress?: boolean;
}

export interface ProbedElement {
  visible: boolean;
  /** Whether the user can see the element or its label. */
  offered: boolean;
  enabled: boolean;
  editable: boolean;
  nativeSelect: boolean;
  /** Whether the element's value has to be set as a whole instead of being typed, as in a date field. */
  takesWholeValue: boolean;
  /**
   * Whether the element belongs to a code editor. If so, the element's value can't be checked, because the editor's
   * input field contains only a part of the text.
   */
  codeEditor: boolean;
  /** The reason why a click wouldn't reach the element, or an empty string if it would. */
  obstacle: string;
  /** The point in the viewport at which a click reaches the element. */
  x: number;
  y: number;
}

export interface LocatorProbe {
  matchCount: number;
  /** The number of visible elements that match. Missing if the selector is invalid. */
  visibleCount?: number;
  /** The matching element. Null if there is none, or if there are several and the query has no `index`. */
  selected: ProbedElement | null;
  /** The reason why an element of an earlier snapshot can't be found anymore, or an empty string. */
  lost: string;
  error: string;
}

export interface SelectionRequest extends ElementQuery {
  /** The values of the options to select. If the list is empty, `labels` determines the options. */
  values: string[];
  labels: string[];
  /**
   * The token that authorizes the change. If it is missing, nothing is changed, and the page only checks whether the
   * `expected` values are still present.
   */
  token?: string;
  expected?: string[];
}

export interface ValueRequest extends ElementQuery {
  value: string;
  token?: string;
}

export interface PasteRequest {
  text: string;
  token?: string;
}

/**
 * The result of changing a form field. The status "pending" means that the field can't be changed yet, so the caller
 * should try again.
 */
export type PageOutcome = {
  matchCount: number;
  values: string[];
  lost?: string;
  /** The error to report if a requested option doesn't appear in time. */
  missingOptionError?: string;
} & ({ status: 'pending' | 'done' } | { status: 'error'; code: string; message: string });

export interface PageReadiness {
  readyState: DocumentReadyState;
  /** The number of resources that the page has requested. */
  resources: number;
}

type DocumentReadyState = 'loading' | 'interactive' | 'complete';

export interface PageReading {
  /** The content of the web page, as JSON. */
  page: string;
  /** JSON data with which the page's elements can be found again after the page has been reloaded. */
  names: string;
}

export interface PageTools {
  snapshot(scope: string): PageReading;
  /** Loads earlier snapshots into a reloaded page, so that agents can still use the selectors from these snapshots. */
  recall(snapshots: string[]): void;
  probe(request: ProbeRequest): Promise<LocatorProbe>;
  /**
   * Stops blocking clicks. Call this after each click for which `guardsPress` was set. Returns an empty string if the
   * click hit the requested element. Otherwise, returns a description of the element that was in its place.
   */
  endPress(): string;
  /** Returns the value of a field if it differs from the text that was typed into it, and null otherwise. */
  readBack(request: ElementQuery & { value: string }): string | null;
  select(request: SelectionRequest): PageOutcome;
  setValue(request: ValueRequest): PageOutcome;
  /** Returns whether the focused field has accepted the text. */
  paste(request: PasteRequest): boolean;
  readiness(): PageReadiness;
}

/** The ID of the isolated JavaScript world in which Vostrel's own scripts run in pages of the built-in browser. */
export const GUEST_WORLD_ID = 998;
/** The name of the global variable that contains the `PageTools` in the isolated world of Vostrel's scripts. */
export const PAGE_TOOLS_GLOBAL = '__vostrelPageTools';

/** The attribute that marks the overlay for annotations, so that tools ignore it. */
export const ANNOTATION_HOST_ATTRIBUTE = 'data-vostrel-browser-annotation';
