/** What the main process asks of its own scripts in a page, for the tools of agents. */

export interface ElementQuery {
  /** In the syntax of the automation engine. */
  selector: string;
  /** Position among the matches; without one there must be a single match. */
  index?: number;
}

export interface ProbeRequest extends ElementQuery {
  scrollIntoView?: boolean;
  /** Only an element that the pointer reaches gets the focus. */
  focus?: boolean;
  selectContent?: boolean;
}

export interface ProbedElement {
  visible: boolean;
  enabled: boolean;
  editable: boolean;
  nativeSelect: boolean;
  /** A field such as a date, which takes a whole value and no typed text. */
  takesWholeValue: boolean;
  /** A press at this place reaches the element. */
  hitTarget: boolean;
  /** The centre, or that of one of its lines, measured from the corner of what is in view. */
  x: number;
  y: number;
}

export interface LocatorProbe {
  matchCount: number;
  /** Missing when the selector can't be read. */
  visibleCount?: number;
  /** Null without a match at the position, or with several where one is wanted. */
  selected: ProbedElement | null;
  error: string;
}

export interface SelectionRequest extends ElementQuery {
  /** Either values or labels of options. */
  values: string[];
  labels: string[];
  /** Without it, the page is only asked whether it has kept these values. */
  token?: string;
  expected?: string[];
}

export interface ValueRequest extends ElementQuery {
  value: string;
  /** Without it, the page is only asked whether it has kept the value. */
  token?: string;
}

/** "pending" is worth another try. */
export type PageOutcome = { matchCount: number; values: string[] } & (
  | { status: 'pending' | 'done' }
  | { status: 'error'; code: string; message: string }
);

export interface PageReadiness {
  readyState: DocumentReadyState;
  /** How many files the page has asked for. */
  resources: number;
}

type DocumentReadyState = 'loading' | 'interactive' | 'complete';

export interface PageTools {
  /** What there is on the page, as JSON. */
  snapshot(scope: string): string;
  probe(request: ProbeRequest): LocatorProbe;
  select(request: SelectionRequest): PageOutcome;
  setValue(request: ValueRequest): PageOutcome;
  readiness(): PageReadiness;
}

/** The world of our own scripts in the pages of the in-app browser. */
export const GUEST_WORLD = 998;
/** Their name in the world of our own scripts. */
export const PAGE_TOOLS = '__vostrelPageTools';

/** The mark of our own overlay, which no tool sees. */
export const ANNOTATION_HOST_ATTRIBUTE = 'data-vostrel-browser-annotation';
