/** What the main process asks of its own scripts in a page, for the tools of agents. */

export interface ElementQuery {
  /** In the syntax of the automation engine. */
  selector: string;
  /** Position among the matches; without one there must be a single match. */
  index?: number;
  /** Waited for: what an agent has read of before doesn't count. */
  isToCome?: boolean;
  /**
   * The same call has just found the element. It is used as long as it is in the page, because its row may
   * change when the pointer reaches it, or when its value changes.
   */
  isFound?: boolean;
}

export interface ProbeRequest extends ElementQuery {
  scrollIntoView?: boolean;
  /** Only an element that the pointer reaches gets the focus. */
  focus?: boolean;
  selectContent?: boolean;
  /** Looks for as long as the page needs to draw itself twice: what moves can't be pressed yet. */
  watchesPlace?: boolean;
  /** Where the element can't be used yet: some forms look at a field only when it is left. */
  leavesField?: boolean;
  /** The press that comes next reaches this element, or nothing. */
  guardsPress?: boolean;
}

export interface ProbedElement {
  visible: boolean;
  /** It can be seen, or else a label that stands for it. */
  offered: boolean;
  enabled: boolean;
  editable: boolean;
  nativeSelect: boolean;
  /** A field such as a date, which takes a whole value and no typed text. */
  takesWholeValue: boolean;
  /** An editor of code, of which the field itself holds but a part. */
  codeEditor: boolean;
  /** Why a press doesn't reach the element; empty when it does. */
  obstacle: string;
  /** Where a press reaches it, measured from the corner of what is in view. */
  x: number;
  y: number;
}

export interface LocatorProbe {
  matchCount: number;
  /** Missing when the selector can't be read. */
  visibleCount?: number;
  /** Null without a match at the position, or with several where one is wanted. */
  selected: ProbedElement | null;
  /** Why an element that the agent has read can't be found again; otherwise empty. */
  lost: string;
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

export interface PasteRequest {
  text: string;
  token?: string;
}

/** "pending" is worth another try. */
export type PageOutcome = { matchCount: number; values: string[]; lost?: string } & (
  | { status: 'pending' | 'done' }
  | { status: 'error'; code: string; message: string }
);

export interface PageReadiness {
  readyState: DocumentReadyState;
  /** How many files the page has asked for. */
  resources: number;
}

type DocumentReadyState = 'loading' | 'interactive' | 'complete';

export interface PageReading {
  /** What there is on the page, as JSON. */
  page: string;
  /** Identifies the elements after the page has been loaded again, as JSON. */
  names: string;
}

export interface PageTools {
  snapshot(scope: string): PageReading;
  /** For a page that was loaded again. */
  recall(looks: string[]): void;
  probe(request: ProbeRequest): Promise<LocatorProbe>;
  /** What would have been pressed in place of the guarded element, and wasn't; empty when all went well. */
  endPress(): string;
  /** What a field holds, if that isn't what has been typed into it. */
  readBack(request: ElementQuery & { value: string }): string | null;
  select(request: SelectionRequest): PageOutcome;
  setValue(request: ValueRequest): PageOutcome;
  /** Whether the field with the focus took the text. */
  paste(request: PasteRequest): boolean;
  readiness(): PageReadiness;
}

/** The world of our own scripts in the pages of the in-app browser. */
export const GUEST_WORLD = 998;
/** Their name in the world of our own scripts. */
export const PAGE_TOOLS = '__vostrelPageTools';

/** The mark of our own overlay, which no tool sees. */
export const ANNOTATION_HOST_ATTRIBUTE = 'data-vostrel-browser-annotation';
