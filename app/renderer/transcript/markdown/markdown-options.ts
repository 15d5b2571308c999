import { type ComponentType, createContext, useContext } from 'react';

/** What the pieces of a text have to know of the place that it is shown in. */
export interface MarkdownOptions {
  /** A chat names its links and gives them icons; a document shows what it says. */
  variant: 'chat' | 'document';
  /** By a user: the text stands there as it was typed. */
  isTyped: boolean;
  /** Headings can be linked to. */
  enableHeadingIds: boolean;
  /** Opens a markdown file of the project. */
  onOpenDocument?: (path: string, hash?: string) => void;
  /** Opens any other file of the project. */
  onOpenFile?: (path: string, hash?: string) => void;
  /** The shown document: its links start from its folder. */
  documentBasePath?: string;
  projectPath?: string;
  /** Draws a picture of the project; without it, pictures are links. */
  Picture?: ComponentType<{ path: string; alt: string }>;
  /** Diagrams wait for the end of the text. */
  isGrowing: boolean;
}

/** Whether the piece around it is the one that grows: its code has no colours yet. */
export const GrowingPieceContext = createContext(false);

const OptionsContext = createContext<MarkdownOptions | null>(null);
export const MarkdownOptionsProvider = OptionsContext.Provider;

export function useMarkdownOptions(): MarkdownOptions {
  const options = useContext(OptionsContext);
  if (!options) throw new Error('useMarkdownOptions must be used within a MarkdownContent');
  return options;
}
