/** The rows of a transcript that has only some of them on the page. */
export interface FindableRows {
  /**
   * All rows in their order, with how often each says the text, as far as its source tells. The
   * element is missing while the row is not on the page.
   */
  search(text: string): { key: string; count: number; element?: Element }[];
  /** Reads what is not there yet; false when it could not. */
  loadWhole(ending: AbortSignal): Promise<boolean>;
  /** Brings the row onto the page, and into sight. */
  reveal(key: string): void;
  /** Hears whenever other rows may be on the page. */
  subscribe(listener: () => void): () => void;
}

/** How the find bar reaches what it found. */
export interface FindViewport {
  revealRange(range: Range): void;
  /** Absent where everything is on the page. */
  rows?: FindableRows;
}

export interface FindBarProps {
  isOpen: boolean;
  onClose(): void;
  viewport: FindViewport | null;
}
