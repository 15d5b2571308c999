/** Lets the find bar search a virtualized transcript, in which only some of the rows are in the DOM. */
export interface FindableRows {
  /**
   * Lists all rows in order, with the number of matches in their data. `element` is missing while a row isn't on the
   * page.
   */
  search(text: string): { key: string; count: number; element?: Element }[];
  /** Loads the rest of the chat. Returns false if that fails. */
  loadWhole(abortSignal: AbortSignal): Promise<boolean>;
  /** Renders the row and scrolls to it. */
  reveal(key: string): void;
  /** Calls the listener whenever the transcript may have rendered more rows or removed some. */
  subscribe(listener: () => void): () => void;
}

/** Gives the find bar access to the transcript. */
export interface FindViewport {
  /**
   * Scrolls to the range if it is out of view. With `atReadingLine`, it is then in the upper part of the view, so that
   * the text after it is visible, too.
   */
  revealRange(range: Range, atReadingLine?: boolean): void;
  /**
   * The transcript's rows. The search uses them to find matches in parts that aren't rendered. Missing if everything is
   * rendered.
   */
  rows?: FindableRows;
}

export interface FindBarProps {
  isOpen: boolean;
  /** Each new value moves the focus to the text field of the open bar. */
  focusRequestKey?: number;
  onClose(): void;
  viewport: FindViewport | null;
}
